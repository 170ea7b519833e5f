#include "wud_platform/bl/console_question.h"

#include "platform/windows/machine.h"
#include "wud_platform/bl/outside_calls.h"

namespace bl {

void ConsoleQuestion::Ask(std::function<void()> ask) {
  const std::uint32_t session = windows::WTSGetActiveConsoleSessionId();
  {
    std::scoped_lock lock(m_open->lock);
    if (!m_open->sessions.insert(session).second) return;
  }
  // Ends with the call, whether it is made, throws or is dropped.
  const std::shared_ptr<void> asked(nullptr, [open = m_open, session](void*) {
    std::scoped_lock lock(open->lock);
    open->sessions.erase(session);
  });
  OutsideCalls().Add([ask = std::move(ask), asked] { ask(); });
}

}  // namespace bl
