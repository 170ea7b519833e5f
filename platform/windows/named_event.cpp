#include "platform/windows/named_event.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "platform/windows/last_error.h"
#include "qon/utf.h"

namespace windows {
namespace {

std::string NativeName(const std::u16string& name) {
  std::string native = '/' + qon::ToUtf8(name);
  std::replace(native.begin(), native.end(), '\\', '_');
  return native;
}

}  // namespace

NamedEvent::~NamedEvent() {
  if (m_event) ::sem_close(m_event);
  if (!m_created.empty()) ::sem_unlink(m_created.c_str());
}

bool NamedEvent::Take(sem_t* event) {
  if (event == SEM_FAILED) return FailWithErrno(errno);
  m_event = event;
  return true;
}

bool NamedEvent::Create(const std::u16string& name) {
  const std::string native = NativeName(name);
  if (!Take(::sem_open(native.c_str(), O_CREAT | O_EXCL, 0600, 0))) return false;
  m_created = native;
  return true;
}

bool NamedEvent::Open(const std::u16string& name) {
  return Take(::sem_open(NativeName(name).c_str(), 0));
}

bool NamedEvent::Set() {
  return m_event ? ::sem_post(m_event) == 0 || FailWithErrno(errno) : Fail(ERROR_INVALID_HANDLE);
}

bool NamedEvent::Wait() {
  if (!m_event) return Fail(ERROR_INVALID_HANDLE);
  while (::sem_wait(m_event) != 0) {
    if (errno != EINTR) return FailWithErrno(errno);
  }
  return true;
}

}  // namespace windows
