// Where the guarded memories of the process are, for tests that do what nobody can.
#pragma once

#include <vector>

#include "platform/windows/machine_state.h"

namespace fake {

struct GuardedMemories {
  std::vector<void*> data;
};

}  // namespace fake
