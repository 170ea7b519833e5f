// The version that an executable file carries in its resources.
#pragma once

#include <cstdint>
#include <string_view>

namespace windows {

// The upper half of each version has its first two numbers.
struct FixedFileInfo {
  std::uint32_t fileVersionHigh = 0;
  std::uint32_t fileVersionLow = 0;
  std::uint32_t productVersionHigh = 0;
  std::uint32_t productVersionLow = 0;
};

bool GetFileVersionInfo(std::u16string_view path, FixedFileInfo& info);

}  // namespace windows
