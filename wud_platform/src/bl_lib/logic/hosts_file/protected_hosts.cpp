/*
 * Collects the names of the hosts that the product needs. GatherProtectedHosts takes the update
 * sites from updcfg.xml in the data folder, or two built-in ones when that gives none, then
 * appends the service addresses from environment variables. Up to there the entries are whole
 * addresses in lower case; a last pass cuts them all down to host names. Sites for the user's
 * region come before the others, and within both groups chance decides by weight, so the order may
 * differ from call to call.
 */
#include "protected_hosts.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <random>

#include "common/service_manager.h"
#include "common/system_owned.h"
#include "platform/product/updater_facade.h"
#include "platform/windows/file.h"
#include "platform/windows/registry.h"
#include "platform/windows/text_case.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "wud_platform/bl/logic_environment.h"
#include "xml_pull_parser.h"

namespace bl {

using qon::result_t;

namespace {

using Hosts = std::vector<std::u16string>;

// Which addresses these are is a matter of the build.
constexpr const char16_t* kMakersSites[] = {u"http://www.morvath-lab.invalid",
                                            u"http://support.morvath-lab.invalid"};
// Each variable may hold several addresses, with blanks or tabs between them.
constexpr const char16_t* kServiceUrls[] = {u"%ActivationServiceUrls%", u"%AccountServiceUrls%"};

constexpr std::uint64_t kLargestSitesList = 64 << 20;

// Gives the two-letter country in lower case, or "*" when the registry has none. Two UTF-16 units
// take four bytes, so shorter data counts as unknown.
std::u16string GetUserRegion() {
  windows::RegistryKey key;
  windows::RegistryValue country;
  const bool isKnown = key.Open(windows::RegOpenCurrentUser(), u"Control Panel\\International\\Geo",
                                windows::KEY_READ) == 0 &&
                       key.GetValue(u"Name", country) == 0 && country.data.size() >= 4;
  if (!isKnown) return u"*";
  // The low byte comes first: 0x55 0x00 gives u'U'.
  const auto unit = [&](int i) {
    return static_cast<char16_t>(country.data[2 * i] | country.data[2 * i + 1] << 8);
  };
  return windows::ToLowerCopy(std::u16string{unit(0), unit(1)});
}

std::u16string GetRegion(qon::IServiceLocator* locator) {
  product::UpdaterFacadeSettings settings;
  // A failure here is only reported. The code is then usually still empty, and the user's own
  // region takes its place.
  try {
    ServiceManager(qon::GetInterface<qon::ISettingsManager>(locator))
        .GetServiceSettings(u"UpdaterFacadeProxyFactory", settings);
  } catch (...) {
    qon::ManageException(locator, "service_settings_helpers::GetServiceSettings");
  }
  return settings.regionCode.empty() ? GetUserRegion() : settings.regionCode;
}

// The updater would go on with a file that a user has put there, and he with changing it.
std::vector<UpdateSite> LoadSitesList(const std::u16string& path, qon::ITracer* tracer) {
  RemoveForeign(path);
  const auto content = ReadSystemOwned(path, kLargestSitesList);
  // A file that could not be read counts like an empty list, for which the caller takes the
  // built-in sites.
  if (!content) return {};
  try {
    return ParseSitesList(*content);
  } catch (const LAX::XmlException& exception) {
    QON_TRACE(tracer, 300) << "Parse of " << path << " failed (reason:" << exception.what();
    return {};
  }
}

// The order in which sites are drawn when each has a chance by its weight. One exponential draw for
// each comes to the same as drawing one after the other.
void ShuffleByWeight(std::vector<UpdateSite>::iterator begin,
                     std::vector<UpdateSite>::iterator end) {
  std::mt19937 random{std::random_device()()};
  std::exponential_distribution<double> draw;
  std::vector<std::pair<double, UpdateSite>> drawn;
  for (auto site = begin; site != end; ++site) {
    // Dividing by the weight makes heavy sites early: weight 3 comes before weight 1 in three of
    // four draws. Weight 0 would divide by zero and goes behind all others instead.
    const double time =
        site->weight ? draw(random) / site->weight : std::numeric_limits<double>::infinity();
    drawn.emplace_back(time, std::move(*site));
  }
  // Only the times are compared; being stable, the sort leaves sites of weight 0 in the order they
  // came in.
  std::stable_sort(drawn.begin(), drawn.end(),
                   [](const auto& a, const auto& b) { return a.first < b.first; });
  for (auto& [time, site] : drawn) *begin++ = std::move(site);
}

void AppendSites(std::vector<UpdateSite> sites, const std::u16string& region, Hosts& hosts) {
  // The region is searched for as a part of the list, so "de" matches "ru,de". The groups are
  // shuffled apart, or a heavy site of another region could get before a light one of this region.
  const auto others = std::partition(sites.begin(), sites.end(), [&region](const UpdateSite& site) {
    return site.region.find(region) != site.region.npos;
  });
  ShuffleByWeight(sites.begin(), others);
  ShuffleByWeight(others, sites.end());
  for (const UpdateSite& site : sites) hosts.push_back(windows::ToLowerCopy(site.url));
}

result_t GetUpdateSiteHosts(const LogicAccessories& logic, qon::ITracer* tracer, Hosts& hosts) {
  const std::u16string region = GetRegion(logic.GetServiceLocator());
  const std::u16string folder = logic.ExpandEnvironmentString(u"%DataFolder%");
  // Returns before anything is added, so the caller's list stays empty on failure.
  if (folder.empty()) return qon::eInvalidArgument;
  auto sites = LoadSitesList(qon::filesystem::Join(folder, u"updcfg.xml"), tracer);
  if (sites.empty()) {
    hosts.insert(hosts.end(), std::begin(kMakersSites), std::end(kMakersSites));
  } else {
    AppendSites(std::move(sites), region, hosts);
  }
  return qon::sOk;
}

void GetServiceUrlHosts(const LogicAccessories& logic, Hosts& hosts) {
  for (const char16_t* parameter : kServiceUrls) {
    const std::u16string value = logic.ExpandEnvironmentString(parameter);
    for (std::size_t begin = 0; begin < value.size();) {
      const std::size_t end = std::min(value.find_first_of(u" \t", begin), value.size());
      hosts.push_back(windows::ToLowerCopy(std::u16string_view(value).substr(begin, end - begin)));
      begin = end + 1;
    }
  }
}

}  // namespace

std::vector<UpdateSite> ParseSitesList(std::string_view content) {
  std::vector<UpdateSite> sites, newerSites;
  LAX::XmlCursor cursor(content);
  LAX::ElementTag tag;
  // Only the start tags are read, which leaves the cursor inside sites_list. Another name throws;
  // a tag closed in itself means an empty list.
  for (const char* name : {"UpdaterSettingsSection", "sites_list"}) {
    LAX::ReadElement(cursor, tag, LAX::kRequired | LAX::kNamed, name);
    if (!tag.HasContent()) return sites;
  }
  for (;;) {
    LAX::SkipMisc(cursor);
    // The end tag ends the list, but so does stray text, without an error.
    if (LAX::NextKind(cursor) != LAX::NodeKind::kElement) break;
    // Not kOk means that the text ended inside this element. It is dropped, the next round finds
    // the end, and the sites before it count.
    if (LAX::ReadElement(cursor, tag, LAX::kWithContent) != LAX::kOk) continue;
    // Done before the name is looked at, so broken attributes of an unknown element also make the
    // whole list throw.
    const LAX::Attributes attributes = LAX::ParseAttributes(tag);
    if (tag.name != "site" && tag.name != "site2") continue;
    const auto hasUrl = [](const auto& attribute) { return attribute.first == "url"; };
    if (std::none_of(attributes.begin(), attributes.end(), hasUrl)) continue;
    const auto widen = [&](const char* name, const char* defaultValue) {
      return qon::string_cast<std::u16string>(
          std::string_view(LAX::FindAttribute(attributes, name, defaultValue)));
    };
    // A missing weight is 1, while one that does not start with a number becomes 0 and puts the
    // site last.
    const std::string weight = LAX::FindAttribute(attributes, "weight", "1");
    (tag.name == "site" ? sites : newerSites)
        .push_back({widen("url", ""), windows::ToLowerCopy(widen("region", "unknown")),
                    static_cast<std::uint32_t>(std::strtol(weight.c_str(), nullptr, 10))});
  }
  return newerSites.empty() ? sites : newerSites;
}

result_t GatherProtectedHosts(const LogicAccessories& logic, qon::ITracer* tracer, Hosts& hosts) {
  hosts.clear();
  const result_t gathered = GetUpdateSiteHosts(logic, tracer, hosts);
  if (!qon::QON_SUCCEEDED(gathered)) {
    QON_TRACE(tracer, 300) << "GetProtectedHosts() failed: " << qon::Hex(gathered);
    return gathered;
  }
  GetServiceUrlHosts(logic, hosts);
  for (std::u16string& host : hosts) host = NormalizeHost(std::u16string_view(host));
  return hosts.empty() ? qon::eUnexpected : qon::sOk;
}

}  // namespace bl
