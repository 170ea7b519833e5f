/*
 * Lists the user interface processes in the order in which they became ready and tells the
 * subscribers who starts and stops. A ready signal appends a description of the process, and a
 * disconnection takes it out by process id. Both queue their event under the lock that guards the
 * list.
 */
#include "ui_sessions_provider.h"

#include "platform/windows/machine.h"
#include "qon/security_token.h"
#include "qon/text.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr const char* kSource = "logic\\ui_sessions_provider";
}  // namespace

const LogicConstructor kConstructor = Constructs<UiSessionsProvider>(0x95FAAFDA);

UiSessionsProvider::UiSessionsProvider(LogicEnvironment& environment)
    : Logic(environment, "UiSessionsProvider") {
  Connect(Signals().OnGuiReady, &UiSessionsProvider::OnGuiReady);
  Connect(Signals().OnGuiDisconnected, &UiSessionsProvider::OnGuiDisconnected);
}

result_t UiSessionsProvider::GetSessions(std::vector<UiSessionInfo>& sessions) {
  return Guard([&] {
    std::scoped_lock lock(Lock());
    sessions = m_sessions;
  });
}

void UiSessionsProvider::OnGuiReady(std::uint32_t processId) {
  std::scoped_lock lock(Lock());
  m_sessions.push_back(Describe(processId));
  TellAsync(GetListeners(), &IUiSessionEvents::OnUiSessionStarted, m_sessions.back());
}

void UiSessionsProvider::OnGuiDisconnected(std::uint32_t processId) {
  std::scoped_lock lock(Lock());
  // One entry goes for each disconnection, the oldest: of 99, 88, 99 the end of 99 leaves 88, 99.
  // An unknown id changes nothing and tells nobody.
  const auto ended = std::find_if(m_sessions.begin(), m_sessions.end(), [&](const auto& session) {
    return session.processId == processId;
  });
  if (ended == m_sessions.end()) return;
  // Comes before the erase, which makes ended invalid.
  TellAsync(GetListeners(), &IUiSessionEvents::OnUiSessionStopped, *ended);
  m_sessions.erase(ended);
}

// A process may be gone already, or refuse to be looked at: it is listed with what is known.
UiSessionInfo UiSessionsProvider::Describe(std::uint32_t processId) {
  UiSessionInfo session{.processId = processId};
  // The fields are filled one by one, so a failure keeps what was learned before it: when only the
  // session lookup fails, the user's SID stays.
  Guard([&] {
    windows::Token token;
    qon::CheckResult(qon::OpenProcessTokenById(processId, token), kSource, 108);
    const std::u16string sid = windows::ConvertSidToStringSid(token.user);
    qon::Check(!sid.empty(), kSource, 112);
    session.userSid = qon::string_cast<std::string>(sid);
    std::uint32_t sessionId = 0;
    qon::Check(windows::ProcessIdToSessionId(processId, sessionId), kSource, 117);
    session.sessionId = sessionId;
  });
  return session;
}

}  // namespace bl
