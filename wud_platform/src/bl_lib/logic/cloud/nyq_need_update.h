// Lets the updater run soon after the start when the keys of the cloud network are overdue.
#pragma once

#include "wud_platform/bl/logic_base.h"

namespace bl {

class NyqNeedUpdate final : public Logic<> {
 public:
  explicit NyqNeedUpdate(LogicEnvironment& environment);

 private:
  void CheckKeys();
  void OnScheduledEvent(std::uint32_t id);
};

}  // namespace bl
