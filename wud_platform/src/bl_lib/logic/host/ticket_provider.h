// Answers who looks for a provider of tickets. Nothing in this product asks it for one, so that it
// has no operations.
#pragma once

#include "wud_platform/bl/logic_base.h"

namespace bl {

struct ITicketProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x8E8167F3;
};

class TicketProvider final : public Logic<ITicketProvider> {
 public:
  explicit TicketProvider(LogicEnvironment& environment) : Logic(environment, "TicketProvider") {}
};

}  // namespace bl
