// A private two-way channel to a program that this one starts.
#pragma once

#include <cstddef>
#include <cstdint>

namespace windows {

// Calls answer false with the last error set. One thread may read while another writes.
class Pipe {
 public:
  Pipe() = default;
  ~Pipe();
  Pipe(const Pipe&) = delete;

  bool Create();
  // For the other program. Ours must be closed once that has its own, or we never learn that it has
  // gone.
  int ClientEnd() const { return m_clientEnd; }
  void CloseClientEnd();

  // Waits for what comes first, up to `size` bytes. ERROR_BROKEN_PIPE when the other side is gone.
  bool Read(void* data, std::size_t size, std::size_t& received);
  bool Write(const void* data, std::size_t size);
  // From now on calls fail with ERROR_OPERATION_ABORTED, also those that are waiting.
  void Cancel();

 private:
  bool WaitFor(short events);

  int m_serverEnd = -1;
  int m_clientEnd = -1;
  int m_cancelEvent = -1;
};

}  // namespace windows
