#include "delayed_start.h"
#include "platform/tessel/messages.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr const char* kSource = "logic\\delayed_start";
}  // namespace

const LogicConstructor kConstructor = Constructs<DelayedStart, IAvEngineStartupMonitor>(0x2190401B);

DelayedStart::DelayedStart(LogicEnvironment& environment,
                           const qon::objptr_t<IAvEngineStartupMonitor>& engineMonitor)
    : Logic(environment, "DelayedStart"), m_engineMonitor(engineMonitor) {}

result_t DelayedStart::FinalConstruct() {
  qon::CheckResult(SubscribeEvents<IAvEngineStartupEventsSubscription>(this), kSource, 23);
  qon::CheckResult(SubscribeEvents<IProtectionStageEventsSubscription>(this), kSource, 24);
  SubscribeMessage(tessel::kProductClass, tessel::kStartDelayedTasks,
                   &DelayedStart::OnStartDelayedTasks);
  return qon::sOk;
}

void DelayedStart::OnStartDelayedTasks() {
  QON_TRACE(Tracer(), 700) << "pm_START_DELAYED_TASKS signaled";
  // Asked before the request counts, so that an engine that was faster is noticed.
  bool isEngineStarted = false;
  m_engineMonitor->IsStarted(isEngineStarted);
  if (isEngineStarted) OnAvEngineStarted();
  m_isRequested = true;
  TryStartDelayedTasks();
}

result_t DelayedStart::OnStageComplete(std::uint32_t stage) {
  if (stage != FirstStage) return qon::sOk;
  m_isFirstStageComplete = true;
  return Guard([this] { TryStartDelayedTasks(); });
}

result_t DelayedStart::OnAvEngineStarted() {
  QON_TRACE(Tracer(), 700) << "Checking for av engine loading";
  if (!m_isRequested) {
    QON_TRACE(Tracer(), 300) << "Antimalware engine loaded before delayed start";
  }
  return qon::sOk;
}

void DelayedStart::TryStartDelayedTasks() {
  if (IsStopping()) {
    QON_TRACE(Tracer(), 500) << "Ready to start delayed tasks but stop is signaled";
  } else if (m_isRequested && m_isFirstStageComplete) {
    QON_TRACE(Tracer(), 700) << "Ready for delayed start";
    if (const auto provider = GetStateProvider()) provider->OnStartupDelayedEvent();
  } else {
    QON_TRACE(Tracer(), 700) << "Not ready for delayed start";
  }
}

}  // namespace bl
