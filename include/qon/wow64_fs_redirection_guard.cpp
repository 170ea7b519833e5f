/*
 * Switches off the redirection of system folders for a 32-bit process on 64-bit Windows, and
 * restores the former state at the end of the guard's life.
 */
#include "qon/wow64_fs_redirection_guard.h"

#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/system.h"

namespace qon {
namespace {

constexpr const char* kSource = "include\\qon/system/detail/windows/wow64_tools";

// By its name, as the oldest versions of Windows have no such function.
template <class State>
bool Switch(const char* function, State state) {
  auto* const found =
      windows::GetProcAddress<bool(State)>(windows::GetModuleHandle(u"kernel32"), function);
  // A missing function counts as a refusal.
  return found && found(state);
}

}  // namespace

Wow64FsRedirectionGuard::Wow64FsRedirectionGuard()
    : m_isRedirected(IsWow64(windows::GetCurrentProcessId())) {
  // Passed by reference, so that Windows can store the former state for the destructor.
  if (m_isRedirected && !Switch<void*&>("Wow64DisableWow64FsRedirection", m_former)) {
    throw CheckResultFailedException(kSource, 0, Win32ErrorToResult(windows::GetLastError()));
  }
}

Wow64FsRedirectionGuard::~Wow64FsRedirectionGuard() {
  if (m_isRedirected) Switch<void*>("Wow64RevertWow64FsRedirection", m_former);
}

}  // namespace qon
