// What differs from one installed product to the next, for code that is no component.
#pragma once

#include <string>

#include "platform/qon/service_locator.h"

namespace bl {

// "%ProductType%" and its like, as the host's environment knows them. Throws when there is none, or
// when it cannot expand the text. LogicAccessories has a form with a default for components.
std::u16string ExpandProductParameter(qon::IServiceLocator* locator, const std::u16string& text);

}  // namespace bl
