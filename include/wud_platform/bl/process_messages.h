// The processes that the host's messages are about.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>

#include "platform/qon/tracer.h"
#include "platform/tessel/message.h"
#include "qon/trace.h"

namespace bl {

// The processes of the user interfaces that are connected: one that has died cannot be asked any
// more when the host tells of its end.
class UserInterfaceProcesses {
 public:
  // The process that the message is about; 0 when it cannot be found.
  std::uint32_t OnConnected(const tessel::Message& message, qon::ITracer* tracer);
  std::uint32_t OnDisconnected(const tessel::Message& message, qon::ITracer* tracer);

 private:
  std::mutex m_lock;
  std::map<tessel::Object*, std::uint32_t> m_ids;
};

// A process in a trace: "88 (0x58)".
struct ProcessText {
  std::uint32_t id;
  friend qon::TraceStream& operator<<(qon::TraceStream& stream, ProcessText process) {
    return stream << process.id << " (0x" << std::hex << process.id << std::dec << ")";
  }
};

}  // namespace bl
