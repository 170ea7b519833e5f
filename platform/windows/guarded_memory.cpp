/*
 * Allocates whole mappings, changes their protection on request and lists each one in the machine
 * state for as long as it exists. Allocate must succeed before Close or Open is called.
 */
#include "platform/windows/guarded_memory.h"

#include <sys/mman.h>

#include "platform/testing/guarded_memory.h"

namespace windows {

GuardedMemory::~GuardedMemory() {
  if (!m_data) return;
  const LockedMachine machine;
  // Taken off the list before unmapping, since a later mapping may get the same address.
  std::erase(machine->Part<fake::GuardedMemories>().data, m_data);
  munmap(m_data, m_size);
}

bool GuardedMemory::Allocate(std::size_t size, Kind kind) {
  void* const data =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (data == MAP_FAILED) return false;
  if (kind == kPhysicalPages && mlock(data, size) != 0) {
    munmap(data, size);
    return false;
  }
  m_data = data;
  m_size = size;
  m_kind = kind;
  const LockedMachine machine;
  machine->Part<fake::GuardedMemories>().data.push_back(data);
  return true;
}

void GuardedMemory::Close() {
  mprotect(m_data, m_size, m_kind == kPhysicalPages ? PROT_NONE : PROT_READ);
}

void GuardedMemory::Open() { mprotect(m_data, m_size, PROT_READ); }

}  // namespace windows
