// The service locator that everybody starts from.
//
// It answers with the host's own services, then with objects that others registered; a class of the
// module is made through the module's export; at last every registered locator is asked.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "platform/qon/service_locator.h"
#include "platform/testing/host.h"

namespace fake {

class RootLocator final
    : public qon::Object<qon::IServiceLocator, qon::IServiceRegistration,
                         qon::IServiceLocatorRegistrar, qon::IServiceRegistry,
                         qon::IObjectFactoryRegistry, qon::IUnusedServiceCollector,
                         qon::ISettingsHookRegistrar, qon::IWeakServiceProvider> {
 public:
  explicit RootLocator(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}

  void SetOwnService(qon::InterfaceId id, qon::ClassId clsid, qon::IObject* service);
  std::vector<std::pair<qon::InterfaceId, qon::ClassId>> OwnServiceIds();
  bool HasOwnService(qon::InterfaceId id, qon::ClassId clsid);
  void SetClass(qon::ClassId clsid, Host::Creator creator);
  void SetModule(qon::GetObjectFactory getObjectFactory);
  // Lets go of everything that was registered.
  void Close();

  qon::result_t GetService(qon::InterfaceId id, qon::ClassId clsid, void** out) override;
  qon::result_t RegisterService(qon::InterfaceId id, qon::IObject* service) override;
  qon::result_t Register(qon::IServiceLocator* locator) override;
  qon::result_t Unregister(qon::IServiceLocator* locator) override;
  qon::result_t Register(qon::ClassId id, const std::vector<qon::InterfaceId>& interfaces,
                         qon::IObject* service) override;
  qon::result_t Withdraw(qon::ClassId id) override;
  qon::result_t GetFactory(qon::ClassId clsid, qon::IObjectFactory** out) override;
  qon::result_t FreeUnusedServices() override;
  qon::result_t Register(qon::ISettingsHook* hook) override;
  qon::result_t Unregister(qon::ISettingsHook* hook) override;
  qon::result_t CreateWeakReference(qon::InterfaceId id, qon::ClassId clsid,
                                    qon::IWeakService** out, std::uint32_t reserved) override;

 private:
  using Service = qon::objptr_t<qon::IObject>;
  using Services = std::map<std::pair<qon::InterfaceId, qon::ClassId>, Service>;

  // What can be registered.
  struct Contents {
    Services ownServices;
    Services othersServices;
    std::map<qon::ClassId, Host::Creator> classes;
    std::vector<qon::objptr_t<qon::IServiceLocator>> locators;
    qon::GetObjectFactory module = nullptr;
  };

  static Service Find(const Services& services, qon::InterfaceId id, qon::ClassId clsid);
  static Service Set(Services& services, qon::InterfaceId id, qon::ClassId clsid,
                     qon::IObject* service);
  qon::result_t CreateInModule(qon::InterfaceId id, qon::ClassId clsid, void** out);

  const std::shared_ptr<CallLog> m_calls;
  std::shared_mutex m_lock;
  Contents m_registered;
};

}  // namespace fake
