// What the headers of an executable file say of its image in memory.
#pragma once

#include <cstdint>
#include <string_view>

namespace windows {

struct ImageHeaders {
  std::uint32_t sizeOfImage = 0;
  std::uint32_t timeDateStamp = 0;  // seconds since 1970, when the image was linked
};

bool ReadImageHeaders(std::u16string_view path, ImageHeaders& headers);

}  // namespace windows
