/*
 * Carries bytes over one end of a socket pair whose other end is meant for another program. Create
 * must come first, as it makes the descriptors. Read and Write let WaitFor poll the socket
 * together with an event; Cancel sets that event and nothing here resets it, so later calls are
 * cancelled too.
 */
#include "platform/windows/pipe.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "platform/windows/last_error.h"

namespace windows {
namespace {

// Leaves -1 behind, so the destructor doesn't close again what CloseClientEnd has closed.
void Close(int& descriptor) {
  if (descriptor >= 0) ::close(std::exchange(descriptor, -1));
}

}  // namespace

Pipe::~Pipe() {
  Close(m_serverEnd);
  Close(m_clientEnd);
  Close(m_cancelEvent);
}

bool Pipe::Create() {
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return FailWithErrno(errno);
  m_serverEnd = ends[0];
  m_clientEnd = ends[1];
  m_cancelEvent = ::eventfd(0, EFD_CLOEXEC);
  return m_cancelEvent >= 0 || FailWithErrno(errno);
}

void Pipe::CloseClientEnd() { Close(m_clientEnd); }

bool Pipe::WaitFor(short events) {
  pollfd waits[] = {{m_serverEnd, events, 0}, {m_cancelEvent, POLLIN, 0}};
  while (::poll(waits, 2, -1) < 0) {
    if (errno != EINTR) return FailWithErrno(errno);
  }
  // A cancel wins even when data is ready.
  return !waits[1].revents || Fail(ERROR_OPERATION_ABORTED);
}

bool Pipe::Read(void* data, std::size_t size, std::size_t& received) {
  if (!WaitFor(POLLIN)) return false;
  const ssize_t count = ::recv(m_serverEnd, data, size, 0);
  if (count < 0) return errno == ECONNRESET ? Fail(ERROR_BROKEN_PIPE) : FailWithErrno(errno);
  received = static_cast<std::size_t>(count);
  // Zero bytes mean the end of the stream, unless none were asked for.
  return count > 0 || size == 0 || Fail(ERROR_BROKEN_PIPE);
}

bool Pipe::Write(const void* data, std::size_t size) {
  const char* next = static_cast<const char*>(data);
  while (size > 0) {
    if (!WaitFor(POLLOUT)) return false;
    // Without MSG_DONTWAIT a large write could block here, where Cancel cannot reach it; without
    // MSG_NOSIGNAL a closed peer would raise SIGPIPE.
    const ssize_t count = ::send(m_serverEnd, next, size, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (count < 0 && errno == EAGAIN) continue;
    if (count < 0) return errno == EPIPE ? Fail(ERROR_BROKEN_PIPE) : FailWithErrno(errno);
    next += count;
    size -= static_cast<std::size_t>(count);
  }
  return true;
}

void Pipe::Cancel() {
  if (m_cancelEvent >= 0) ::eventfd_write(m_cancelEvent, 1);
}

}  // namespace windows
