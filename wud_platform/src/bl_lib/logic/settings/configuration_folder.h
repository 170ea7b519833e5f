// A configuration that was put aside, as a folder of files.
#pragma once

#include <string>

#include "platform/windows/file.h"

namespace bl {

// Opens a folder that nobody but the system can have written, and that nobody else can change from
// then on: what its folder hands down to others is taken from them.
bool OpenConfiguration(const std::u16string& path, windows::File& folder);

// The names, sizes and times of its files. Empty when somebody refuses to tell.
std::string ListFiles(const std::u16string& folder);
// Whether the folder has no other files than those of the list. Some may be gone.
bool HasOnly(const std::u16string& folder, const std::string& files);

}  // namespace bl
