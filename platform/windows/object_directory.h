// The directories of the object manager, in which drivers show their devices.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace windows {

// The names of what is in a directory such as "\Device". Answers a status of the kernel: 0, or what
// went wrong.
std::uint32_t QueryDirectoryObjects(std::u16string_view directory,
                                    std::vector<std::u16string>& names);

}  // namespace windows
