// A healthy host of the framework `qon`, with its services and the product's other components:
//
//   fake::Host host;
//   Component component(host.Locator());
//
// Every service has a stand-in with a header of its own in this folder; a test includes those that
// it sets or asks:
//
//   host.Get<fake::SystemInfo>().isOnBattery = true;
//   host.Register<ITraffic>(qon::MakeObject<FakeTraffic>());  // in place of the host's own, if any
//
// A new one is two files, x.h and x.cpp, and joins all hosts by itself (host_service.h).
#pragma once

#include <any>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <typeindex>
#include <vector>

#include "platform/qon/service_locator.h"
#include "platform/testing/call_log.h"
#include "platform/testing/environment.h"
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

  template <class Service>
  Service& Get() const {
    return *std::any_cast<const qon::objptr_t<Service>&>(m_services.at(typeid(Service)));
  }

  // Serves an object under an interface id, and under a class id when there are several of a kind.
  // A null object takes the service away.
  void Register(qon::InterfaceId id, qon::IObject* service, qon::ClassId clsid = 0);
  template <class I>
  void Register(const qon::objptr_t<I>& service, qon::ClassId clsid = 0) {
    Register(I::iid, static_cast<qon::IObject*>(service.Get()), clsid);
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
  // For whoever is called by a task and does not return until then: the others wait no more for it.
  void Hang(const std::shared_future<void>& until);

  const std::shared_ptr<CallLog> calls = std::make_shared<CallLog>();
  const qon::objptr_t<Tracer> tracer;
  const qon::objptr_t<Environment> environment;

 private:
  template <class Service, class... Interfaces>
  friend class HostService;

  // What each new host gets its services from.
  static std::vector<void (*)(Host&)>& Makers();
  // Throws when another stand-in answers the interface.
  void Offer(qon::InterfaceId id, qon::ClassId clsid, qon::IObject* service);
  void RegisterFramework();

  const std::shared_ptr<HostTasks> m_tasks;
  const qon::objptr_t<RootLocator> m_locator;
  std::map<std::type_index, std::any> m_services;
};

}  // namespace fake
