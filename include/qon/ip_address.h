// Network addresses as texts. Version-6 addresses are written in a form of the framework's own,
// which stored rows hold and peers read: the first run of zeros is shortened, not the longest.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace qon {

// The first octet is the most significant one. A port of 0 is left out.
std::string FormatIPv4(std::uint32_t address, std::uint16_t port = 0);
// Octets in the order of the text. A zone or port of 0 is left out.
std::string FormatIPv6(const std::array<std::uint8_t, 16>& address, std::uint32_t zoneId = 0,
                       std::uint16_t port = 0);

}  // namespace qon
