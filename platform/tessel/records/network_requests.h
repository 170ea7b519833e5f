// What the updater asks about the way to its servers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/record.h"

namespace tessel {

struct cProxyAddress {
  static constexpr qon::SerialId serid = 0xE2B90100;
  std::u16string host;
  std::uint16_t port = 0;
  QON_FIELDS(cProxyAddress, host, port)
};
struct cProxyAddressRequest {
  static constexpr qon::SerialId serid = 0xE2B90101;
  std::u16string address;
  qon::anyptr_t answer;  // a cProxyAddress
  QON_FIELDS(cProxyAddressRequest, address, answer)
};

struct cInetServerUrlsRequest {
  static constexpr qon::SerialId serid = 0xE2B90102;
  std::vector<std::u16string> urls;
  QON_FIELDS(cInetServerUrlsRequest, urls)
};

}  // namespace tessel
