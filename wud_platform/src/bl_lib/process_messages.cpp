#include "wud_platform/bl/process_messages.h"

#include "platform/tessel/root.h"

namespace bl {

std::uint32_t GetMessageProcessId(const tessel::Message& message, qon::ITracer* tracer) {
  tessel::Object* const* userInterface = std::get_if<tessel::Object*>(&message.buffer);
  tessel::IRoot* root = g_root;
  const tessel::RemoteApi* remote = root ? root->GetRemoteApi() : nullptr;
  if (!userInterface || !*userInterface || !remote || !remote->GetProcessId) return 0;
  std::uint32_t processId = 0;
  const qon::result_t result = remote->GetProcessId(*userInterface, &processId);
  if (qon::QON_SUCCEEDED(result)) return processId;
  QON_TRACE(tracer, 300) << "Failed to get GUI PID, err = " << qon::Hex(result);
  return 0;
}

}  // namespace bl
