// All memory of the library comes from the two functions that the host hands over. The first pair
// stays for the life of the process; another one is refused.
//
// Trees can be made only while a context is registered for them. Contexts live side by side on
// several threads, so registrations are counted: one that ends takes nothing from the others.
#pragma once

#include <cstddef>
#include <limits>
#include <new>
#include <string>
#include <vector>

namespace navt {

struct MemoryFunctions {
  void* (*allocate)(std::size_t) = nullptr;
  void (*release)(void*) = nullptr;
  bool operator==(const MemoryFunctions&) const = default;
};

bool RegisterMemory(const MemoryFunctions& functions);
bool HasMemory();

void RegisterTrees();
void UnregisterTrees();
bool HasTrees();

// Throws std::bad_alloc; the operations of the library's interface turn it into a result code.
void* Allocate(std::size_t size);
void Release(void* memory) noexcept;

template <class T>
struct Allocator {
  using value_type = T;
  Allocator() = default;
  template <class U>
  Allocator(const Allocator<U>&) {}
  T* allocate(std::size_t count) {
    if (count > std::numeric_limits<std::size_t>::max() / sizeof(T)) throw std::bad_alloc();
    return static_cast<T*>(Allocate(count * sizeof(T)));
  }
  void deallocate(T* memory, std::size_t) noexcept { Release(memory); }
  friend bool operator==(Allocator, Allocator) { return true; }
};

template <class T>
using Vector = std::vector<T, Allocator<T>>;
using Bytes = std::basic_string<char, std::char_traits<char>, Allocator<char>>;

// The base of what is made with `new`.
struct Allocated {
  static void* operator new(std::size_t size) { return Allocate(size); }
  static void operator delete(void* memory) noexcept { Release(memory); }
};

}  // namespace navt
