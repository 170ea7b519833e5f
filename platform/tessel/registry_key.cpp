/*
 * Implements the tree of keys and typed values: converting values, walking paths and laying one
 * branch over another. Open and Create split paths alike, but Open stops at the first missing key
 * while Create adds it. CopyKey and MoveKey first drop the target's list elements, then merge what
 * is left by name, going down level by level.
 */
#include "platform/tessel/registry.h"

#include <algorithm>

#include "platform/tessel/path_components.h"

namespace tessel {
namespace {

constexpr std::u16string_view kSeparators = u"/\\";

void RemoveElements(RegistryKey& key) {
  const auto isElement = [](const auto& item) {
    // Longer names count too, as ElementName gives five digits from 10000 on: "0012" and "12345"
    // are elements, "123" is not.
    return item.name.size() >= 4 && item.name.find_first_not_of(u"0123456789") == item.name.npos;
  };
  key.values.EraseIf(isElement);
  key.keys.EraseIf(isElement);
}

}  // namespace

SettingsValue SettingsValue::Text(std::u16string_view text) {
  // The vector starts zeroed, so the last two bytes are already the final zero: "ab" takes six
  // bytes.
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
  // Cuts at the first zero, or keeps everything when there is none. The caller's text changes only
  // on success.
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
  // The cast assigns type and data only, so the entry keeps the name it is found by.
  static_cast<SettingsValue&>(values.FindOrAdd(valueName)) = std::move(value);
}

std::u16string ElementName(std::size_t index) {
  std::u16string name;
  // Digits come lowest first and are reversed below: 12 gives "2100", then "0012". The size test
  // pads short numbers and lets 0 become "0000".
  for (; index != 0 || name.size() < 4; index /= 10) {
    name += static_cast<char16_t>(u'0' + index % 10);
  }
  std::reverse(name.begin(), name.end());
  return name;
}

void CopyKey(const RegistryKey& source, RegistryKey& target) {
  // Runs at each level before anything is copied, so a source key without elements still empties
  // the target's list.
  RemoveElements(target);
  for (const auto& value : source.values) target.SetValue(value->name, *value);
  for (const auto& key : source.keys) CopyKey(*key, target.keys.FindOrAdd(key->name));
}

void MoveKey(RegistryKey&& source, RegistryKey& target) {
  RemoveElements(target);
  // Only the type and data are moved out; the name passed beside them stays intact.
  for (const auto& value : source.values) target.SetValue(value->name, std::move(*value));
  for (auto& key : source.keys.TakeAll()) {
    if (RegistryKey* existing = target.keys.Find(key->name)) {
      MoveKey(std::move(*key), *existing);
    } else {
      // With no key of that name in the target there is nothing to merge, so the whole branch
      // changes owner without a copy.
      target.keys.Add(std::move(key));
    }
  }
}

}  // namespace tessel
