// The product's environment for in-product messages: its variables as texts and numbers, and the
// locale in which messages are shown.
#pragma once

#include "platform/qon/service_locator.h"
#include "wud_platform/bl/interfaces/product_environment.h"

namespace bl {

qon::objptr_t<IProductEnvironment> CreateProductEnvironment(qon::IServiceLocator* locator);

}  // namespace bl
