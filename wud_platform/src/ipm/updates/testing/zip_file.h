// Writes zip archives as they stand in the tests' tables: with any names, honest or not.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace bl::ipm {

struct ZipItem {
  std::string name;
  std::string content = {};
  bool isDeflated = false;
  std::uint16_t unixMode = 0;  // 0120777 is a symbolic link
  std::optional<std::uint32_t> claimedSize = {};
  std::optional<std::uint32_t> claimedChecksum = {};
};

std::string MakeZip(const std::vector<ZipItem>& items);

}  // namespace bl::ipm
