// The hosts that a test lets the machine and the product know:
//
//   machine->Part<fake::KnownHosts>().addresses.emplace()["host.example"] = {"192.0.2.1"};
//   host.Get<fake::NetworkNames>().addresses = ...;  // the product's own way to them
#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/qon/network_names.h"

namespace fake {

struct KnownHosts {
  // Without them the network is asked.
  std::optional<std::map<std::string, std::vector<std::string>>> addresses;
};

// Takes every URL as a normal one. Knows no hosts but those that a test sets before it asks.
class NetworkNames final : public qon::Object<qon::IUrlNormalizer, qon::IHostResolver> {
 public:
  NetworkNames();
  ~NetworkNames() override;

  std::atomic<qon::result_t> normalizeResult{qon::sOk};
  std::map<std::u16string, std::vector<std::string>> addresses;

  qon::result_t NormalizeUrl(const std::string& url, Mode mode, std::uint32_t flags,
                             std::string& normalized) override;
  qon::result_t Resolve(const std::u16string& host, std::vector<std::string>& out) override;
};

}  // namespace fake
