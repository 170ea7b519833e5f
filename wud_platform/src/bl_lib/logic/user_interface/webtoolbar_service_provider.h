// Passes on what the product's toolbar in the browsers asks of its user interface.
#pragma once

#include "wud_platform/bl/interfaces/web_toolbar_service.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class WebtoolbarServiceProvider final : public Logic<IWebToolbarService> {
 public:
  explicit WebtoolbarServiceProvider(LogicEnvironment& environment) : Logic(environment, nullptr) {}

  result_t AskToolbarAction(std::int32_t parameter) override;
};

}  // namespace bl
