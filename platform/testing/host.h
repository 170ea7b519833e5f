// A healthy host of the framework `qon`, with its services and the product's other components:
//
//   fake::Host host;
//   host.Register<ITraffic>(qon::MakeObject<FakeTraffic>());  // in place of the host's own, if any
//   Component component(host.Locator());
#pragma once

#include <functional>

#include "platform/qon/service_locator.h"
#include "platform/testing/call_log.h"
#include "platform/testing/environment.h"
#include "platform/testing/host_services.h"
#include "platform/testing/product.h"
#include "platform/testing/settings.h"
#include "platform/testing/tracer.h"

namespace fake {

class HostTasks;
class RootLocator;

class Host {
 public:
  Host();
  ~Host();
  Host(const Host&) = delete;

  qon::IServiceLocator* Locator() const;

  // Serves an object under an interface id, and under a class id when there are several of a kind.
  // A null object takes the service away.
  void Register(qon::InterfaceId id, qon::IObject* service, qon::ClassId clsid = 0);
  template <class I>
  void Register(const qon::objptr_t<I>& service, qon::ClassId clsid = 0) {
    Register(I::iid, static_cast<qon::IObject*>(service.Get()), clsid);
  }
  // An object that answers several interfaces, under each of them.
  template <class... Interfaces, class Object>
  requires(sizeof...(Interfaces) > 1) void RegisterAs(const qon::objptr_t<Object>& service) {
    (Register(qon::objptr_t<Interfaces>(service)), ...);
  }
  template <class I>
  void Remove() {
    Register(I::iid, nullptr);
  }

  // A class that the module creates through the host's object factories.
  using Creator = std::function<qon::objptr_t<qon::IObject>()>;
  void RegisterClass(qon::ClassId clsid, Creator creator);

  // The module's export, through which the host makes the module's own service classes.
  void SetModule(qon::GetObjectFactory getObjectFactory);

  // Returns when every task in the host's thread pools has run.
  void WaitForTasks();

  const std::shared_ptr<CallLog> calls = std::make_shared<CallLog>();
  const qon::objptr_t<Tracer> tracer;
  const qon::objptr_t<Environment> environment;
  const qon::objptr_t<Settings> settings;
  const qon::objptr_t<SystemInfo> systemInfo;
  const qon::objptr_t<SecureStorage> secureStorage;
  const qon::objptr_t<DiagnosticsSwitches> diagnostics;
  const qon::objptr_t<StatisticsSendPolicy> statisticsPolicy;
  const qon::objptr_t<SelfDefence> selfDefence;
  const qon::objptr_t<Applications> applications;
  const qon::objptr_t<Threats> threats;
  const qon::objptr_t<ThreatsEvents> threatsEvents;
  const qon::objptr_t<ScanLevelEvents> scanLevelEvents;
  const qon::objptr_t<UpdateEvents> updateEvents;

 private:
  void RegisterServices();
  void RegisterStorages();
  void RegisterProduct();

  const std::shared_ptr<HostTasks> m_tasks;
  const qon::objptr_t<RootLocator> m_locator;
};

}  // namespace fake
