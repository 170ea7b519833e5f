/*
 * Repeats a step until it succeeds, with pauses that double up to a given limit. RetriedStep only
 * forwards to a shared Tries object, which a try that is under way can keep alive beyond its
 * owner. Take tries at once, TakeLater after the first pause, and both begin a new numbered wish.
 * After each try, its result counts only if that number is still the latest.
 */
#include "wud_platform/bl/retried_step.h"

#include <algorithm>
#include <mutex>

#include "platform/qon/settings_manager.h"
#include "qon/sync.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/delayed_call.h"

namespace bl {
namespace {

constexpr std::uint32_t kFirstInterval = 1'000;

}  // namespace

// The wish is a number, so that a try that was under way as the step was cancelled or taken anew
// asks for no other. A try that is due stays due, and finds then whether anybody still wants it.
class RetriedStep::Tries : public std::enable_shared_from_this<Tries> {
 public:
  Tries(qon::IServiceLocator* locator, Step step, Owner owner, std::uint32_t longestInterval)
      : m_owner(std::move(owner)),
        m_longestInterval(longestInterval),
        m_step(std::make_shared<const Step>(std::move(step))),
        m_next(locator, [this] { TryAgain(); }) {}

  void Change(Step step) {
    auto changed = std::make_shared<const Step>(std::move(step));
    // Locked after "changed" is made, so the lock is released first and the old step, if nobody
    // runs it any more, is destroyed outside it.
    std::scoped_lock lock(m_lock);
    m_step.swap(changed);
  }

  qon::result_t Take() { return Try(Wish()); }

  void TakeLater() {
    Wish();
    m_next.Start(kFirstInterval);
  }

  bool IsAwaited() {
    std::scoped_lock lock(m_lock);
    return m_isWanted;
  }

  void Cancel() {
    std::scoped_lock lock(m_lock);
    // A try that is running now finds another number when it ends, and so neither changes the
    // state nor starts the next pause.
    ++m_wish;
    m_isWanted = false;
  }

  void Stop() {
    Cancel();
    m_next.Stop();
  }

 private:
  std::uint32_t Wish() {
    std::scoped_lock lock(m_lock);
    m_isWanted = true;
    // Each new wish begins with the short pause again, however long the last one had become.
    m_interval = kFirstInterval;
    return ++m_wish;
  }

  void TryAgain() {
    const auto self = weak_from_this().lock();  // the step may end its owner
    if (!self) return;
    std::uint32_t wish;
    {
      std::scoped_lock lock(m_lock);
      if (!m_isWanted) return;
      wish = m_wish;
    }
    // Holding the owner keeps it alive during the try. Without an owner function the object stands
    // in for it; an owner that is gone cancels the wish.
    const auto owner = m_owner ? m_owner() : self;
    owner ? void(Try(wish)) : Cancel();
  }

  qon::result_t Try(std::uint32_t wish) {
    // The step runs on a copy and without the lock, so it may itself call Cancel or Change.
    const auto step = qon::CopyUnder(m_lock, m_step);
    const qon::result_t result = qon::Guard(ModuleTracer().Get(), *step);
    std::uint32_t interval;
    {
      std::scoped_lock lock(m_lock);
      if (wish != m_wish) return result;
      m_isWanted = !qon::QON_SUCCEEDED(result);
      if (!m_isWanted) return result;
      interval = m_interval;
      // With a limit of 5000 the pauses are 1000, 2000, 4000, 5000, 5000 and so on. The first is
      // always kFirstInterval, even if the limit is lower.
      m_interval = std::min(2 * interval, m_longestInterval);
    }
    m_next.Start(interval);
    return result;
  }

  const Owner m_owner;
  const std::uint32_t m_longestInterval;
  std::mutex m_lock;  // guards the members below
  std::shared_ptr<const Step> m_step;
  std::uint32_t m_wish = 0;
  bool m_isWanted = false;
  std::uint32_t m_interval = kFirstInterval;
  DelayedCall m_next;  // ends first
};

RetriedStep::RetriedStep(qon::IServiceLocator* locator, Step step, Owner owner,
                         std::uint32_t longestInterval)
    : m_tries(
          std::make_shared<Tries>(locator, std::move(step), std::move(owner), longestInterval)) {}
RetriedStep::~RetriedStep() { m_tries->Stop(); }

void RetriedStep::Change(Step step) { m_tries->Change(std::move(step)); }
qon::result_t RetriedStep::Take() { return m_tries->Take(); }
void RetriedStep::TakeLater() { m_tries->TakeLater(); }
bool RetriedStep::IsAwaited() const { return m_tries->IsAwaited(); }
void RetriedStep::Cancel() { m_tries->Cancel(); }

// That something does not exist is an answer, not a refusal. It can come in two forms, and the
// second has to be translated before it can be compared.
bool IsRefused(qon::result_t result) {
  return !qon::QON_SUCCEEDED(result) && result != qon::ISettingsManager::eSettingsNotFound &&
         ts_qon::TesselErrorToQonResult(result) != qon::eNotFound;
}

}  // namespace bl
