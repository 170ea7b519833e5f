// What the stand-ins were asked to do, in order, each call as a short line such as
// "StopTask Scan_Quick". One log serves a whole host, so a test also sees the order across
// services.
#pragma once

#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace fake {

class CallLog {
 public:
  void Add(std::string call) {
    std::scoped_lock lock(m_lock);
    m_calls.push_back(std::move(call));
  }
  // The calls since the last time.
  std::vector<std::string> Take() {
    std::scoped_lock lock(m_lock);
    return std::exchange(m_calls, {});
  }

 private:
  std::mutex m_lock;
  std::vector<std::string> m_calls;
};

}  // namespace fake
