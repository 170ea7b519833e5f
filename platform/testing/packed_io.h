// For tests whose files the module gets packed.
#pragma once

#include <string>
#include <string_view>

namespace fake {

// A packed file as the host reads it: zlib's format.
std::string Pack(std::string_view content);

}  // namespace fake
