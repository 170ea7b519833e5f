/*
 * Reads the product's settings from the registry and derives from them the encryption choice, the
 * trace folder, the version and the names of trace files. The keys are opened afresh on each call,
 * so a changed value counts from the next one. MakeTraceFileName joins the results of the others:
 * the folder that GetTraceRoot finds by trial, the product type, and the numbers of
 * GetProductVersion. Missing values lead to defaults.
 */
#include "common/support_environment.h"

#include <algorithm>
#include <optional>

#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "platform/windows/machine.h"
#include "platform/windows/registry.h"
#include "platform/windows/text_case.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "wud_platform/bl/text_scanner.h"

namespace bl {
namespace {

using windows::RegistryKey;

constexpr std::size_t kMaxPath = 260;

// The 32-bit view is named explicitly, so 32-bit and 64-bit processes read the same values.
bool Open(RegistryKey& key, const std::u16string& path) {
  return key.Open(windows::HKEY_LOCAL_MACHINE, path,
                  windows::KEY_READ | windows::KEY_WOW64_32KEY) == 0;
}

// Nothing for a value that is missing, or longer than `maximum` characters with the zero at its
// end.
std::optional<std::u16string> ReadText(const RegistryKey& key, std::u16string_view name,
                                       std::size_t maximum) {
  windows::RegistryValue value;
  // The data is UTF-16, so half its bytes is its length: "0" with its zero is 4 bytes, or 2
  // characters.
  if (key.GetValue(name, value) != 0 || value.data.size() / 2 > maximum) return {};
  return value.AsText();
}

// The file is not opened again: others may have put a link in its place.
bool CanWriteTo(const std::u16string& folder) {
  // Getting the name already creates an empty file, which proves that the folder can be written
  // to; deleting it leaves no trace of the trial.
  const std::u16string probe = windows::GetTempFileName(folder, u"tw");
  return !probe.empty() && windows::DeleteFile(probe);
}

std::u16string ReadTraceRoot(const std::u16string& environmentKey) {
  RegistryKey key;
  if (!Open(key, environmentKey)) return {};
  // DataRoot is read only when TraceRoot is missing or too long. A TraceRoot that is there but
  // empty is returned as it is.
  const auto traceRoot = ReadText(key, u"TraceRoot", kMaxPath - 1);
  return traceRoot ? *traceRoot : ReadText(key, u"DataRoot", kMaxPath - 1).value_or(u"");
}

// Editions of this product share one name.
std::u16string GetProductType(const std::u16string& environmentKey) {
  constexpr std::u16string_view kEditions[] = {u"qiv", u"wef",    u"mire",   u"gol",
                                               u"vop", u"hapapc", u"hapafs", u"zhb"};
  RegistryKey key;
  std::u16string type;
  if (Open(key, environmentKey)) type = ReadText(key, u"ProductType", 16).value_or(u"");
  // Case doesn't matter: "Mire" gives "QIV", while "abc" is no edition and gives "ABC".
  const bool isEdition = std::any_of(std::begin(kEditions), std::end(kEditions), [&](auto edition) {
    return windows::EqualNoCase(type, edition);
  });
  return type.empty() || isEdition ? u"QIV" : windows::ToUpper(type);
}

void AppendTwoDigits(std::u16string& text, std::uint32_t number) {
  qon::AppendNumber(text, number, {.width = 2, .fill = u'0'});
}

}  // namespace

// The value is the text "0" or "1". Whatever else is there has always counted as "yes".
bool SupportEnvironment::IsSupportInfoEncrypted() const {
  RegistryKey key;
  if (!Open(key, EnvironmentKey())) return !m_plainByDefault;
  // Text of more than three characters reads as missing, so the default decides then.
  const auto value = ReadText(key, u"EncryptSupportInfo", 4);
  return value ? *value != u"0" : !m_plainByDefault;
}

std::u16string SupportEnvironment::GetTraceRoot() const {
  const std::u16string named = ReadTraceRoot(EnvironmentKey());
  if (!named.empty() && CanWriteTo(named)) return named;

  const std::u16string common = windows::SHGetFolderPath(windows::CSIDL_COMMON_APPDATA);
  if (!common.empty() && CanWriteTo(common + u"\\Morvath Lab")) return common + u"\\Morvath Lab";

  std::u16string temporary = windows::GetTempPath();
  // Windows ends this path with a backslash, which the other candidates don't have.
  if (!temporary.empty()) temporary.pop_back();
  if (!temporary.empty() && CanWriteTo(temporary)) return temporary;

  const std::u16string last = u"C:\\Temp";
  // The result doesn't matter, as the folder may exist already; the trial below decides. The
  // earlier candidates are not created when they are missing.
  windows::CreateDirectory(last);
  return CanWriteTo(last) ? last : std::u16string();
}

// Looks at TraceRoot alone: a folder known only as DataRoot holds other things too. Separators are
// cut from both sides, so "D:\Data\" equals "D:\Data".
bool SupportEnvironment::IsForTracesOnly(std::u16string folder) const {
  RegistryKey key;
  if (!Open(key, EnvironmentKey())) return false;
  std::u16string named = ReadText(key, u"TraceRoot", kMaxPath - 1).value_or(u"");
  qon::filesystem::RemoveTrailingPathSeparators(named);
  qon::filesystem::RemoveTrailingPathSeparators(folder);
  return !named.empty() && qon::filesystem::PathsEqual(named, folder);
}

bool SupportEnvironment::GetProductVersion(ProductVersion& version) const {
  version = {};
  RegistryKey environment, data;
  if (!Open(environment, EnvironmentKey())) return false;
  const auto text = ReadText(environment, u"ProductVersion", 128).value_or(u"");
  std::u16string_view rest = text;
  // Stops at the first part without a number or without a dot behind it, and the rest stay 0:
  // "16..2" gives 16, 0, 0, 0.
  for (int& number : version.numbers) {
    const std::size_t before = rest.size();
    number = TakeInteger(rest);
    if (rest.size() == before || !rest.starts_with(u'.')) break;
    rest.remove_prefix(1);
  }
  if (!Open(data, m_root + u"\\Data")) return true;
  // The value lists all hotfixes; the latest has the greatest letter.
  const auto hotfixes = ReadText(data, u"ProductHotfix", 128).value_or(u"");
  // From "acb" this takes "c".
  if (!hotfixes.empty()) version.hotfix = *std::max_element(hotfixes.begin(), hotfixes.end());
  return true;
}

std::u16string SupportEnvironment::MakeTraceFileName(const std::u16string& component,
                                                     const std::u16string& extension,
                                                     bool withoutTime) const {
  const std::u16string folder = GetTraceRoot();
  if (folder.empty()) return {};
  ProductVersion version;
  GetProductVersion(version);
  std::u16string name = GetProductType(EnvironmentKey());
  for (const int number : version.numbers) {
    name += u'.';
    qon::AppendNumber(name, number);
  }
  name += version.hotfix + u'_';
  if (!withoutTime) {
    const auto now = qon::datetime::ToLocalSystemTime(qon::GetCurrentUtcTime());
    AppendTwoDigits(name, now.month);
    name += u'.';
    AppendTwoDigits(name, now.day);
    name += u'_';
    AppendTwoDigits(name, now.hour);
    name += u'.';
    AppendTwoDigits(name, now.minute);
    name += u'_';
  }
  // Three is the least width: 88 becomes "088", and 4321 stays whole.
  qon::AppendNumber(name, windows::GetCurrentProcessId(), {.width = 3, .fill = u'0'});
  return qon::filesystem::Join(folder, name + u'.' + component + u'.' + extension);
}

}  // namespace bl
