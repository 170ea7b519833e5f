/*
 * Writes event entries as records into a shared RecordLog and reads them back. EventLog::Report
 * puts source, time and text into one record and appends it; ReadEvents parses records into a list
 * that lives on between calls. Both reach the log through RecordLog::Follow and hold the one lock
 * while they do. Prescribed errors can make opening or reporting fail.
 */
#include "platform/windows/event_log.h"

#include <mutex>

#include "platform/testing/event_log.h"
#include "platform/windows/clock.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "platform/windows/record_log.h"

namespace windows {
namespace {

struct Events {
  std::mutex lock;
  std::unique_ptr<RecordLog> log;
  std::vector<Event> entries;
};

Events& TheEvents() {
  static auto* events = new Events;
  return *events;
}

// Must read the fields in the order in which Report writes them. The time comes as two 32-bit
// halves, the low one first.
Event Parse(std::string_view record) {
  RecordReader reader(record);
  Event event;
  event.time = reader.Number();
  event.time |= static_cast<std::uint64_t>(reader.Number()) << 32;
  event.source = reader.Text();
  event.type = static_cast<std::uint16_t>(reader.Number());
  event.id = reader.Number();
  event.text = reader.Text();
  return event;
}

}  // namespace

void ForgetEvents() {
  Events& events = TheEvents();
  std::scoped_lock lock(events.lock);
  // Just a log held in memory is dropped.
  if (events.log && events.log->IsInMemory()) events.log.reset();
}

EventLog::EventLog(std::u16string_view source) : m_source(source) {
  const std::uint32_t error = LockedMachine()->Part<fake::EventLogErrors>().open;
  // Recorded even if the opening is refused; CloseEventLog is recorded just for a log that opened.
  RecordCall("OpenEventLog", source);
  m_open = error == ERROR_SUCCESS || Fail(error);
}

EventLog::~EventLog() {
  if (m_open) RecordCall("CloseEventLog", m_source);
}

bool EventLog::Report(EventType type, std::uint32_t id, std::u16string_view text) {
  RecordCall("ReportEvent", text);
  const std::uint32_t error = LockedMachine()->Part<fake::EventLogErrors>().report;
  if (error) return Fail(error);
  const std::uint64_t time = GetSystemTimeAsFileTime();
  const std::string record = RecordWriter()
                                 .Number(static_cast<std::uint32_t>(time))
                                 .Number(time >> 32)
                                 .Text(m_source)
                                 .Number(type)
                                 .Number(id)
                                 .Text(text);
  Events& events = TheEvents();
  std::scoped_lock lock(events.lock);
  return RecordLog::Follow(events.log, "events").Append([&] { return record; });
}

std::vector<Event> ReadEvents() {
  Events& events = TheEvents();
  std::scoped_lock lock(events.lock);
  // The entries of earlier calls stay in the list, and the second callback empties it when the log
  // calls for that.
  RecordLog::Follow(events.log, "events")
      .Read([&](std::string_view record) { events.entries.push_back(Parse(record)); },
            [&] { events.entries.clear(); });
  return events.entries;
}

}  // namespace windows
