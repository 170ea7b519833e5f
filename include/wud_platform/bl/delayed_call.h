// Does something for a component after a while, once: a second try, a check that can wait.
//
//   m_retry(GetServiceLocator(), MakeTrackedHandler(&NetDetect::Check))
//   …
//   m_retry.Start(30'000);
//
// A request that comes while a call is awaited does not put it off; it may bring it forward.
#pragma once

#include <cstdint>
#include <functional>

#include "platform/qon/service_locator.h"
#include "qon/object.h"

namespace bl {

class DelayedCall {
 public:
  DelayedCall(qon::IServiceLocator* locator, std::function<void()> action);
  // Drops a call that is awaited, and waits for one that is running, unless it ends itself.
  ~DelayedCall();
  DelayedCall(const DelayedCall&) = delete;

  // False when the host has no timer to offer. The call comes all the same, once it has one for
  // anybody. The next call may be asked for as soon as the present one has begun.
  bool Start(std::uint32_t milliseconds);
  // Drops a call that is awaited.
  void Cancel();
  // The same for good. Waits for a call that is running, unless it is the caller.
  void Stop();

 private:
  class Call;
  const qon::objptr_t<Call> m_call;
};

}  // namespace bl
