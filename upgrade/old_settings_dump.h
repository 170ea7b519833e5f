// A settings file of the older framework as text, for traces.
#pragma once

#include <string>

namespace bl::upgrade {

// Without passwords and their like. Throws when the file cannot be read.
std::u16string DumpOldSettings(const std::u16string& path);

}  // namespace bl::upgrade
