/*
 * Builds the name of the running Windows from its version, suite mask, product type and system
 * metrics. QueryOsInfo joins a version name, an edition and a mark for WOW64, and puts the service
 * pack into a text of its own. Editions of servers come from ordered tables, those of workstations
 * from conditions in a fixed order.
 */
#include "os_info.h"

#include <span>

#include "common/windows_names.h"
#include "platform/windows/system_metrics.h"
#include "qon/system.h"
#include "qon/utf.h"

namespace bl {
namespace {

constexpr std::uint8_t kDomainController = 2;

// The bits of Windows' suite mask.
enum Suite : std::uint16_t {
  kSmallBusiness = 0x1,
  kEnterprise = 0x2,
  kSmallBusinessRestricted = 0x20,
  kEmbedded = 0x40,
  kDataCenter = 0x80,
  kHome = 0x200,
  kWebEdition = 0x400,
  kStorageServer = 0x2000,
  kComputeCluster = 0x4000,
  kHomeServer = 0x8000,
};

struct SuiteEdition {
  std::uint16_t suites;  // all of them
  const char* name;
};
// The first row that fits wins, so the order is part of the result: 0x402 has the bits of both
// Advanced Server and Web Server and gives the former.
constexpr SuiteEdition kServer2000Editions[] = {{kDataCenter, "Datacenter Server"},
                                                {kEnterprise, "Advanced Server"},
                                                {kWebEdition, "Web Server"},
                                                {0, "Standard Server"}};
// Ordered unlike the table above: 0x82 gives Enterprise here and Datacenter there. Small Business
// needs both of its bits, so 0x20 alone falls through to Standard.
constexpr SuiteEdition kServerEditions[] = {
    {kHomeServer, "Home Server"},
    {kStorageServer, "Storage Server"},
    {kEnterprise, "Server Enterprise Edition"},
    {kDataCenter, "Server Datacenter Edition"},
    {kWebEdition, "Server  Web Edition"},
    {kComputeCluster, "Server Compute Cluster Edition"},
    {kSmallBusiness | kSmallBusinessRestricted, "Server for Small Business"},
    {0, "Server Standard Edition"}};

// The last row fits every mask.
std::string FindEdition(std::span<const SuiteEdition> editions, std::uint16_t suiteMask) {
  // Nothing else bounds this search: a table without a closing row of 0 would be read past its
  // end.
  const SuiteEdition* edition = editions.data();
  while ((suiteMask & edition->suites) != edition->suites) ++edition;
  return edition->name;
}

std::string NameEditionOfXp(std::uint16_t suiteMask) {
  // The mask goes before the metrics: 0x240 has both bits and gives Home Edition, whatever the
  // metrics say.
  if (suiteMask & kHome) return "Home Edition";
  if (suiteMask & kEmbedded) return "Embedded";
  if (windows::GetSystemMetrics(windows::SM_MEDIACENTER) != 0) return "Media Center Edition";
  if (windows::GetSystemMetrics(windows::SM_STARTER) != 0) return "Starter Edition";
  if (windows::GetSystemMetrics(windows::SM_TABLETPC) != 0) return "Tablet PC Edition";
  return "Professional";
}

std::string NameEdition(const windows::OsVersion& version) {
  if (version.productType == kWorkstation) {
    if (version.major < 5) return "Workstation";
    if (version.major == 5) return NameEditionOfXp(version.suiteMask);
    // An empty edition makes QueryOsInfo leave out the space as well.
    return version.suiteMask & kHome ? "Home" : "";
  }
  std::string edition;
  if (version.major < 5) {
    edition = version.suiteMask & kEnterprise ? "ServerEnterprise Edition" : "Server";
  } else if (version.major == 5 && version.minor == 0) {
    edition = FindEdition(kServer2000Editions, version.suiteMask);
  } else {
    edition = FindEdition(kServerEditions, version.suiteMask);
  }
  // Joined without a space, as in "Server Enterprise EditionDomain Controller"; readers of the
  // text depend on it.
  return version.productType == kDomainController ? edition + "Domain Controller" : edition;
}

std::string NameVersion52(const windows::OsVersion& version) {
  if (version.productType == kWorkstation) return "XP";
  // The edition already says Home Server, and the space put before it stays: " Home Server".
  if (version.suiteMask & kHomeServer) return "";
  return windows::GetSystemMetrics(windows::SM_SERVERR2) != 0 ? "2003 R2" : "2003";
}

std::string NameVersion(const windows::OsVersion& version) {
  if (version.major == 3) return "NT 3.51";
  if (version.major == 4) return "NT 4.0";
  // Must come before the lookup, since 5.2 is shared by a workstation and several servers that the
  // number alone cannot tell apart.
  if (version.major == 5 && version.minor == 2) return NameVersion52(version);
  if (const char16_t* name = FindWindowsName(version)) return qon::ToUtf8(name);
  // A version without a known name is told by its numbers, such as "6.4".
  return std::to_string(version.major) + '.' + std::to_string(version.minor);
}

bool HasEdition(std::uint32_t major) { return (major >= 3 && major <= 6) || major == 10; }

}  // namespace

qon::result_t QueryOsInfo(OsInfo& info) {
  info = {};
  windows::OsVersion version;
  if (!windows::GetVersionEx(version)) return qon::eUnexpected;
  info.name = NameVersion(version);
  const std::string edition = HasEdition(version.major) ? NameEdition(version) : "";
  if (!edition.empty()) info.name += ' ' + edition;
  // WOW64 means a 32-bit process on 64-bit Windows, so the suffix depends on this process too.
  if (qon::IsWow64(windows::GetCurrentProcessId())) info.name += " x64 Edition";

  if (version.servicePackMajor != 0) {
    info.servicePack = "Service Pack " + std::to_string(version.servicePackMajor);
    // The minor number appears only behind a major one: 2 and 1 give "Service Pack 2.1".
    if (version.servicePackMinor != 0) {
      info.servicePack += '.' + std::to_string(version.servicePackMinor);
    }
  }
  return qon::sOk;
}

}  // namespace bl
