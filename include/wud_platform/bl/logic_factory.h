// The registry of component classes and the owner of their instances: one for each class, made on
// the first request for one of its interfaces.
//
// Look-ups take no lock. Registrations are made once, before anybody looks; the first look-up makes
// an index of them that is never changed, only replaced. Instances stand in the registrations and
// are taken back after the last look-up has left the gate.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "qon/object.h"
#include "qon/query_interface_cast.h"
#include "wud_platform/bl/in_flight_gate.h"

namespace bl {

class LogicFactory {
 public:
  using ClassId = qon::ClassId;
  using InterfaceId = qon::InterfaceId;
  using Instance = qon::objptr_t<qon::IObject>;
  // May answer nothing; the next request calls it again then.
  using Creator = std::function<Instance(LogicFactory&)>;

  LogicFactory();
  ~LogicFactory();
  LogicFactory(const LogicFactory&) = delete;

  // A logic is found by `ids` inside the module, and by `locatorIds` from outside. Where several
  // classes name one interface, the newest registration is found.
  void RegisterLogic(ClassId clsid, const std::vector<InterfaceId>& ids,
                     const std::vector<InterfaceId>& locatorIds, Creator creator,
                     bool createAtStart, const char* name = nullptr);
  // A service is made by the host, through the module's exported object factory.
  void RegisterService(ClassId clsid, const std::vector<InterfaceId>& ids, Creator creator,
                       bool createAtStart, const char* name = nullptr);

  // By class id when it is not 0. Empty while the product stops; an unknown interface throws.
  Instance GetInterface(InterfaceId id, ClassId clsid = 0);
  // What the module shows to others: empty for an interface that it does not show.
  Instance GetLocatorInterface(InterfaceId id, ClassId clsid = 0);
  template <class I>
  qon::objptr_t<I> GetInterface();

  Instance GetOrCreateInstance(ClassId clsid);
  Instance FindInstance(ClassId clsid);
  Instance CreateLogic(ClassId clsid);
  bool IsServiceClass(ClassId clsid);
  // The instance stays findable until the factory ends.
  void PublishInstance(ClassId clsid, Instance instance);

  void CreateStartupLogics();
  // In the reverse order of their creation.
  void ReleaseAllLogics();
  bool IsShutDown() const { return m_shutDown; }

 private:
  struct Registration;
  class IdMap;
  struct Index;
  struct InterfaceEntry {
    InterfaceId id;
    Registration* registration;
  };
  struct Creation {
    ClassId clsid;
    std::thread::id thread;
  };

  Registration& AddRegistration(ClassId clsid, Creator creator, bool createAtStart,
                                const char* name);
  const Index& GetIndex();
  Registration* FindRegistration(ClassId clsid);
  Instance GetOrCreate(Registration& registration);
  Instance Create(Registration& registration);
  Instance FindExisting(Registration& registration);

  // Returns true when the caller is to create the class; false when an instance has appeared.
  bool EnterCreation(Registration& registration, std::unique_lock<std::mutex>& lock);
  std::string DescribeLoop(std::thread::id thread, ClassId clsid) const;
  bool WaitsForThisThread(std::thread::id thread) const;
  void LeaveCreation(Registration& registration, Instance instance);

  std::atomic<bool> m_shutDown{false};
  InFlightGate m_gate;

  std::mutex m_registryLock;
  std::map<ClassId, Registration> m_registrations;
  // In the order of registration.
  std::vector<InterfaceEntry> m_locatorInterfaces, m_logicInterfaces, m_serviceInterfaces;
  std::atomic<const Index*> m_index{nullptr};
  std::vector<std::unique_ptr<const Index>> m_indexes;  // replaced ones may still be read

  // May be held while the registry is locked, never the reverse; not held while a creator runs.
  std::mutex m_creationLock;
  std::condition_variable m_creationEnded;
  std::vector<Creation> m_chain;
  std::map<std::thread::id, ClassId> m_waiting;
  std::vector<Registration*> m_creationOrder;
  std::vector<Instance> m_replaced;  // former published instances
};

template <class I>
qon::objptr_t<I> LogicFactory::GetInterface() {
  return qon::query_interface_cast<I>(GetInterface(I::iid));
}

}  // namespace bl
