// Reads texts that browsers and other programs have left in the registry: for the user whom the
// thread acts for, and with distrust of what they are made of.
#pragma once

#include <string>

#include "platform/qon/service_locator.h"
#include "platform/windows/registry.h"

namespace bl::orvik {

using qon::result_t;

enum class RegistryView { kDefault, k64Bit };

// The empty name is that of the default value. A value that is no text, or has no end, is "invalid
// data". `text` keeps its content after a failure.
result_t ReadRegistryString(qon::IServiceLocator* locator, windows::RootKey root,
                            const std::u16string& subKey, const std::u16string& valueName,
                            std::u16string& text, RegistryView view = RegistryView::kDefault);
// "Not found" for an empty text as well.
result_t ReadCurrentUserString(qon::IServiceLocator* locator, const std::u16string& subKey,
                               const std::u16string& valueName, std::u16string& text);

}  // namespace bl::orvik
