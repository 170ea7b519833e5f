#include "os_description.h"

#include "platform/windows/machine.h"
#include "platform/windows/system_metrics.h"
#include "qon/number_text.h"
#include "qon/system.h"

namespace bl {
namespace {

constexpr std::uint8_t kWorkstation = 1;
constexpr std::uint16_t kHomeServerSuite = 0x8000;

struct OsName {
  std::uint32_t major;
  std::uint32_t minor;
  const char16_t* workstation;
  const char16_t* server;
};
constexpr OsName kNames[] = {
    {5, 0, u"Windows 2000", u"Windows 2000"},
    {5, 1, u"Windows XP", u"Windows XP"},
    {6, 0, u"Windows Vista", u"Windows Server 2008"},
    {6, 1, u"Windows 7", u"Windows Server 2008 R2"},
    {6, 2, u"Windows 8", u"Windows Server 2012"},
    {6, 3, u"Windows 8.1", u"Windows Server 2012 R2"},
    {10, 0, u"Windows 10", u"Windows Server 2015"},
};

// The 64-bit Windows XP shares its number with several servers.
const char16_t* NameVersion52(const windows::OsVersion& version) {
  if (version.productType == kWorkstation) {
    return windows::Is64BitMachine() ? u"Windows XP Professional x64 Edition" : u"Unknown";
  }
  if (windows::GetSystemMetrics(windows::SM_SERVERR2) != 0) return u"Windows Server 2003 R2";
  return version.suiteMask & kHomeServerSuite ? u"Windows Home Server" : u"Windows Server 2003";
}

const char16_t* NameOf(const windows::OsVersion& version) {
  if (version.major == 4) return u"Windows NT 4.0";
  if (version.major == 5 && version.minor == 2) return NameVersion52(version);
  for (const OsName& name : kNames) {
    if (name.major == version.major && name.minor == version.minor) {
      return version.productType == kWorkstation ? name.workstation : name.server;
    }
  }
  return u"Unknown";
}

}  // namespace

qon::result_t DescribeOs(std::u16string& description) {
  windows::OsVersion named;
  if (!windows::GetVersionEx(named)) return qon::eUnspecified;
  qon::OsVersion version;
  const qon::result_t result = qon::GetOsVersion(version);
  if (!qon::QON_SUCCEEDED(result)) return result;

  description = std::u16string(u"Microsoft ") + NameOf(named);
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
