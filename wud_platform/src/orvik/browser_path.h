// Finds the browsers of a user, wherever their installers have left word of them.
#pragma once

#include <cstdint>
#include <string>

#include "platform/qon/service_locator.h"

namespace bl::orvik {

enum BrowserType : std::uint32_t { kInternetExplorer = 2, kFirefox = 3, kChrome = 4 };

// The program's path, as the user who owns the process has it; an AutoSwitchUser::kNobody stands
// for the thread's own user. Empty, with the reason traced, for a browser that is not found. View 1
// asks for the 64-bit Internet Explorer first.
std::u16string GetBrowserExecutablePath(qon::IServiceLocator* locator, std::uint32_t processId,
                                        std::uint32_t browserType,
                                        std::uint32_t internetExplorerView = 0);

}  // namespace bl::orvik
