// The stop of the product.
#include "bl_impl.h"
#include "platform/tessel/messages.h"
#include "qon/sync.h"
#include "stop_watchdog.h"
#include "wud_platform/bl/logic_factory.h"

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
  qon::TakeUnder(m_processMonitorLock, m_processMonitor);
  m_assembler = nullptr;
  UnsubscribeEvents(m_settingsHook);
}

void BlImpl::ReleaseComponents() {
  const auto factory = Core()->GetLogicFactory();
  if (!factory) return;
  QON_TRACE(Tracer(), 700) << "Releasing all logics...";
  factory->ReleaseAllLogics();
  QON_TRACE(Tracer(), 700) << "Releasing all logics done.";
}

result_t BlImpl::Deinit() {
  PrepareToStop();
  UnregisterMessageReceivers();
  m_resourceSaving = nullptr;
  m_eventSink = nullptr;
  m_secureStorage = nullptr;
  if (m_productServices) m_productServices->Close();
  m_productServices = nullptr;
  m_cryptoHelper = nullptr;
  m_reportDb = nullptr;
  return qon::sOk;
}

}  // namespace bl
