// The processes that the host's messages are about.
#pragma once

#include <cstdint>

#include "platform/qon/tracer.h"
#include "platform/tessel/message.h"
#include "qon/trace.h"

namespace bl {

// The process of the user interface that comes with a message; 0 when none comes, or when it cannot
// be asked any more.
std::uint32_t GetMessageProcessId(const tessel::Message& message, qon::ITracer* tracer);

// A process in a trace: "88 (0x58)".
struct ProcessText {
  std::uint32_t id;
  friend qon::TraceStream& operator<<(qon::TraceStream& stream, ProcessText process) {
    return stream << process.id << " (0x" << std::hex << process.id << std::dec << ")";
  }
};

}  // namespace bl
