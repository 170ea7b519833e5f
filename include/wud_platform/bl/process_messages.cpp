/*
 * Remembers the process id of each connected user interface and hands it out once, when the
 * interface disconnects. The object pointer in the message's buffer is the key both times. The id
 * comes from the root's remote API, which is called without holding the lock; 0 means that there
 * was no answer and is not stored.
 */
#include "wud_platform/bl/process_messages.h"

#include "platform/tessel/root.h"

namespace bl {
namespace {

tessel::Object* GetUserInterface(const tessel::Message& message) {
  tessel::Object* const* userInterface = std::get_if<tessel::Object*>(&message.buffer);
  return userInterface ? *userInterface : nullptr;
}

std::uint32_t GetMessageProcessId(const tessel::Message& message, qon::ITracer* tracer) {
  tessel::Object* const userInterface = GetUserInterface(message);
  tessel::IRoot* root = g_root;
  const tessel::RemoteApi* remote = root ? root->GetRemoteApi() : nullptr;
  if (!userInterface || !remote || !remote->GetProcessId) return 0;
  std::uint32_t processId = 0;
  const qon::result_t result = remote->GetProcessId(userInterface, &processId);
  if (qon::QON_SUCCEEDED(result)) return processId;
  QON_TRACE(tracer, 300) << "Failed to get GUI PID, err = " << qon::Hex(result);
  return 0;
}

}  // namespace

std::uint32_t UserInterfaceProcesses::OnConnected(const tessel::Message& message,
                                                  qon::ITracer* tracer) {
  const std::uint32_t processId = GetMessageProcessId(message, tracer);
  if (processId == 0) return 0;
  std::scoped_lock lock(m_lock);
  return m_ids[GetUserInterface(message)] = processId;
}

std::uint32_t UserInterfaceProcesses::OnDisconnected(const tessel::Message& message,
                                                     qon::ITracer* tracer) {
  {
    std::scoped_lock lock(m_lock);
    // Looking up and removing are one step, so a later interface at the same address cannot
    // inherit this id. An interface that is not in the map is asked directly.
    if (const auto known = m_ids.extract(GetUserInterface(message))) return known.mapped();
  }
  return GetMessageProcessId(message, tracer);
}

}  // namespace bl
