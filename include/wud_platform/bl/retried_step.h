// A step that the host may refuse: it is taken again until it succeeds, after a second, then at
// intervals that grow to ten minutes, or to what suits the step.
//
//   RetriedStep m_store = MakeRetriedStep([this] { return StoreSchedule(); });
//   …
//   m_store.Take();    // now, and later if need be
//   m_store.Cancel();  // the schedule is not wanted any more
//
// Components take a step that nobody takes back with LogicBase::RetryUntilDone. What a step throws
// counts as a refusal. A second try may begin while somebody takes the step anew.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "platform/qon/service_locator.h"
#include "qon/exception.h"
#include "qon/result.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {

class RetriedStep {
 public:
  using Step = std::function<qon::result_t()>;
  // Keeps what the step needs alive during a later try. Without an answer there is no further one.
  using Owner = std::function<std::shared_ptr<void>()>;

  RetriedStep(qon::IServiceLocator* locator, Step step, Owner owner = {},
              std::uint32_t longestInterval = 600'000);
  // Waits for a try that is running, unless it ends itself.
  ~RetriedStep();
  RetriedStep(const RetriedStep&) = delete;

  // From now on this is the step: the same thing with a newer value.
  void Change(Step step);
  // Takes the step in this thread, and answers its result.
  qon::result_t Take();
  // Begins with the first interval.
  void TakeLater();
  // Whether a try is due.
  bool IsAwaited() const;
  // The step is not wanted any more, until somebody takes it anew.
  void Cancel();

 private:
  class Tries;
  const std::shared_ptr<Tries> m_tries;
};

// Whether a later try may end better. What is missing stays so: not every edition has every task
// and service.
bool IsRefused(qon::result_t result);
// For what has to be known or done at once: up to three tries, one right after the other. What a
// try throws counts as a refusal. Needs no memory of its own: there may be none on the way out.
template <class Step>
qon::result_t TryThreeTimes(const Step& step) {
  qon::result_t result = qon::eUnexpected;
  for (int tries = 0; tries < 3 && IsRefused(result); ++tries) {
    try {
      result = step();
    } catch (...) {
      result = qon::ManageException(ModuleTracer().Get(), "");
    }
  }
  return result;
}

}  // namespace bl
