#include "platform/windows/fs_redirection.h"

#include "platform/windows/last_error.h"
#include "platform/windows/machine.h"

namespace windows {
namespace {

// As Windows keeps it: not null while the thread has switched redirection off.
thread_local void* t_redirectionOff = nullptr;

bool IsWow64() {
  bool isWow64 = false;
  return IsWow64Process(GetCurrentProcessId(), isWow64) && isWow64;
}

}  // namespace

bool Wow64DisableWow64FsRedirection(void*& former) {
  if (!IsWow64()) return Fail(ERROR_INVALID_FUNCTION);
  former = std::exchange(t_redirectionOff, &t_redirectionOff);
  return true;
}

bool Wow64RevertWow64FsRedirection(void* former) {
  if (!IsWow64()) return Fail(ERROR_INVALID_FUNCTION);
  t_redirectionOff = former;
  return true;
}

bool IsFsRedirected() { return !t_redirectionOff && IsWow64(); }

}  // namespace windows
