/*
 * Answers URL and host lookups from fields that a test fills, without asking the network.
 */
#include "platform/testing/host_names.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<NetworkNames, qon::IUrlNormalizer, qon::IHostResolver> kService;
}  // namespace

NetworkNames::NetworkNames() = default;
NetworkNames::~NetworkNames() = default;

qon::result_t NetworkNames::NormalizeUrl(const std::string& url, Mode, std::uint32_t,
                                         std::string& normalized) {
  // With a failing result normalized stays as it was.
  if (normalizeResult >= 0) normalized = url;
  return normalizeResult;
}

qon::result_t NetworkNames::Resolve(const std::u16string& host, std::vector<std::string>& out) {
  // The name must match exactly; a host set with an empty list is found and gives no addresses.
  const auto found = addresses.find(host);
  if (found == addresses.end()) return qon::eNotFound;
  out = found->second;
  return qon::sOk;
}

}  // namespace fake
