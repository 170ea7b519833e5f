// How the host and the module find each other's services.
#pragma once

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

}  // namespace qon
