// How the host and the module find each other's services.
#pragma once

#include <vector>

#include "qon/object.h"

namespace qon {

struct IServiceLocator : IObject {
  static constexpr InterfaceId iid = 0x84B5BC07;
  // Class id 0 takes any implementation; interface id 0 with a class id asks for the class itself.
  virtual result_t GetService(InterfaceId id, ClassId clsid, void** out) { return eNotImplemented; }
};

struct IAllocator : IObject {
  static constexpr InterfaceId iid = 0x9CCA5603;
  virtual void* Allocate(std::size_t size) { return nullptr; }
  virtual void* Reallocate(void* memory, std::size_t size) { return nullptr; }
  virtual void Free(void* memory) {}
};

// Makes the objects of one class.
struct IObjectFactory : IObject {
  static constexpr InterfaceId iid = 0x80077A33;
  virtual result_t CreateInstance(IServiceLocator* locator, InterfaceId id, void** out) {
    return eNotImplemented;
  }
};

// What a module exports as "qonGetObjectFactory": the factory of one of its service classes.
using GetObjectFactory = result_t (*)(void* reserved, ClassId clsid, IObjectFactory** out);

// The factories of the host's own classes.
struct IObjectFactoryRegistry : IObject {
  static constexpr InterfaceId iid = 0x0FF1D94D;
  virtual result_t GetFactory(ClassId clsid, IObjectFactory** out) { return eNotImplemented; }
};

// Locators that the host asks when it has no answer of its own.
struct IServiceLocatorRegistrar : IObject {
  static constexpr InterfaceId iid = 0xD7AFC705;
  virtual result_t Register(IServiceLocator* locator) { return eNotImplemented; }
  virtual result_t Unregister(IServiceLocator* locator) { return eNotImplemented; }
};

// Single objects that others put at everybody's disposal, each known by an id.
struct IServiceRegistry : IObject {
  static constexpr InterfaceId iid = 0x8E3F07A2;
  virtual result_t Register(ClassId id, const std::vector<InterfaceId>& interfaces,
                            IObject* service) {
    return eNotImplemented;
  }
  virtual result_t Withdraw(ClassId id) { return eNotImplemented; }
};

// The root locator's other face. It also leads to ISettingsHookRegistrar.
struct IServiceRegistration : IObject {
  static constexpr InterfaceId iid = 0x98ED8327;
  // A null object withdraws the registration.
  virtual result_t RegisterService(InterfaceId id, IObject* service) { return eNotImplemented; }
};

// Passes the settings of the older framework's services on to the host's.
struct ISettingsHook : IObject {
  static constexpr InterfaceId iid = 0x6A3DBFEC;
};
struct ISettingsHookRegistrar : IObject {
  static constexpr InterfaceId iid = 0x5078C43F;
  virtual result_t Register(ISettingsHook* hook) { return eNotImplemented; }
  virtual result_t Unregister(ISettingsHook* hook) { return eNotImplemented; }
};

struct IUnusedServiceCollector : IObject {
  static constexpr InterfaceId iid = 0x039B13C3;
  virtual result_t FreeUnusedServices() { return eNotImplemented; }
};

// Refers to a service without keeping it alive.
struct IWeakService : IObject {
  // The interface that the reference was made for; null when the service is gone.
  virtual result_t Lock(void** out) { return eNotImplemented; }
};
struct IWeakServiceProvider : IObject {
  static constexpr InterfaceId iid = 0xDF0F861F;
  virtual result_t CreateWeakReference(InterfaceId id, ClassId clsid, IWeakService** out,
                                       std::uint32_t reserved) {
    return eNotImplemented;
  }
};

}  // namespace qon
