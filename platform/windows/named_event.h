// An event that programs of the same user share by its name: one thread is let through for each
// time that it is set.
#pragma once

#include <semaphore.h>

#include <string>

namespace windows {

class NamedEvent {
 public:
  NamedEvent() = default;
  ~NamedEvent();
  NamedEvent(const NamedEvent&) = delete;

  // Who creates it also removes its name. Calls answer false with the last error set.
  bool Create(const std::u16string& name);
  bool Open(const std::u16string& name);
  bool Set();
  bool Wait();

 private:
  bool Take(sem_t* event);

  sem_t* m_event = nullptr;
  std::string m_created;
};

}  // namespace windows
