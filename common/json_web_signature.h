// Texts with signatures by which a receiver knows that the product has written them (RFC 7515, the
// general JSON form).
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/qon/service_locator.h"

namespace bl {

// Without "=" and with "-" and "_", as URLs may hold it.
std::string Base64UrlEncode(std::span<const std::uint8_t> bytes);

// Signed by the host's service, or unsigned in the same form when that fails. It may wait ten
// seconds for the reputation network.
std::string SignWithFallback(qon::IServiceLocator* locator, std::string_view payload);

}  // namespace bl
