// What a test sets of the component object model:
//
//   machine->Part<fake::ComState>().initializeResult = windows::RPC_E_CHANGED_MODE;
#pragma once

#include <cstdint>

namespace fake {

struct ComState {
  std::int32_t initializeResult = 0;
  int initialized = 0;  // how many have started it and not ended it yet
};

}  // namespace fake
