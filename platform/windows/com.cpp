/*
 * Returns the result that the machine's state prescribes and keeps count there of starts not yet
 * undone; a negative result is not counted.
 */
#include "platform/windows/com.h"

#include "platform/testing/com_state.h"
#include "platform/windows/machine_state.h"

namespace windows {

HResult CoInitializeEx(CoInit) {
  LockedMachine machine;
  auto& com = machine->Part<fake::ComState>();
  if (com.initializeResult >= 0) ++com.initialized;
  return com.initializeResult;
}

void CoUninitialize() { --LockedMachine()->Part<fake::ComState>().initialized; }

}  // namespace windows
