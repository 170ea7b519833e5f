// A question to whoever sits at the machine. He may leave with it on his screen, for weeks maybe:
// it goes to each user who comes, but to none twice at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <set>

namespace bl {

class ConsoleQuestion {
 public:
  // `ask` waits for the answer, on a thread of its own. It isn't called while the user has the
  // question already.
  void Ask(std::function<void()> ask);

 private:
  struct Open {
    std::mutex lock;
    std::set<std::uint32_t> sessions;  // guarded by the lock
  };
  const std::shared_ptr<Open> m_open = std::make_shared<Open>();  // may outlive the component
};

}  // namespace bl
