#include "platform/tessel/registry.h"

#include <algorithm>

#include "platform/qon/win32_result.h"
#include "platform/tessel/path_components.h"
#include "platform/tessel/property.h"
#include "platform/windows/file.h"

namespace tessel {
namespace {

constexpr std::u16string_view kSeparators = u"/\\";

bool IsElement(const std::u16string& name) {
  return name.size() >= 4 &&
         std::all_of(name.begin(), name.end(), [](char16_t c) { return c >= '0' && c <= '9'; });
}

}  // namespace

SettingsValue SettingsValue::Text(std::u16string_view text) {
  SettingsValue value{kText, std::vector<std::uint8_t>(2 * text.size() + 2)};
  if (!text.empty()) std::memcpy(value.data.data(), text.data(), 2 * text.size());
  return value;
}

SettingsValue SettingsValue::Number(std::uint32_t number) {
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(&number);
  return {kNumber, {bytes, bytes + sizeof number}};
}

result_t SettingsValue::GetText(std::u16string& text) const {
  std::u16string read;
  if (type == kText) {
    read.resize(data.size() / 2);
    if (!read.empty()) std::memcpy(read.data(), data.data(), 2 * read.size());
  } else if (type == kNarrowText) {
    read.assign(data.begin(), data.end());
  } else {
    return qon::eInvalidType;
  }
  text.assign(read, 0, read.find(u'\0'));
  return qon::sOk;
}

result_t SettingsValue::GetNumber(std::uint32_t& number) const {
  if (type == kByte && !data.empty()) {
    number = data[0];
    return qon::sOk;
  }
  if ((type != kNumber && type != kSwitch) || data.size() < sizeof number) {
    return qon::eInvalidType;
  }
  std::memcpy(&number, data.data(), sizeof number);
  return qon::sOk;
}

RegistryKey* RegistryKey::Open(std::u16string_view path) {
  PathComponents names(path, kSeparators);
  RegistryKey* key = this;
  for (auto next = names.Next(); key && !next.empty(); next = names.Next()) {
    key = key->keys.Find(next);
  }
  return key;
}

RegistryKey& RegistryKey::Create(std::u16string_view path) {
  PathComponents names(path, kSeparators);
  RegistryKey* key = this;
  for (auto next = names.Next(); !next.empty(); next = names.Next()) {
    key = &key->keys.FindOrAdd(next);
  }
  return *key;
}

const SettingsValue* RegistryKey::GetValue(std::u16string_view valueName) const {
  return values.Find(valueName);
}

void RegistryKey::SetValue(std::u16string_view valueName, SettingsValue value) {
  static_cast<SettingsValue&>(values.FindOrAdd(valueName)) = std::move(value);
}

std::u16string ElementName(std::size_t index) {
  std::u16string name;
  for (; index != 0 || name.size() < 4; index /= 10) {
    name += static_cast<char16_t>(u'0' + index % 10);
  }
  std::reverse(name.begin(), name.end());
  return name;
}

void CopyKey(const RegistryKey& source, RegistryKey& target) {
  const auto isElement = [](const auto& item) { return IsElement(item.name); };
  target.values.EraseIf(isElement);
  target.keys.EraseIf(isElement);
  for (const auto& value : source.values) target.SetValue(value->name, *value);
  for (const auto& key : source.keys) CopyKey(*key, target.keys.FindOrAdd(key->name));
}

result_t TesselRegistry::Init() {
  if (m_fileName.empty()) return qon::sOk;
  const auto content = windows::ReadWholeFile(m_fileName);
  if (!content) return fake::Win32Result(windows::GetLastError());
  return ReadSettingsFile(*content, m_top);
}

result_t TesselRegistry::AccessProperty(PropertyId id, PropertyAccess& access) {
  // How it is opened makes no difference here.
  return id == kFileName ? AccessText(m_fileName, access) : qon::sOk;
}

}  // namespace tessel
