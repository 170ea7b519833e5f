// Puts a stand-in into every host. One line in its source names the interfaces that it answers
// there, and no other file has to know of it:
//
//   const HostService<SelfDefence, product::ISelfDefenceControl, product::IBsodAssert> kService;
//
// Each host makes its own, with the log of calls or the host's locator if the constructor takes it.
#pragma once

#include "platform/testing/host.h"

namespace fake {

template <class Service, class... Interfaces>
class HostService {
 public:
  HostService() { Host::Makers().push_back(&AddTo); }
  HostService(const HostService&) = delete;

 private:
  static void AddTo(Host& host) {
    const auto service = Make(host);
    (host.Offer(Interfaces::iid, ClassOf<Interfaces>(), static_cast<Interfaces*>(service.Get())),
     ...);
    host.m_services[typeid(Service)] = service;
  }
  static qon::objptr_t<Service> Make(const Host& host) {
    if constexpr (std::is_constructible_v<Service, std::shared_ptr<CallLog>>) {
      return qon::MakeObject<Service>(host.calls);
    } else if constexpr (std::is_constructible_v<Service, qon::IServiceLocator*>) {
      return qon::MakeObject<Service>(host.Locator());
    } else {
      return qon::MakeObject<Service>();
    }
  }
  // Interfaces that are always asked for with a class have its id.
  template <class I>
  static constexpr qon::ClassId ClassOf() {
    if constexpr (requires { I::clsid; }) return I::clsid;
    return 0;
  }
};

}  // namespace fake
