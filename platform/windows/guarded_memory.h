// Memory that nobody in this process can write by accident.
#pragma once

#include <cstddef>

namespace windows {

class GuardedMemory {
 public:
  // Physical pages stay in the machine's memory and have no address while they are closed; the
  // process needs the privilege to lock memory. Others can always be read.
  enum Kind { kPhysicalPages, kReadOnly };

  GuardedMemory() = default;
  ~GuardedMemory();
  GuardedMemory(const GuardedMemory&) = delete;

  // Open for writing, and empty.
  bool Allocate(std::size_t size, Kind kind);
  void* Data() const { return m_data; }
  // From now on there is nothing to write to.
  void Close();
  // Makes closed memory readable.
  void Open();

 private:
  void* m_data = nullptr;
  std::size_t m_size = 0;
  Kind m_kind = kReadOnly;
};

}  // namespace windows
