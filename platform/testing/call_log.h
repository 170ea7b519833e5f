// What the stand-ins were asked to do, in order, each call as a short line such as
// "StopTask Scan_Quick". One log serves a whole host, so a test also sees the order across
// services.
#pragma once

#include <concepts>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "qon/utf.h"

namespace fake {

class CallLog {
 public:
  virtual ~CallLog() = default;
  // A test may do something in the middle of a call.
  virtual void Add(std::string call) {
    std::scoped_lock lock(m_lock);
    m_calls.push_back(std::move(call));
  }
  // The call and its arguments, with blanks between them.
  template <class... Arguments>
  void Add(std::string call, const Arguments&... arguments) {
    ((call += ' ' + Text(arguments)), ...);
    Add(std::move(call));
  }
  // The calls since the last time.
  std::vector<std::string> Take() {
    std::scoped_lock lock(m_lock);
    return std::exchange(m_calls, {});
  }

 private:
  static std::string Text(const std::string& text) { return text; }
  static std::string Text(const std::u16string& text) { return qon::ToUtf8(text); }
  static std::string Text(std::integral auto number) { return std::to_string(number); }
  template <class T>
  static std::string Text(const std::vector<T>& list) {
    std::string text;
    for (const T& element : list) text += (text.empty() ? "" : ",") + Text(element);
    return text;
  }

  std::mutex m_lock;
  std::vector<std::string> m_calls;
};

}  // namespace fake
