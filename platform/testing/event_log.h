// What stands in the event log. It refuses until the errors are 0:
//
//   machine->Part<fake::EventLogErrors>().report = windows::ERROR_DISK_FULL;
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/windows/event_log.h"

namespace fake {

struct EventLogErrors {
  std::uint32_t open = 0;
  std::uint32_t report = 0;
};

// Of all entries, the oldest first.
inline std::vector<std::u16string> EventTexts() {
  std::vector<std::u16string> texts;
  for (const windows::Event& event : windows::ReadEvents()) texts.push_back(event.text);
  return texts;
}

}  // namespace fake
