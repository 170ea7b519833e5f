// Tells the web console of each update that has succeeded.
#pragma once

#include "platform/tessel/records/profile.h"
#include "wud_platform/bl/interfaces/update_state.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class WebConsoleEventPublishingLogic final : public Logic<> {
 public:
  WebConsoleEventPublishingLogic(LogicEnvironment& environment,
                                 qon::objptr_t<IUpdateState> updateState);

 private:
  void OnTaskFinished(const tessel::cProfileBase& task);
  void OnUpdaterFinished();

  const qon::objptr_t<IUpdateState> m_updateState;
};

}  // namespace bl
