#include "platform/qon/root_locator.h"

namespace fake {

using qon::objptr_t;
using qon::QON_SUCCEEDED;
using qon::result_t;

namespace {

class ClassFactory final : public qon::Object<qon::IObjectFactory> {
 public:
  explicit ClassFactory(Host::Creator creator) : m_creator(std::move(creator)) {}
  result_t CreateInstance(qon::IServiceLocator*, qon::InterfaceId id, void** out) override {
    const objptr_t<qon::IObject> object = m_creator();
    return object ? object->QueryInterface(id, out) : qon::eUnexpected;
  }

 private:
  const Host::Creator m_creator;
};

// A service is gone when the locator no longer finds it.
class WeakService final : public qon::Object<qon::IWeakService> {
 public:
  WeakService(qon::IServiceLocator* locator, qon::InterfaceId id, qon::ClassId clsid)
      : m_locator(locator), m_id(id), m_clsid(clsid) {}
  result_t Lock(void** out) override {
    m_locator->GetService(m_id, m_clsid, out);
    return qon::sOk;
  }

 private:
  const objptr_t<qon::IServiceLocator> m_locator;
  const qon::InterfaceId m_id;
  const qon::ClassId m_clsid;
};

// What the host's configuration says of services that the module provides: others ask for them by
// the interface alone.
constexpr std::pair<qon::InterfaceId, qon::ClassId> kModuleServices[] = {
    {0xDD4C14C3, 0xF54C7DA0}, {0x4081CB4F, 0xF54C7DA0}, {0xC5BF34AF, 0xF54C7DA0},
    {0x219BD025, 0xF54C7DA0}, {0x7104A65B, 0xF54C7DA0}, {0xD5F50393, 0xF54C7DA0},
    {0x80822119, 0xF54C7DA0}, {0x579C851E, 0xF54C7DA0}, {0x709B63B9, 0x26245176},
    {0xBE3AF8B9, 0x26245176}, {0x2428FF49, 0x26245176}, {0x88DE9952, 0x26245176},
    {0x579D64EC, 0x26245176},
};

qon::ClassId GetModuleClass(qon::InterfaceId id) {
  for (const auto& [interface, clsid] : kModuleServices) {
    if (interface == id) return clsid;
  }
  return 0;
}

// The module's objects are asked here, and what they throw goes no further.
template <class Call>
result_t Guard(Call&& call) {
  try {
    return call();
  } catch (const std::bad_alloc&) {
    return qon::eOutOfMemory;
  } catch (...) {
    return qon::eUnknownException;
  }
}

}  // namespace

RootLocator::Service RootLocator::Find(const Services& services, qon::InterfaceId id,
                                       qon::ClassId clsid) {
  auto found = services.find({id, clsid});
  if (found == services.end()) found = services.lower_bound({id, 0});
  // An object without a class of its own stands for every class.
  const bool matches = found != services.end() && found->first.first == id &&
                       (clsid == 0 || found->first.second == 0 || found->first.second == clsid);
  return matches ? found->second : nullptr;
}

// Answers what stood there, to be let go outside the lock: it may wait for threads that ask for
// services.
RootLocator::Service RootLocator::Set(Services& services, qon::InterfaceId id, qon::ClassId clsid,
                                      qon::IObject* service) {
  Service former = std::exchange(services[{id, clsid}], service);
  if (!service) services.erase({id, clsid});
  return former;
}

void RootLocator::SetOwnService(qon::InterfaceId id, qon::ClassId clsid, qon::IObject* service) {
  Service former;
  std::scoped_lock lock(m_lock);
  former = Set(m_registered.ownServices, id, clsid, service);
}

std::vector<std::pair<qon::InterfaceId, qon::ClassId>> RootLocator::OwnServiceIds() {
  std::shared_lock lock(m_lock);
  std::vector<std::pair<qon::InterfaceId, qon::ClassId>> ids;
  for (const auto& [id, service] : m_registered.ownServices) ids.push_back(id);
  return ids;
}

bool RootLocator::HasOwnService(qon::InterfaceId id, qon::ClassId clsid) {
  qon::objptr_t<qon::IObject> itself;
  if (id != 0 && clsid == 0 && QON_SUCCEEDED(QueryInterface(id, itself.RefVoid()))) return true;
  std::shared_lock lock(m_lock);
  return Find(m_registered.ownServices, id, clsid) != nullptr;
}

void RootLocator::SetClass(qon::ClassId clsid, Host::Creator creator) {
  std::scoped_lock lock(m_lock);
  m_registered.classes[clsid] = std::move(creator);
}

void RootLocator::SetModule(qon::GetObjectFactory getObjectFactory) {
  std::scoped_lock lock(m_lock);
  m_registered.module = getObjectFactory;
}

void RootLocator::Close() {
  Contents released;
  std::scoped_lock lock(m_lock);
  std::swap(released, m_registered);
}

result_t RootLocator::GetService(qon::InterfaceId id, qon::ClassId clsid, void** out) {
  *out = nullptr;
  Service service;
  bool isRenamed = false;
  std::vector<objptr_t<qon::IServiceLocator>> locators;
  {
    std::shared_lock lock(m_lock);
    service = Find(m_registered.ownServices, id, clsid);
    if (!service && id != 0 && clsid == 0 && QueryInterface(id, out) == qon::sOk) return qon::sOk;
    if (!service) {
      service = Find(m_registered.othersServices, id, clsid);
      // Registered under an id that the object itself may not know.
      isRenamed = service && m_registered.othersServices.contains({id, 0});
    }
    if (!service) locators = m_registered.locators;
  }
  return Guard([&] {
    if (service) {
      const result_t result = service->QueryInterface(id, out);
      if (QON_SUCCEEDED(result) || !isRenamed) return result;
      *out = service.Detach();
      return qon::sOk;
    }
    const qon::ClassId moduleClass = clsid != 0 ? clsid : GetModuleClass(id);
    if (moduleClass != 0 && QON_SUCCEEDED(CreateInModule(id, moduleClass, out))) return qon::sOk;
    for (const auto& locator : locators) {
      if (QON_SUCCEEDED(locator->GetService(id, clsid, out))) return qon::sOk;
    }
    return qon::eNoInterface;
  });
}

result_t RootLocator::CreateInModule(qon::InterfaceId id, qon::ClassId clsid, void** out) {
  qon::GetObjectFactory getObjectFactory;
  {
    std::scoped_lock lock(m_lock);
    getObjectFactory = m_registered.module;
  }
  if (!getObjectFactory) return qon::eNoInterface;
  objptr_t<qon::IObjectFactory> factory;
  const result_t result = getObjectFactory(nullptr, clsid, factory.Ref());
  return QON_SUCCEEDED(result) ? factory->CreateInstance(this, id, out) : result;
}

// What goes is released after the lock: an object may ask for services while it ends.
result_t RootLocator::RegisterService(qon::InterfaceId id, qon::IObject* service) {
  Services before;
  std::scoped_lock lock(m_lock);
  before = m_registered.othersServices;
  Set(m_registered.othersServices, id, 0, service);
  return qon::sOk;
}

result_t RootLocator::Register(qon::IServiceLocator* locator) {
  if (!locator) return qon::eInvalidArgument;
  std::scoped_lock lock(m_lock);
  m_registered.locators.push_back(locator);
  return qon::sOk;
}

result_t RootLocator::Unregister(qon::IServiceLocator* locator) {
  std::scoped_lock lock(m_lock);
  return std::erase(m_registered.locators, objptr_t(locator)) ? qon::sOk : qon::eNotFound;
}

result_t RootLocator::Register(qon::ClassId id, const std::vector<qon::InterfaceId>& interfaces,
                               qon::IObject* service) {
  if (!service) return qon::eInvalidArgument;
  std::scoped_lock lock(m_lock);
  for (const qon::InterfaceId interface : interfaces) {
    Set(m_registered.othersServices, interface, id, service);
  }
  return qon::sOk;
}

result_t RootLocator::Withdraw(qon::ClassId id) {
  Services before;
  std::scoped_lock lock(m_lock);
  before = m_registered.othersServices;
  return std::erase_if(m_registered.othersServices,
                       [id](const auto& row) { return row.first.second == id; })
             ? qon::sOk
             : qon::eNotFound;
}

result_t RootLocator::GetFactory(qon::ClassId clsid, qon::IObjectFactory** out) {
  std::scoped_lock lock(m_lock);
  const auto found = m_registered.classes.find(clsid);
  if (found == m_registered.classes.end()) return qon::eNotFound;
  *out = qon::MakeObject<ClassFactory>(found->second).Detach();
  return qon::sOk;
}

result_t RootLocator::FreeUnusedServices() {
  m_calls->Add("FreeUnusedServices");
  return qon::sOk;
}

result_t RootLocator::Register(qon::ISettingsHook*) {
  m_calls->Add("RegisterSettingsHook");
  return qon::sOk;
}

result_t RootLocator::Unregister(qon::ISettingsHook*) {
  m_calls->Add("UnregisterSettingsHook");
  return qon::sOk;
}

result_t RootLocator::CreateWeakReference(qon::InterfaceId id, qon::ClassId clsid,
                                          qon::IWeakService** out, std::uint32_t) {
  objptr_t<qon::IObject> service;
  const result_t result = GetService(id, clsid, service.RefVoid());
  if (QON_SUCCEEDED(result)) *out = qon::MakeObject<WeakService>(this, id, clsid).Detach();
  return result;
}

}  // namespace fake
