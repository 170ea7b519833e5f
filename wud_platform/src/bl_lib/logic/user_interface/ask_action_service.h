// Puts a question to the user interfaces of all active sessions at once. Each waits for its user on
// a thread of its own, and is asked one question after the other. Who comes to the machine while
// the question is open gets it, too: the others may have left, or pay it no attention.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>

#include "platform/qon/accounts.h"
#include "wud_platform/bl/interfaces/ask_action_service.h"
#include "wud_platform/bl/interfaces/ui_service_locator.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AskActionFuture;
class AskedSession;

class AskActionService final
    : public Logic<IAskActionService, qon::ISessionEvents, IUIServiceLocatorEvents> {
 public:
  AskActionService(LogicEnvironment& environment,
                   const qon::objptr_t<IUIServiceLocator>& uiServiceLocator);

  result_t AskAction(qon::InterfaceId serviceId, AskSession ask, CancelSession cancel,
                     IAskActionFuture** future) override;

  result_t OnSessionChange(qon::SessionChange change) override { return FollowUsersAsync({}); }
  result_t OnServiceLocatorRegistered(std::uint64_t uiSessionId) override {
    return FollowUsersAsync(uiSessionId);
  }

 private:
  using Question = std::shared_ptr<AskActionFuture>;

  result_t FindActiveSessions(qon::InterfaceId serviceId,
                              IUIServiceLocator::Interfaces& services) const;

  // The active ones that have a user interface; nothing when nobody knows.
  std::optional<std::set<std::uint64_t>> GetSessions() const;
  void AskAll(const Question& question, IUIServiceLocator::Interfaces services);
  std::shared_ptr<AskedSession> GetAsked(const qon::objptr_t<qon::IObject>& service);

  // A user interface that has started anew shows no question of the former one any more.
  result_t FollowUsersAsync(std::optional<std::uint64_t> startedAnew);
  void FollowUsers(std::optional<std::uint64_t> startedAnew);
  std::vector<Question> GetOpenQuestions();

  const qon::objptr_t<IUIServiceLocator> m_uiServiceLocator;
  // Guarded by the component's lock.
  std::map<qon::IObject*, std::weak_ptr<AskedSession>> m_asked;  // whose questions are open
  std::vector<std::weak_ptr<AskActionFuture>> m_questions;
};

}  // namespace bl
