// The event log: text entries of named sources, in the file "events" below the drive root.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace windows {

enum EventType : std::uint16_t {
  EVENTLOG_ERROR_TYPE = 1,
  EVENTLOG_WARNING_TYPE = 2,
  EVENTLOG_INFORMATION_TYPE = 4,
  EVENTLOG_AUDIT_SUCCESS = 8,
};

struct Event {
  std::uint64_t time = 0;
  std::u16string source;
  std::uint16_t type = 0;
  std::uint32_t id = 0;
  std::u16string text;
};

// Open from its making to its end; false when the log refuses.
class EventLog {
 public:
  explicit EventLog(std::u16string_view source);
  ~EventLog();
  EventLog(const EventLog&) = delete;
  explicit operator bool() const { return m_open; }

  bool Report(EventType type, std::uint32_t id, std::u16string_view text);

 private:
  std::u16string m_source;
  bool m_open;
};

// All entries, the oldest first.
std::vector<Event> ReadEvents();

}  // namespace windows
