#include "av_engine_scan_level.h"

#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr std::uint32_t kFullLevel = 2;
}  // namespace

const LogicConstructor kConstructor = Constructs<AVEngineScanLevel, IUpdateHistory>(0xBEB93299);

AVEngineScanLevel::AVEngineScanLevel(LogicEnvironment& environment,
                                     qon::objptr_t<IUpdateHistory> updateHistory)
    : Logic(environment, "AVEngineScanLevel"),
      m_updateHistory(std::move(updateHistory)),
      m_isLocked(GetEnvironmentNumber(u"UseLightBasesOnly", 0) != 0) {
  Connect(Signals().OnStartupDelayed, &AVEngineScanLevel::OnStartupDelayed);
  // The events are only traced: the product starts without them, too.
  TraceFailedResult(Tracer(), "logic\\antimalware\\avengine_scan_level", 30,
                    "SubscribeEvents(IScanLevelEvents)",
                    SubscribeEvents<product::IScanLevelEventsSource>(this));
  SubscribeEvents<IAvEngineStartupEventsSubscription>(this);
}

void AVEngineScanLevel::OnStartupDelayed() {
  SetScanLevel(kFullLevel, /*lock=*/false, /*wait=*/false);
}

result_t AVEngineScanLevel::SetScanLevel(std::uint32_t level, bool lock, bool wait) {
  std::scoped_lock switching(m_switchLock);
  if (!lock && m_isLocked) return qon::sFalse;
  m_isLocked = lock;
  m_level = level;
  const result_t result = SwitchScanLevel(wait);
  qon::QON_SUCCEEDED(result) ? m_lateSwitch.Cancel() : m_lateSwitch.TakeLater();
  QON_TRACE(Tracer(), 600) << "Engine scan level has changed to " << level;
  return qon::sOk;
}

// In a thread of its own: the engine may start while this one waits for its answer.
result_t AVEngineScanLevel::OnAvEngineStarted() {
  return Guard([this] {
    FireAsync([this] {
      if (m_lateSwitch.IsAwaited()) m_lateSwitch.Take();
    });
  });
}

result_t AVEngineScanLevel::SwitchLateEngine() {
  std::scoped_lock switching(m_switchLock);
  return SwitchScanLevel(/*wait=*/false);
}

result_t AVEngineScanLevel::SwitchScanLevel(bool wait) {
  const result_t result = Guard([&] { return TellEngine(wait); });
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to switch scan level, err = " << qon::Hex(result);
  }
  return result;
}

result_t AVEngineScanLevel::TellEngine(bool wait) const {
  using Control = product::IScanLevelControl;
  qon::objptr_t<Control> engine;
  const result_t found = qon::GetInterface(GetServiceLocator(), engine, Control::clsid);
  if (!qon::QON_SUCCEEDED(found)) return found;
  qon::objptr_t<product::IScanLevelOperation> operation;
  const result_t result = engine->SetScanLevel(m_level, wait ? operation.Ref() : nullptr);
  if (qon::QON_SUCCEEDED(result) && operation) operation->Wait();
  return result;
}

result_t AVEngineScanLevel::GetScanLevel(std::uint32_t& level) {
  level = m_level;
  return qon::sOk;
}

result_t AVEngineScanLevel::IsFullUpdateLevel(bool& full) {
  using History = IUpdateHistory::UpdateHistoryValue;
  History history = History::kNever;
  const result_t result = m_updateHistory->GetUpdateHistoryValue(history);
  full = !qon::QON_SUCCEEDED(result) || history == History::kUpdated;
  return qon::sOk;
}

result_t AVEngineScanLevel::OnFullScanLevelActivated() {
  QON_TRACE(Tracer(), 600) << "Full scan level activated";
  return qon::sOk;
}

}  // namespace bl
