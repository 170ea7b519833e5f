#include "crash_once_in_100_years.h"

#include <random>

#include "memory_pattern.h"
#include "platform/windows/clock.h"
#include "platform/windows/guarded_memory.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr std::uint32_t kSchedule = 0x84A7B94A;
constexpr std::uint32_t kDrawPeriod = 3600, kFirstDraw = 600;  // seconds
constexpr std::uint32_t kDraws = 1u << 30;

// Tests that hold the clock have the same draws each time.
std::uint32_t Draw() {
  const std::uint64_t seed = windows::GetSystemTimeAsFileTime() ^ windows::GetTickCount64();
  return std::mt19937(static_cast<std::uint32_t>(seed))() % kDraws;
}

// Looks at the pattern when the timer calls.
class MemoryWatchdog final : public qon::Object<qon::ITask> {
 public:
  // The time between two looks, in milliseconds; 0 when there is no memory to watch.
  std::uint32_t Prepare() {
    using windows::GuardedMemory;
    constexpr std::size_t kSize = sizeof(MemoryPattern);
    const bool isPhysical =
        EnableLockMemoryPrivilege(true) && m_memory.Allocate(kSize, GuardedMemory::kPhysicalPages);
    if (!isPhysical && !m_memory.Allocate(kSize, GuardedMemory::kReadOnly)) return 0;
    Pattern().fill(kMemoryPatternWord);
    m_memory.Close();
    return isPhysical ? 600'000 : 60'000;
  }

  result_t Run() override {
    m_memory.Open();
    CheckMemoryPattern(Pattern());
    m_memory.Close();
    return qon::sOk;
  }

 private:
  MemoryPattern& Pattern() { return *static_cast<MemoryPattern*>(m_memory.Data()); }

  windows::GuardedMemory m_memory;
};

}  // namespace

const LogicConstructor kConstructor = Constructs<CrashOnceIn100Years>(0x14DA9621);

CrashOnceIn100Years::CrashOnceIn100Years(LogicEnvironment& environment) : Logic(environment, "") {
  Connect(Signals().OnStartup, &CrashOnceIn100Years::OnStartup);
  Connect(Signals().OnScheduledEvent, &CrashOnceIn100Years::OnScheduledEvent);
}

CrashOnceIn100Years::~CrashOnceIn100Years() {
  if (m_watchdog) m_timer->Stop(m_watchdog.Get());
}

void CrashOnceIn100Years::OnStartup(bool) {
  Environment().GetScheduler()->SetSimpleSchedule(
      kSchedule, {.period = kDrawPeriod, .delay = kFirstDraw, .name = "100years"});
  if (!m_watchdog) StartWatchdog();
}

void CrashOnceIn100Years::StartWatchdog() {
  m_timer = qon::GetInterface<qon::ITimer>(GetServiceLocator());
  const auto watchdog = qon::MakeObject<MemoryWatchdog>();
  const std::uint32_t interval = watchdog->Prepare();
  if (interval == 0) return;
  m_watchdog = watchdog;
  m_timer->RunPeriodic(m_watchdog.Get(), interval);
}

void CrashOnceIn100Years::OnScheduledEvent(std::uint32_t id) {
  if (id == kSchedule && IsCrashDraw(Draw())) RaiseTestFault();
}

}  // namespace bl
