#include "upgrade/old_settings_dump.h"

#include "qon/exception.h"
#include "qon/utf.h"
#include "upgrade/freg_context.h"
#include "upgrade/secret_names.h"

namespace bl::upgrade {
namespace {

constexpr const char* kSource = "upgrade\\core\\settings_upgrader_base";

std::u16string DescribeText(const tessel::RegistryValue& value) {
  std::u16string text;
  value.GetText(text);
  // The settings of a service may hold its secrets.
  const bool isDocument = text.find(u'<') != text.npos;
  return isDocument || IsSecretName(qon::ToUtf8(value.name)) ? u"***" : text;
}

std::u16string Describe(const tessel::RegistryValue& value) {
  std::uint32_t number = 0;
  switch (value.type) {
    case SettingsValue::kNarrowText:
    case SettingsValue::kText:
      return DescribeText(value);
    case SettingsValue::kNumber:
      value.GetNumber(number);
      return qon::FromUtf8(
          std::to_string(static_cast<std::uint64_t>(static_cast<std::int32_t>(number))));
    case SettingsValue::kSwitch:
      value.GetNumber(number);
      return number != 0 ? u"true" : u"false";
    default:
      return {};
  }
}

void Dump(const tessel::RegistryKey& key, std::size_t depth, std::u16string& text) {
  const std::u16string indent(4 * depth, u' ');
  for (const auto& value : key.values) {
    text += indent + u"*" + value->name + u" = " + Describe(*value) + u"\r\n";
  }
  for (const auto& child : key.keys) {
    text += indent + child->name + u"\r\n";
    Dump(*child, depth + 1, text);
  }
}

}  // namespace

std::u16string DumpOldSettings(const std::u16string& path) {
  std::unique_ptr<tessel::TesselRegistry> registry;
  const result_t result = CreateTesselRegistry(registry, path, /*openMode=*/true, 0, true);
  qon::Check(result >= 0, kSource, 331);
  std::u16string text = u"Dump old tessel settings\r\n";
  Dump(registry->Top(), 0, text);
  return text;
}

}  // namespace bl::upgrade
