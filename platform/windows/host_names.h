// The system's own way from the name of a host to its addresses.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace windows {

// Texts of either version. Answers 0 or the resolver's error.
std::int32_t GetAddrInfo(const std::string& host, std::vector<std::string>& addresses);

}  // namespace windows
