#include "init_mode_resetter.h"

#include "platform/qon/service_hooks.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/task_manager.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<InitModeResetter>(0xF5DE3142);

InitModeResetter::InitModeResetter(LogicEnvironment& environment)
    : Logic(environment, "InitModeResetter") {
  Connect(Signals().OnCustomizeSettings, &InitModeResetter::OnCustomizeSettings);
  Connect(Signals().OnStop, &InitModeResetter::ReleaseAll);
  Connect(Signals().OnGuiReady, &InitModeResetter::OnGuiReady);
  Connect(Signals().OnGuiDisconnected, &InitModeResetter::OnGuiDisconnected);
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
    return WaitForTurn() ? qon::sOk : qon::sFalse;
  });
}

// False once nobody has to do the first steps any more.
bool InitModeResetter::WaitForTurn() {
  std::unique_lock lock(Lock());
  ++m_waiting;
  const auto isOver = [this] { return m_isOver || AreFirstStepsFree(); };
  if (!isOver()) {
    QON_TRACE(Tracer(), 700) << "Init mode, waiting for init mode end";
    m_changed.wait(lock, isOver);
  }
  --m_waiting;
  if (m_isOver && m_isBegun) return false;
  m_isBegun = true;
  m_hasAnyEnded = false;
  QON_TRACE(Tracer(), 700) << "Init mode, should run init mode actions";
  return true;
}

// The user interface that did them may have been closed or have failed, and protection would wait
// for it until the service starts again. It is gone when all that are left are waiting.
bool InitModeResetter::AreFirstStepsFree() const {
  return !m_isBegun || (m_hasAnyEnded && m_waiting >= m_userInterfaces.size());
}

void InitModeResetter::ReleaseAll() {
  std::scoped_lock lock(Lock());
  m_isOver = true;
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
      return qon::sOk;
    }
    QON_TRACE(Tracer(), 700) << "Init mode reset";
    tessel::ITaskManager* tasks = Environment().GetTM();
    const result_t started =
        tasks ? ts_qon::TesselErrorToQonResult(tasks->Start(1)) : qon::eInvalidState;
    ReleaseAll();
    FireAsync([this] { NotifySinks(&IInitModeEvents::OnInitModeReset); });
    return started;
  });
}

void InitModeResetter::OnGuiReady(std::uint32_t processId) {
  std::scoped_lock lock(Lock());
  m_userInterfaces.insert(processId);
}

void InitModeResetter::OnGuiDisconnected(std::uint32_t processId) {
  std::scoped_lock lock(Lock());
  m_userInterfaces.erase(processId);
  m_hasAnyEnded = true;
  m_changed.notify_all();
}

// Settings that were read before the reset must not bring the mode back.
void InitModeResetter::OnCustomizeSettings(const std::string&, qon::RecordRef settings,
                                           std::uint32_t, std::uint32_t direction, std::uint32_t*) {
  auto* product = settings.As<tessel::cBLBaseSettings>();
  if (!product || direction != tessel::kSettingsStored) return;
  if (product->InitMode != 0 && GetProductInitMode() == 0) product->InitMode = 0;
}

// Whether it was on: of several who reset it at once, one has done it.
bool InitModeResetter::ClearProductInitMode() {
  ProductSyncDataAccessor data(Environment().Core(), true);
  ProductStateData& product = data.GetData().GetStateData();
  const bool wasOn = product.Settings().InitMode != 0;
  product.Set(&tessel::cBLBaseSettings::InitMode, 0);
  return wasOn;
}

std::uint32_t InitModeResetter::GetProductInitMode() const {
  return ReadProductSetting(Environment().Core(), &tessel::cProductSettings::InitMode);
}

}  // namespace bl
