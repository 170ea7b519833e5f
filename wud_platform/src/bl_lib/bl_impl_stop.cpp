// The stop of the product.
#include "bl_impl.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "stop_watchdog.h"
#include "wud_platform/bl/logic_factory.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

// What the module receives as an object: from the message source and from the root.
constexpr std::uint32_t kSourceClasses[] = {
    tessel::kTaskMessageClass, tessel::kMachineEventsClass,    tessel::kNameRequestClass,
    tessel::kLifeCycleClass,   tessel::kReservedReceiverClass, tessel::kNetworkGuardClass};
constexpr std::uint32_t kRootClasses[] = {tessel::kSystemTimeClass, tessel::kMachineEventsClass};

}  // namespace

result_t BlImpl::RegisterMessageReceivers() {
  tessel::IRoot& root = *g_root;
  const result_t result =
      root.RegisterObject(Core()->MessageSource(), kSourceClasses, Core().get());
  return qon::QON_SUCCEEDED(result) ? root.RegisterObject(nullptr, kRootClasses, Core().get())
                                    : result;
}

void BlImpl::UnregisterMessageReceivers() {
  tessel::IRoot& root = *g_root;
  root.UnregisterObject(Core()->MessageSource(), kSourceClasses, Core().get());
  root.UnregisterObject(nullptr, kRootClasses, Core().get());
}

// Once, whoever asks first: the host's message or the end of the core.
void BlImpl::PrepareToStop() {
  if (m_stopping.exchange(true)) return;
  QON_TRACE(Tracer(), 700) << "prepare_to_stop";
  {
    const StopWatchdog watchdog(std::chrono::minutes(5), GetServiceLocator());
    StopProduct();
  }
  QON_TRACE(Tracer(), 700) << "prepare_to_stop done";
}

// It always completes: a step that fails is traced, and the next one follows.
void BlImpl::StopProduct() {
  const auto tell = [this]<class Part>(qon::IObject* object, result_t (Part::*operation)()) {
    Guard([&] {
      const auto part = qon::TryQueryInterface<Part>(object);
      if (part) (part.Get()->*operation)();
    });
  };

  tell(qon::TryGetInterface<qon::IServiceControl>(GetServiceLocator()).Get(),
       &qon::IServiceControl::OnStopBegins);
  // Delayed work that is starting gets ready first; none starts after it.
  { std::scoped_lock barrier(m_notificationLock); }

  std::scoped_lock lock(m_startupLock);
  QON_TRACE(Tracer(), 700) << "Before sysSendMsg pm_PRODUCT_GOING_TO_STOP";
  Guard([this] {
    g_root.load()->SendMessage({.messageClass = tessel::kProductClass,
                                .messageId = tessel::kProductGoingToStop,
                                .sender = Core().get()});
  });
  Signals().OnAnnounceStop();
  Guard([this] { m_settingsTakeover.Stop(); });
  tell(m_secureStorage.Get(), &qon::ISecureStorageSession::OnProductStop);
  // Taken before the components go, stopped after them: they may still have work under way.
  const auto threadPool = std::exchange(m_threadPool, nullptr);
  Signals().OnStop();
  Guard([this] { ReleaseComponents(); });
  tell(threadPool.Get(), &IStoppable::Stop);
  tell(m_secureStorage.Get(), &IStoppable::Stop);
  tell(qon::TryGetInterface<qon::IStopObserver>(GetServiceLocator()).Get(),
       &qon::IStopObserver::OnComponentsReleased);
  m_processMonitor = nullptr;
  m_assembler = nullptr;
}

void BlImpl::ReleaseComponents() {
  const auto factory = Core()->GetLogicFactory();
  if (!factory) return;
  QON_TRACE(Tracer(), 700) << "Releasing all logics...";
  factory->ReleaseAllLogics();
  QON_TRACE(Tracer(), 700) << "Releasing all logics done.";
}

void BlImpl::OnProductSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  if (old.As<tessel::cProductSettings>()->AllowServiceStop !=
      now.As<tessel::cProductSettings>()->AllowServiceStop) {
    RetryUntilDone(&BlImpl::TellWhetherStopIsAllowed);
  }
  QON_TRACE(Tracer(), 700) << "Settings were set successfully";
}

// A later try tells what holds by then.
result_t BlImpl::TellWhetherStopIsAllowed() {
  std::scoped_lock telling(m_stopPermissionLock);
  const auto control = qon::GetInterface<qon::IServiceControl>(GetServiceLocator());
  return control->AllowStop(
      ReadProductSetting(Core(), &tessel::cProductSettings::AllowServiceStop) != 0);
}

result_t BlImpl::Deinit() {
  PrepareToStop();
  UnregisterMessageReceivers();
  m_hostSignals->End();
  m_secureStorage = nullptr;
  m_reportDb = nullptr;
  return qon::sOk;
}

}  // namespace bl
