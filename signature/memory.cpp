#include "signature/memory.h"

#include <atomic>

namespace navt {
namespace {

// Written once, under the lock that callers hold around navt_init.
MemoryFunctions g_functions;
std::atomic<int> g_treeUsers{0};

}  // namespace

bool RegisterMemory(const MemoryFunctions& functions) {
  if (!functions.allocate || !functions.release) return false;
  if (!HasMemory()) g_functions = functions;
  return g_functions == functions;
}

bool HasMemory() { return g_functions.allocate != nullptr; }

void RegisterTrees() { ++g_treeUsers; }

void UnregisterTrees() {
  if (HasTrees()) --g_treeUsers;
}

bool HasTrees() { return g_treeUsers.load(std::memory_order_relaxed) > 0; }

void* Allocate(std::size_t size) {
  void* const memory = HasMemory() ? g_functions.allocate(size) : nullptr;
  if (!memory) throw std::bad_alloc();
  return memory;
}

void Release(void* memory) noexcept {
  if (memory) g_functions.release(memory);
}

}  // namespace navt
