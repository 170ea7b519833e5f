// The servers that the product itself depends on: nobody may lead its requests elsewhere.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/qon/tracer.h"
#include "wud_platform/bl/logic_accessories.h"

namespace bl {

struct UpdateSite {
  std::u16string url;
  std::u16string region;     // a list of countries in lower case, "*" for all
  std::uint32_t weight = 0;  // heavier sites are taken sooner
};

// The sites of the updater's list. Throws LAX::XmlException for a broken one.
std::vector<UpdateSite> ParseSitesList(std::string_view content);

// Bare host names in lower case: the update sites, those for the user's country first, then the
// product's services.
qon::result_t GatherProtectedHosts(const LogicAccessories& logic, qon::ITracer* tracer,
                                   std::vector<std::u16string>& hosts);

// Leaves the host's name of an address.
template <class Char>
std::basic_string_view<Char> NormalizeHost(std::basic_string_view<Char> address) {
  constexpr Char kScheme[] = {':', '/', '/'};
  const std::size_t colon = address.find(kScheme[0]);
  if (colon != address.npos) {
    const std::size_t scheme = address.find(kScheme, colon, 3);
    if (scheme != address.npos) address.remove_prefix(scheme + 3);
    address = address.substr(0, address.find(kScheme[0]));
  }
  return address.substr(0, address.find(kScheme[1]));
}

}  // namespace bl
