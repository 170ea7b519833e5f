// Lets the thread of a 32-bit process see the system's folders as they are on a 64-bit machine:
//
//   const Wow64FsRedirectionGuard asOnTheMachine;
//   … a look into "System32" …
//
// Libraries that are loaded meanwhile are looked for there, too, and not found: hold it for a look
// at files, never while others are called.
#pragma once

namespace qon {

class Wow64FsRedirectionGuard {
 public:
  // Does nothing where nothing is redirected. Throws when Windows refuses.
  Wow64FsRedirectionGuard();
  ~Wow64FsRedirectionGuard();
  Wow64FsRedirectionGuard(const Wow64FsRedirectionGuard&) = delete;
  Wow64FsRedirectionGuard& operator=(const Wow64FsRedirectionGuard&) = delete;

 private:
  const bool m_isRedirected;
  void* m_former = nullptr;
};

}  // namespace qon
