#include "init_mode_resetter.h"

#include <algorithm>

#include "platform/qon/service_hooks.h"
#include "platform/qon/system_info.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/machine.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<InitModeResetter>(0xF5DE3142);

InitModeResetter::InitModeResetter(LogicEnvironment& environment)
    : Logic(environment, "InitModeResetter"),
      m_start(MakeRetriedStep([this] { return StartProduct(); })),
      m_findActiveSessions(MakeRetriedStep([this] { return FindActiveSessions(); })) {
  Connect(Signals().OnCustomizeSettings, &InitModeResetter::OnCustomizeSettings);
  Connect(Signals().OnStop, &InitModeResetter::ReleaseAll);
  Connect(Signals().OnGuiReady, &InitModeResetter::OnGuiReady);
  Connect(Signals().OnGuiDisconnected, &InitModeResetter::OnGuiDisconnected);
  SubscribeEvents<qon::ISessionEventsSource>(this, nullptr,
                                             [this] { m_findActiveSessions.Take(); });
}

result_t InitModeResetter::WaitForInitModeEnd() {
  return Guard([this] {
    if (!IsInitMode()) {
      QON_TRACE(Tracer(), 700) << "Not init mode, release GUI";
      return qon::sFalse;
    }
    if (IsRestartAwaited()) {
      QON_TRACE(Tracer(), 700) << "Service not restarted after migration";
      return qon::sFalse;
    }
    m_findActiveSessions.Take();
    return WaitForTurn() ? qon::sOk : qon::sFalse;
  });
}

// False once nobody has to do the first steps any more.
bool InitModeResetter::WaitForTurn() {
  std::unique_lock lock(Lock());
  ++m_waiting;
  if (m_new != 0) {
    --m_new;
    OnPerhapsLeft();
  }
  const auto isOver = [this] { return m_firstSteps == FirstSteps::kOver || AreFirstStepsFree(); };
  if (!isOver()) {
    QON_TRACE(Tracer(), 700) << "Init mode, waiting for init mode end";
    m_changed.wait(lock, isOver);
  }
  --m_waiting;
  if (m_firstSteps == FirstSteps::kOver) return false;
  m_firstSteps = FirstSteps::kTaken;
  // It may be an absent user's turn: nobody knows who calls.
  const std::size_t present = CountPresentInterfaces();
  if (present != 0 && m_waiting >= present) OnPerhapsLeft();
  QON_TRACE(Tracer(), 700) << "Init mode, should run init mode actions";
  return true;
}

// The user interface that did them may have been closed or have failed, or its user may have gone,
// and protection would wait for it until the service starts again. That is so when all whose users
// are at the machine are waiting.
bool InitModeResetter::AreFirstStepsFree() const {
  return m_firstSteps == FirstSteps::kFree ||
         (m_firstSteps == FirstSteps::kPerhapsLeft && m_waiting >= CountPresentInterfaces());
}

void InitModeResetter::OnPerhapsLeft() {
  if (m_firstSteps == FirstSteps::kTaken) m_firstSteps = FirstSteps::kPerhapsLeft;
  m_changed.notify_all();
}

std::size_t InitModeResetter::CountPresentInterfaces() const {
  return std::count_if(m_userInterfaces.begin(), m_userInterfaces.end(), [this](const auto& entry) {
    const std::optional<std::uint32_t>& session = entry.second;
    return !session || !m_activeSessions || m_activeSessions->contains(*session);
  });
}

result_t InitModeResetter::OnSessionChange(qon::SessionChange) {
  return m_findActiveSessions.Take();
}

result_t InitModeResetter::FindActiveSessions() {
  std::scoped_lock finding(m_findingSessions);
  qon::objptr_t<qon::ISystemInfo> systemInfo;
  std::vector<qon::SessionRecord> records;
  result_t result = qon::GetInterface(GetServiceLocator(), systemInfo);
  if (qon::QON_SUCCEEDED(result)) result = systemInfo->GetActiveSessions(records);
  if (!qon::QON_SUCCEEDED(result)) return result;
  std::set<std::uint64_t> sessions;
  for (const qon::SessionRecord& record : records) sessions.insert(record.sessionId);
  std::scoped_lock lock(Lock());
  if (m_activeSessions == sessions) return qon::sOk;
  m_activeSessions = std::move(sessions);
  OnPerhapsLeft();
  return qon::sOk;
}

void InitModeResetter::ReleaseAll() {
  std::scoped_lock lock(Lock());
  m_firstSteps = FirstSteps::kOver;
  m_changed.notify_all();
}

// After a migration the service starts once more, and the first steps belong to that start.
bool InitModeResetter::IsRestartAwaited() const {
  const auto migration = qon::TryGetInterface<qon::IMigrationService>(GetServiceLocator());
  return migration && migration->IsServiceRestartedAfterMigration() == qon::sOk;
}

result_t InitModeResetter::ResetInitMode() {
  return Guard([this] {
    if (IsStopping()) {
      QON_TRACE(Tracer(), 700) << "init mode is not reset, product is stopping";
      return qon::sOk;
    }
    if (!ClearProductInitMode()) {
      QON_TRACE(Tracer(), 700) << "already reset";
      return m_isStartRefused ? m_start.Take() : qon::sOk;
    }
    QON_TRACE(Tracer(), 700) << "Init mode reset";
    const result_t started = m_start.Take();
    ReleaseAll();
    FireAsync([this] { NotifySinks(&IInitModeEvents::OnInitModeReset); });
    return started;
  });
}

// The mode is off by now, as the start would stop at it, and nobody else remembers that the product
// is still to be started.
result_t InitModeResetter::StartProduct() {
  const result_t result = ts_qon::TesselErrorToQonResult(Environment().GetTM().Start(1));
  const bool isStarted = qon::QON_SUCCEEDED(result) || result == qon::eAlreadyDone;
  m_isStartRefused = !isStarted;
  return isStarted ? qon::sOk : result;
}

void InitModeResetter::OnGuiReady(std::uint32_t processId) {
  std::uint32_t session = 0;
  const bool isKnown = windows::ProcessIdToSessionId(processId, session);
  std::scoped_lock lock(Lock());
  m_userInterfaces[processId] = isKnown ? std::optional(session) : std::nullopt;
  ++m_new;
}

void InitModeResetter::OnGuiDisconnected(std::uint32_t processId) {
  std::scoped_lock lock(Lock());
  m_userInterfaces.erase(processId);
  OnPerhapsLeft();
}

// Only the reset ends the mode. Settings from elsewhere, or from a moment ago, say nothing of it.
void InitModeResetter::OnCustomizeSettings(const std::string&, qon::RecordRef settings,
                                           std::uint32_t, std::uint32_t direction, std::uint32_t*) {
  auto* product = settings.As<tessel::cBLBaseSettings>();
  if (!product || direction != tessel::kSettingsStored) return;
  product->InitMode = ReadProductSetting(Environment().Core(), &tessel::cProductSettings::InitMode);
}

// Whether there was anything to reset: of several who do it at once, one has done it.
bool InitModeResetter::ClearProductInitMode() {
  ProductSyncDataAccessor data(Environment().Core(), true);
  ProductStateData& product = data.GetData().GetStateData();
  const bool wasOn = product.Settings().InitMode != 0;
  product.Set(&tessel::cBLBaseSettings::InitMode, 0);
  return wasOn;
}

}  // namespace bl
