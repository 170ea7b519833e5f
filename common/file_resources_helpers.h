// The resources that a module carries.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/windows/library.h"

namespace bl {

// Throws when the module has no such resource, or an empty one.
std::vector<std::uint8_t> LoadModuleResource(windows::ModuleHandle module, const std::string& name,
                                             const std::string& type);

}  // namespace bl
