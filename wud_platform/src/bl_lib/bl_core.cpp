/*
 * Brings up the component logic for the host, hands out its services and takes it down once. The
 * host sets three objects through AccessProperty before Init, which builds the dispatcher,
 * environment, factory and implementation, then registers a service locator and a settings hook.
 * The end may come from a life-cycle message, Close or the destructor; all three lead to Deinit,
 * where a flag lets one caller through. m_lifeCycleLock keeps beginning and end apart, while
 * m_lock guards just the factory and implementation pointers, so lookups need not wait for either.
 */
#include "wud_platform/bl/bl_core.h"

#include "bl_service_locator.h"
#include "exports.h"
#include "legacy_service_entry.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "qon/number_text.h"
#include "qon/tessel_result.h"
#include "qon/trace.h"
#include "stop_watchdog.h"
#include "test_facade_loader.h"
#include "wud_platform/bl/configuration_helpers.h"
#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/logic_factory.h"
#include "wud_platform/bl/message_dispatcher.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {
namespace {

// Goes into failed checks together with a fixed number; tests search the trace for pairs such as
// bl_core(441), so a change to either shows up there.
constexpr const char* kSource = "bl_core";

qon::objptr_t<qon::ITracer> CoreTracer() {
  const auto host = qon::TryGetInterface<qon::ITracer>(ts_qon::GetSL());
  return host ? qon::CreatePrefixedTracer(host, "blCore") : nullptr;
}

// The host may be gone already.
template <class I>
qon::result_t FindHostService(qon::objptr_t<I>& service) {
  qon::IServiceLocator* host = ts_qon::GetSL();
  if (!host) return qon::eNotInitialized;
  return TryThreeTimes([&] { return host->GetService(I::iid, 0, service.RefVoid()); });
}

}  // namespace

namespace detail {

void ThrowServiceNotAvailable(qon::InterfaceId id) {
  std::u16string message = u"Service not available: ";
  qon::AppendNumber(message, id);
  throw qon::CheckResultFailedException("include\\wud_platform/bl/bl_core", 87, qon::eUnexpected,
                                        message);
}

void ThrowCannotQuery(qon::InterfaceId id, qon::result_t result) {
  throw qon::CheckResultFailedException("include\\wud_platform/bl/bl_core", 100, result,
                                        u"Can't query interface " + qon::HexText16(id));
}

}  // namespace detail

BlCore::BlCore()
    : m_tracer(CoreTracer()),
      m_signals(std::make_shared<SignalHub>()),
      m_testFacade(std::make_unique<TestFacadeLoader>(u"MorvathLab.Platform.Facade.dll",
                                                      ts_qon::GetSL(), m_tracer)),
      m_legacyService(std::make_unique<LegacyServiceEntry>(*this)) {}

BlCore::~BlCore() {
  // Also for a core that was never closed.
  BlCore::Close();
  // Components that the host has kept may be calling it at this moment.
  if (m_environment) {
    // Forgetting comes before waiting: from then on nobody new gets the core, so the wait covers
    // just those who already hold it. The other way round, a newcomer could slip in between and
    // use a destroyed object.
    m_environment->ForgetCore();
    m_environment->WaitForUsersOfCore();
  }
  if (m_dispatcher) m_dispatcher->Withdraw();
  SetModuleTracer(nullptr);
}

// Every failure ends as a code of the older framework, after a trace.
qon::result_t BlCore::Init() {
  // Held until ObjectInitDone has returned, so that a Deinit on another thread waits for a
  // finished beginning instead of tearing down half of one.
  std::scoped_lock lock(m_lifeCycleLock);
  try {
    qon::Check(m_messageSource && m_taskManager && m_productStatesHost, kSource, 243);
    SetModuleTracer(m_tracer);
    m_syncData = CreateProductStates();
    qon::CheckResult(InitCore(), kSource, 251);
    // InitServiceLocator returns nothing and reports by exception; the comma operator supplies the
    // result that the lambda has to return.
    qon::CheckResult(TryThreeTimes([this] { return InitServiceLocator(), qon::sOk; }), kSource,
                     252);
    qon::CheckResult(TryThreeTimes([this] { return InitSettingsHook(), qon::sOk; }), kSource, 253);
    const auto blImpl = GetBlImpl();
    return blImpl ? blImpl->ObjectInitDone() : qon::eUnexpected;
  } catch (...) {
    return ts_qon::QonResultToTesselError(qon::ManageException(Tracer(), ""));
  }
}

qon::result_t BlCore::InitCore() {
  try {
    m_dispatcher = CreateMessageDispatcher(m_messageSource);
    m_dispatcher->Subscribe(
        tessel::ReceiverKind::kOrdinary, MessageTarget::kRoot, tessel::kLifeCycleClass,
        [this](const tessel::Message& message) {
          if (message.messageId == tessel::kDeinitialise) Deinit();
          return 0;
        },
        std::nullopt);

    auto factory = std::make_shared<LogicFactory>();
    m_environment =
        qon::MakeObject<LogicEnvironment>(ts_qon::GetSL(), m_signals, this, m_dispatcher);
    // Registered ahead of the components because their creators may look the environment up in the
    // factory; this creator hands back the instance made above.
    factory->RegisterLogic(
        LogicEnvironment::clsid, {ILogicEnvironment::iid}, {},
        [environment = m_environment](LogicFactory&) { return environment; }, false);
    {
      std::scoped_lock lock(m_lock);
      m_factory = factory;
    }
    m_testFacade->Initialize(*factory, g_root);
    RegisterLogics(*factory);
    GetLogic<ILogicEnvironment>(*factory);
    // Created before m_lock is taken: an implementation that asked the core for its factory while
    // being built would otherwise block on the same lock.
    auto blImpl = CreateBlImpl(*m_environment);
    std::scoped_lock lock(m_lock);
    m_blImpl = std::move(blImpl);
    SetClassRegistry(factory);
    return qon::sOk;
  } catch (const std::exception& e) {
    QON_TRACE(m_tracer, 300) << "Failed to create logic (" << e << ")";
    return qon::ManageException();
  }
}

void BlCore::InitServiceLocator() {
  auto locator = qon::MakeObject<BlServiceLocator>(ts_qon::GetSL(), this);
  qon::objptr_t<qon::IServiceLocatorRegistrar> registrar;
  qon::CheckResult(FindHostService(registrar), kSource, 441);
  qon::CheckResult(registrar->Register(locator.Get()), kSource, 442);
  // Kept after a successful Register, so ShutdownServiceLocator does not try to withdraw a locator
  // the host never accepted.
  m_serviceLocator = std::move(locator);
}

void BlCore::InitSettingsHook() {
  qon::objptr_t<qon::IServiceRegistration> registration;
  qon::CheckResult(FindHostService(registration), kSource, 257);
  qon::objptr_t<qon::ISettingsHookRegistrar> registrar;
  qon::CheckResult(
      registration->QueryInterface(qon::ISettingsHookRegistrar::iid, registrar.RefVoid()), kSource,
      259);
  qon::objptr_t<qon::ISettingsHook> hook;
  qon::CheckResult(FindHostService(hook), kSource, 260);
  // Set before Register is tried, so Close calls Unregister even if the registration fails.
  m_settingsHookRegistrar = std::move(registrar);
  m_settingsHook = std::move(hook);
  qon::CheckResult(m_settingsHookRegistrar->Register(m_settingsHook.Get()), kSource, 261);
}

// The settings hook outlives Deinit and is given up here. Clearing both pointers keeps a second
// call from unregistering it again.
qon::result_t BlCore::Close() {
  Deinit();
  // Another thread may still be at it.
  std::scoped_lock lock(m_lifeCycleLock);
  if (m_settingsHookRegistrar && m_settingsHook) {
    TryThreeTimes([this] { return m_settingsHookRegistrar->Unregister(m_settingsHook.Get()); });
  }
  m_settingsHookRegistrar = nullptr;
  m_settingsHook = nullptr;
  return qon::sOk;
}

// Called by the host's message or when the host closes the object, whichever comes first. After an
// initialisation that failed early, much of this does not exist.
void BlCore::Deinit() {
  // The order of the two tests matters: without a message source the flag stays unset, so a core
  // closed before it got its objects has not used up its one end.
  if (!m_messageSource || m_hasEndBegun.exchange(true)) return;
  const StopWatchdog watchdog(std::chrono::minutes(5), ts_qon::GetSL());
  std::scoped_lock lock(m_lifeCycleLock);
  // From here FindService returns null. It is set under the lock, unlike m_hasEndBegun, so
  // services stay available to an Init that is still running.
  m_deinitialised = true;
  m_testFacade->Uninitialize();
  QON_TRACE(m_tracer, 600) << "Before DeinitServiceLocator";
  ShutdownServiceLocator();
  if (m_dispatcher) m_dispatcher->Stop();
  // New messages of the host are refused and those inside MsgReceive are waited for, so none is in
  // the implementation when its Deinit runs.
  m_gate.StopAndDrain();
  if (const auto blImpl = GetBlImpl()) blImpl->Deinit();

  std::shared_ptr<LogicFactory> factory;
  qon::objptr_t<IBlImpl> blImpl;
  {
    // Taken out under the lock but released after it, because components that are being destroyed
    // may call back into GetLogicFactory or GetBlImpl.
    std::scoped_lock lock(m_lock);
    factory.swap(m_factory);
    std::swap(blImpl, m_blImpl);
  }
  // The host may hold the factory longer; no component may go on working because of that.
  if (factory) factory->ReleaseAllLogics();
  factory.reset();
  FreeUnusedServices();
  blImpl = nullptr;
  // What somebody has kept all the same finds no core from here on.
  if (m_environment) m_environment->ForgetCore();
}

void BlCore::ShutdownServiceLocator() {
  if (!qon::TraceFailedCheck(Tracer(), kSource, 457, "!!m_blsl", bool(m_serviceLocator))) return;
  qon::objptr_t<qon::IServiceLocatorRegistrar> registrar;
  const qon::result_t found = qon::TraceFailedResult(
      Tracer(), kSource, 460, "qon::GetInterface(ts_qon::GetSL(), registrator.Ref())",
      FindHostService(registrar));
  if (qon::QON_SUCCEEDED(found)) {
    TryThreeTimes([&] { return registrar->Unregister(m_serviceLocator.Get()); });
  }
  // Also without the registrar: the host still asks a locator that it could not be told to forget.
  const qon::result_t stopped = m_serviceLocator->Stop();
  if (!qon::QON_SUCCEEDED(stopped)) {
    QON_TRACE(m_tracer, 300) << "Cannot shutdown service locator, err = " << qon::Hex(stopped);
  }
  m_serviceLocator = nullptr;
}

void BlCore::FreeUnusedServices() {
  QON_TRACE(m_tracer, 700) << "Before FreeUnusedServices";
  qon::objptr_t<qon::IUnusedServiceCollector> collector;
  const qon::result_t result = FindHostService(collector);
  if (qon::QON_SUCCEEDED(result)) {
    qon::Guard(Tracer(), [&] { return collector->FreeUnusedServices(); });
  } else {
    QON_TRACE(m_tracer, 500) << "Cannot get IUnusedServiceCollector, err = " << qon::Hex(result);
  }
}

qon::result_t BlCore::MsgReceive(const tessel::Message& message) {
  // The pass lives until the return, which is what StopAndDrain waits for. A stopped gate gives 0,
  // while a core that has no implementation, as before Init, gives eUnexpected.
  InFlightGate::Pass pass(m_gate);
  if (!pass) return 0;
  const auto blImpl = GetBlImpl();
  if (!blImpl) return qon::eUnexpected;
  try {
    return blImpl->MsgReceive(message);
  } catch (...) {
    return qon::ManageException(Tracer(), "Message of the host failed: ");
  }
}

qon::result_t BlCore::AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) {
  switch (id) {
    case kTaskManager:
      return AccessValue(m_taskManager, access);
    case kMessageSource:
      return AccessValue(m_messageSource, access);
    case kProductStates:
      return AccessValue(m_productStatesHost, access);
    default:
      return kUnknownProperty;
  }
}

tessel::ILegacyBlService* BlCore::GetBlService() { return m_legacyService.get(); }

bool BlCore::IsServiceLocatorAvailable() {
  const auto factory = GetLogicFactory();
  return factory && !factory->IsShutDown();
}

// The copy keeps the factory alive for the caller even if Deinit swaps it out a moment later; its
// components may be released by then.
std::shared_ptr<LogicFactory> BlCore::GetLogicFactory() {
  std::shared_lock lock(m_lock);
  return m_factory;
}

qon::objptr_t<IBlImpl> BlCore::GetBlImpl() {
  std::shared_lock lock(m_lock);
  return m_blImpl;
}

// Null comes back when there is no factory or the end has begun; with a factory at hand, an
// identifier it does not know makes GetInterface throw. FindServiceNoThrow turns that into a trace
// and null.
qon::objptr_t<qon::IObject> BlCore::FindService(qon::InterfaceId id) {
  const auto factory = m_deinitialised ? nullptr : GetLogicFactory();
  return factory ? factory->GetInterface(id) : nullptr;
}

qon::objptr_t<qon::IObject> BlCore::FindServiceNoThrow(qon::InterfaceId id) {
  try {
    return FindService(id);
  } catch (...) {
    qon::ManageException(Tracer(), "");
    return nullptr;
  }
}

}  // namespace bl
