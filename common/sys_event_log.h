// Writes single entries into the product's own event log, "Morvath Event Log". Each writer has a
// source of its own there. Failures are traced and trouble nobody.
#pragma once

#include <cstdint>
#include <string>

#include "qon/trace.h"

namespace bl {

class SystemEventLog : public qon::TracedComponentBase {
 public:
  enum class EventKind : std::uint32_t { kError = 0, kWarning = 1, kInformation = 2, kAudit = 3 };

  // The module that holds the texts of the entries' ids is what event viewers look into. Throws
  // when the locator has no tracer.
  SystemEventLog(qon::IServiceLocator* locator, std::u16string sourceName,
                 const std::u16string& messageMapModule);

  void Write(EventKind kind, std::uint32_t eventId, const std::u16string& message);

 private:
  void RegisterSource(const std::u16string& messageMapModule);

  const std::u16string m_sourceName;
};

}  // namespace bl
