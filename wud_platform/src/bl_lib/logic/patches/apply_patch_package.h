// What the components want of the Windows Installer.
#pragma once

#include <cstdint>
#include <string>

#include "qon/result.h"

namespace bl {

// Keeps the error for GetLastMsiError.
qon::result_t MapMsiError(std::uint32_t error);
std::uint32_t GetLastMsiError();

// Without any window, and without a restart of the machine: whoever calls sees to one that the
// patch needs.
qon::result_t ApplyPatchPackage(const std::u16string& package, const std::u16string& commandLine,
                                bool& needsRestart);

}  // namespace bl
