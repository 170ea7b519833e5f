// Where the framework's containers take their memory: an allocator object that they hold, or the
// process heap when there is none.
#pragma once

#include <cstdlib>
#include <new>

#include "platform/qon/service_locator.h"

namespace qon {

template <class T>
class Allocator {
 public:
  Allocator(IAllocator* object = nullptr) : m_object(object) {}

  T* allocate(std::size_t bytes) const {
    void* memory = m_object ? m_object->Allocate(bytes) : std::malloc(bytes);
    if (!memory) throw std::bad_alloc();
    return static_cast<T*>(memory);
  }
  void deallocate(T* memory) const {
    if (m_object) {
      m_object->Free(memory);
    } else {
      std::free(memory);
    }
  }

  IAllocator* Object() const { return m_object.Get(); }
  friend bool operator==(const Allocator&, const Allocator&) = default;

 private:
  objptr_t<IAllocator> m_object;
};

}  // namespace qon
