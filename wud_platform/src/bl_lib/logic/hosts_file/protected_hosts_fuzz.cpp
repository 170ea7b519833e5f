// Reads anything as the updater's list of sites, and each address of it as that of a host.
//
// Watches: protected_hosts.cpp xml_pull_parser.cpp
#include "protected_hosts.h"

#include <cstdlib>

#include "xml_pull_parser.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  try {
    for (const bl::UpdateSite& site : bl::ParseSitesList({data, size})) {
      const auto host = bl::NormalizeHost<char16_t>(site.url);
      if (host.find(u'/') != host.npos) std::abort();
    }
  } catch (const LAX::XmlException&) {
  }
  return 0;
}
