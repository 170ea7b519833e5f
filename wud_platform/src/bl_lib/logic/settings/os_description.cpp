#include "os_description.h"

#include "common/windows_names.h"
#include "platform/windows/system_metrics.h"
#include "qon/number_text.h"
#include "qon/system.h"

namespace bl {
namespace {

constexpr std::uint16_t kHomeServerSuite = 0x8000;

// The 64-bit Windows XP shares its number with several servers.
const char16_t* NameVersion52(const windows::OsVersion& version) {
  if (version.productType == kWorkstation) {
    return windows::Is64BitMachine() ? u"Windows XP Professional x64 Edition" : u"Unknown";
  }
  if (windows::GetSystemMetrics(windows::SM_SERVERR2) != 0) return u"Windows Server 2003 R2";
  return version.suiteMask & kHomeServerSuite ? u"Windows Home Server" : u"Windows Server 2003";
}

std::u16string NameOf(const windows::OsVersion& version) {
  if (version.major == 4) return u"Windows NT 4.0";
  if (version.major == 5 && version.minor == 2) return NameVersion52(version);
  const char16_t* const name = FindWindowsName(version);
  if (!name) return u"Unknown";
  const bool isServer = version.major > 5 && version.productType != kWorkstation;
  return std::u16string(isServer ? u"Windows Server " : u"Windows ") + name;
}

}  // namespace

qon::result_t DescribeOs(std::u16string& description) {
  windows::OsVersion named;
  if (!windows::GetVersionEx(named)) return qon::eUnspecified;
  qon::OsVersion version;
  const qon::result_t result = qon::GetOsVersion(version);
  if (!qon::QON_SUCCEEDED(result)) return result;

  description = u"Microsoft " + NameOf(named);
  const struct {
    const char16_t* before;
    std::uint32_t number;
  } numbers[] = {{u" ", version.major},
                 {u".", version.minor},
                 {u".", version.build},
                 {u" Service Pack ", version.servicePack & 0xFFFF},
                 {u" Build ", version.build}};
  for (const auto& [before, number] : numbers) {
    description += before;
    qon::AppendNumber(description, number);
  }
  return qon::sOk;
}

}  // namespace bl
