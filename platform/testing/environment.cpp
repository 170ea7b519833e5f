/*
 * Replaces names between percent signs by their values. Find looks in three places in turn: what
 * Set and Remove have stored, the registry, and the table below. It takes no lock itself, so its
 * caller must hold m_lock. Expand holds it shared for the whole text, so a Set or Remove from
 * another thread takes effect before or after an expansion, not in its middle.
 */
#include "platform/testing/environment.h"

#include "platform/product/product_info.h"
#include "platform/windows/registry.h"

namespace fake {
namespace {

struct Variable {
  std::u16string_view name;
  std::u16string_view value;
};

constexpr Variable kInstallation[] = {
    {u"ProductRoot", u"C:\\Program Files\\Morvath Lab\\OXR16.0.1"},
    {u"BaseFolder", u"C:\\Program Files\\Morvath Lab\\OXR16.0.1"},
    {u"DataRoot", u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1"},
    {u"DataFolder", u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Data"},
    {u"Data", u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Data"},
    {u"Bases", u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Bases"},
    {u"Report", u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Report"},
    {u"TraceRoot", u"C:\\ProgramData\\Morvath Lab\\Traces"},
    {u"Temp", u"C:\\Windows\\Temp"},
    {u"SystemDrive", u"C:"},
    {u"SystemRoot", u"C:\\Windows"},
    {u"ProgramFiles", u"C:\\Program Files"},
    {u"ProgramW6432", u"C:\\Program Files"},
    {u"ProductName", u"Morvath Anti-Virus"},
    {u"ProductType", u"qiv"},
    {u"ProductStatus", u"release"},
    {u"ProductVersion", u"16.0.1.596"},
    {u"ProductCode", u"{5B0C8A52-6E1D-4F0B-9C37-2D9E41A7F316}"},
    {u"PCID", u"{1C2F90B4-6A0D-4E7B-8C55-30E1D2A9F847}"},
    {u"Localization", u"en-US"},
    {u"LocalizationList", u"en-US"},
    {u"WodkID", u"1"},
};

std::optional<std::u16string> FindInRegistry(const std::u16string& name) {
  // Built at the first call and kept, so a later change of the product's registry root has no
  // effect here. The key itself is opened anew each time, and a changed value is seen at once.
  static const std::u16string path =
      product::ProductVersionRecord().registryRoot + u"\\environment";
  windows::RegistryKey key;
  windows::RegistryValue value;
  // A key or value that cannot be read, or one of another type than REG_SZ, counts as not set, and
  // the search goes on in the table.
  if (key.Open(windows::HKEY_LOCAL_MACHINE, path, windows::KEY_READ) != 0 ||
      key.GetValue(name, value) != 0 || value.type != windows::REG_SZ) {
    return std::nullopt;
  }
  return value.AsText();
}

}  // namespace

Environment::Environment() = default;
Environment::~Environment() = default;

void Environment::Set(std::u16string_view name, std::u16string value) {
  std::scoped_lock lock(m_lock);
  m_values[std::u16string(name)] = std::move(value);
}

void Environment::Remove(std::u16string_view name) {
  std::scoped_lock lock(m_lock);
  // An empty entry is stored instead of erasing the name, since otherwise the registry or the
  // table would answer for it again.
  m_values[std::u16string(name)] = std::nullopt;
}

std::optional<std::u16string> Environment::Find(const std::u16string& name) {
  // Two signs in a row enclose an empty name. It is unknown, so "%%" stays "%%".
  if (name.empty()) return std::nullopt;
  const auto set = m_values.find(name);
  // This may be the empty entry of a removed name, which ends the search, too.
  if (set != m_values.end()) return set->second;
  if (auto stored = FindInRegistry(name)) return stored;
  for (const Variable& variable : kInstallation) {
    if (windows::EqualNoCase(variable.name, name)) return std::u16string(variable.value);
  }
  return std::nullopt;
}

qon::result_t Environment::Expand(const std::u16string& text, std::u16string& out) {
  std::shared_lock lock(m_lock);
  std::u16string result;
  std::size_t at = 0;
  for (;;) {
    const std::size_t begin = text.find(u'%', at);
    const std::size_t end = begin == text.npos ? text.npos : text.find(u'%', begin + 1);
    // A sign without a partner ends the loop, and the text from `at` on is copied as it stands.
    if (end == text.npos) break;
    result.append(text, at, begin - at);
    const auto value = Find(text.substr(begin + 1, end - begin - 1));
    // In "50% of %Temp%" the first pair encloses " of ", which is unknown: "% of " is copied
    // without its closing sign, and the search resumes at that sign, where "Temp" is found. An
    // inserted value is not searched for names again.
    result += value ? *value : text.substr(begin, end - begin);
    // The closing sign of an unknown name may open the next one.
    at = value ? end + 1 : end;
  }
  // `out` is written only here, so it may be the same string as `text`.
  out = result.append(text, at);
  return qon::sOk;
}

}  // namespace fake
