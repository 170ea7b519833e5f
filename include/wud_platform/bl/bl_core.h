// The module's root object. The host creates it, gives it three objects of its own, and drives it:
// initialise, receive messages, close. It owns everything else of the module.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>

#include "platform/tessel/root.h"
#include "qon/exception.h"
#include "qon/object.h"
#include "qon/query_interface_cast.h"
#include "wud_platform/bl/in_flight_gate.h"
#include "wud_platform/bl/interfaces/bl_service.h"

namespace tessel {
struct ITaskManager;
}

namespace bl {

class BlServiceLocator;
class LegacyServiceEntry;
class LogicEnvironment;
class LogicFactory;
class ProductSyncData;
class TestFacadeLoader;
struct IMessageDispatcher;
struct SignalHub;

// The object that runs the life cycle on the host's messages, as the core sees it.
struct IBlImpl : IBlService {
  using Base = IBlService;
  static constexpr qon::InterfaceId iid = 0x3F2A315E;

  virtual qon::result_t ObjectInitDone() = 0;
  virtual qon::result_t MsgReceive(const tessel::Message& message) = 0;
  virtual qon::result_t Deinit() = 0;
  virtual tessel::ILegacyBlService& LegacyService() = 0;
};

class BlCore : public tessel::Object {
 public:
  static constexpr std::uint32_t kClassId = 43;
  static constexpr tessel::PropertyId kTaskManager = 0x23201000;
  static constexpr tessel::PropertyId kMessageSource = 0x23201001;
  static constexpr tessel::PropertyId kProductStates = 0x23201009;

  BlCore();
  ~BlCore() override;

  // From the host. Results are codes of the older framework.
  qon::result_t Init() override;
  qon::result_t Close() override;
  qon::result_t MsgReceive(const tessel::Message& message) override;
  qon::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override;
  tessel::ILegacyBlService* GetBlService() override;

  // A component by interface id: empty after the end of the module, while components are being
  // released, or when its creator gave none. An interface that the component does not answer
  // throws.
  template <class I>
  qon::objptr_t<I> GetService();
  // The same for what may be absent: failures of the look-up are traced and give nothing.
  template <class I>
  qon::objptr_t<I> QueryService();

  bool IsServiceLocatorAvailable();
  std::shared_ptr<LogicFactory> GetLogicFactory();
  // What the life cycle answers to components; empty before and after it.
  qon::objptr_t<IBlService> GetStateProvider() { return GetBlImpl(); }

  tessel::ITaskManager* TaskManager() const { return m_taskManager; }
  tessel::Object* MessageSource() const { return m_messageSource; }
  const std::shared_ptr<ProductSyncData>& SyncData() const { return m_syncData; }
  SignalHub& Signals() const { return *m_signals; }
  qon::ITracer* Tracer() const { return m_tracer.Get(); }

 protected:
  // What makes a product of the core.
  virtual std::shared_ptr<ProductSyncData> CreateProductStates() = 0;
  virtual void RegisterLogics(LogicFactory& factory) = 0;
  virtual qon::objptr_t<IBlImpl> CreateBlImpl(LogicEnvironment& environment) = 0;

  qon::objptr_t<IBlImpl> GetBlImpl();

 private:
  friend class LegacyServiceEntry;

  qon::objptr_t<qon::IObject> FindService(qon::InterfaceId id);
  qon::objptr_t<qon::IObject> FindServiceNoThrow(qon::InterfaceId id);

  qon::result_t InitCore();
  void InitServiceLocator();
  void InitSettingsHook();
  void Deinit();
  void ShutdownServiceLocator();
  void FreeUnusedServices();

  const qon::objptr_t<qon::ITracer> m_tracer;
  tessel::Object* m_messageSource = nullptr;
  tessel::ITaskManager* m_taskManager = nullptr;
  void* m_productStatesHost = nullptr;
  std::shared_ptr<SignalHub> m_signals;
  std::shared_ptr<ProductSyncData> m_syncData;

  // Made by the initialisation and kept to the end.
  std::shared_ptr<IMessageDispatcher> m_dispatcher;
  qon::objptr_t<LogicEnvironment> m_environment;

  std::shared_mutex m_lock;  // guards the next two; every call of the host reads them
  std::shared_ptr<LogicFactory> m_factory;
  qon::objptr_t<IBlImpl> m_blImpl;

  qon::objptr_t<BlServiceLocator> m_serviceLocator;
  qon::objptr_t<qon::ISettingsHook> m_settingsHook;
  qon::objptr_t<qon::ISettingsHookRegistrar> m_settingsHookRegistrar;
  std::unique_ptr<TestFacadeLoader> m_testFacade;
  const std::unique_ptr<LegacyServiceEntry> m_legacyService;
  // Held by the initialisation and by the end: each waits for the other.
  std::mutex m_lifeCycleLock;
  std::atomic<bool> m_hasEndBegun{false};
  std::atomic<bool> m_deinitialised{false};
  InFlightGate m_gate;  // messages and calls of the host
};

namespace detail {
[[noreturn]] void ThrowServiceNotAvailable(qon::InterfaceId id);
[[noreturn]] void ThrowCannotQuery(qon::InterfaceId id, qon::result_t result);
}  // namespace detail

template <class I>
qon::objptr_t<I> BlCore::GetService() {
  const auto found = FindService(I::iid);
  if (!found) return {};
  qon::objptr_t<I> service;
  const qon::result_t result = found->QueryInterface(I::iid, service.RefVoid());
  if (!qon::QON_SUCCEEDED(result)) service = nullptr;
  if (!service && IsServiceLocatorAvailable()) detail::ThrowServiceNotAvailable(I::iid);
  return service;
}

template <class I>
qon::objptr_t<I> BlCore::QueryService() {
  const auto found = FindServiceNoThrow(I::iid);
  if (!found) return {};
  qon::objptr_t<I> service;
  const qon::result_t result = found->QueryInterface(I::iid, service.RefVoid());
  if (!qon::QON_SUCCEEDED(result)) detail::ThrowCannotQuery(I::iid, result);
  return service;
}

}  // namespace bl
