// The product's parameters with others of one's own, as the texts and addresses of content name
// them: "<ProductName>", or "&lt;ProductName&gt;" where the text is HTML.
#pragma once

#include "platform/qon/service_locator.h"
#include "wud_platform/bl/interfaces/param_resolver.h"

namespace bl {

// Throws when the host does not know the product's parameters.
qon::objptr_t<ITagParamResolver> CreateTagParamResolver(qon::IServiceLocator* locator);

}  // namespace bl
