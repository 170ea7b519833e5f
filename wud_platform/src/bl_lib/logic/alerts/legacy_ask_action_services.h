// Components of the older framework have the service look up accounts and use the registry for
// them, by questions that never reach the user.
#pragma once

#include "wud_platform/bl/logic_base.h"

namespace bl {

class LegacyAskActionServices final : public Logic<> {
 public:
  explicit LegacyAskActionServices(LogicEnvironment& environment);

 private:
  result_t AskAction(std::uint32_t actionId, qon::RecordRef request);
};

}  // namespace bl
