// From the URL of an object to the addresses of its host.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace bl {

// Zeros for the version that the host has no address of.
struct HostAddresses {
  std::uint32_t v4 = 0;  // the first octet is the most significant one
  std::array<std::uint8_t, 16> v6{};
};

// These answer nothing, and trace why, when there is no host or no address to be had.
std::optional<std::u16string> GetHostFromUrl(const std::u16string& url);
std::optional<HostAddresses> GetAddressesByUrl(const std::u16string& url);

}  // namespace bl
