// The product's texts of one section in one of its localizations ("pt-br").
#pragma once

#include <string>

#include "platform/qon/localization.h"
#include "platform/qon/service_locator.h"

namespace bl {

// Throws when the host doesn't know the localization or has no such texts.
qon::objptr_t<qon::ILocalizer> OpenLocalizedTexts(qon::IServiceLocator* locator,
                                                  const std::u16string& section,
                                                  const std::string& localization);

}  // namespace bl
