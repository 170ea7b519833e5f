// Asks the user what to do about a threat, in the name of the anti-malware component, which waits.
#pragma once

#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "common/alert_routing.h"
#include "platform/product/threats.h"
#include "platform/qon/accounts.h"
#include "qon/record.h"
#include "threat_question.h"
#include "wud_platform/bl/interfaces/ask_threat_disinfect_action.h"
#include "wud_platform/bl/logic_base.h"

namespace tessel {
struct cAskObjectAction;
struct cProfileBase;
}  // namespace tessel

namespace bl {

// Of the anti-malware component, which gives the flags their meaning.
struct ThreatsDisinfectionSettings {
  static constexpr qon::SerialId serid = 0xD3C13BE2;
  bool flag0 = false;
  bool flag1 = false;
  bool flag2 = false;
  QON_FIELDS(ThreatsDisinfectionSettings, flag0, flag1, flag2)
};

class AskThreatDisinfectAction final
    : public Logic<IAskThreatDisinfectAction, IThreatContextAlertDecider,
                   IThreatsDisinfectionSettings, qon::ISessionEvents> {
 public:
  explicit AskThreatDisinfectAction(LogicEnvironment& environment);

  result_t AskAction(std::uint32_t availableActions, std::uint32_t allActions,
                     std::uint32_t systemCriticalTimeout, product::IThreatContext* context,
                     std::uint32_t& action, bool& applyToAll) override;
  void ForgetAdvancedDisinfection() override { m_isAdvancedDisinfectionChosen = false; }

  result_t DecideTaskAlert(AlertDecision& decision, const tessel::cProfileBase& task,
                           const qon::anyptr_t& alert) override;
  result_t DecideAlert(AlertDecision& decision, std::uint32_t actionId,
                       qon::RecordRef alert) override;

  result_t SetThreatsDisinfectionFlags(bool value) override;

  result_t OnSessionChange(qon::SessionChange change) override;

 private:
  struct Exclusion {
    std::uint64_t threatId;  // leaves the list of untreated ones; 0 for one that is not there
    product::ExclusionRule rule;
    std::uint64_t end;  // by the clock's ticks: later the user does not expect it any more
  };

  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnThreatsDecided(const std::vector<std::uint64_t>& threatIds);

  result_t OfferAdvancedDisinfection(const ThreatRequest& request, product::IThreatContext& context,
                                     std::uint32_t& action, bool& applyToAll);
  bool MayOfferAdvancedDisinfection() const;
  // Waits for the user whom the threat concerns, or for whoever comes to the machine in his place.
  // The turn ends with the answer.
  std::shared_ptr<void> WaitForTurn(product::IThreatContext& context);
  result_t Ask(const ThreatRequest& request, product::IThreatContext& context,
               std::uint32_t& action, bool& applyToAll);
  result_t SendQuestion(std::uint32_t messageId, qon::RecordRef question) const;
  // Nothing for a task whose objects cannot be excluded.
  std::optional<bool> IsSpecialAlert(const std::u16string& taskType) const;
  void AddToExclude(const tessel::cAskObjectAction& question, bool isSpecialAlert);
  result_t Exclude(const Exclusion& exclusion) const;
  // The user has decided anew: what the component has refused is not tried again.
  void TakeBackExclusions(const std::function<bool(const Exclusion&)>& isMeant);

  AlertRouting m_routing;
  // Each user is offered advanced disinfection by one question at a time: whoever waits for its
  // turn learns that it was chosen. Others have users of their own.
  std::mutex m_turnsLock;                            // guards the next
  std::map<std::uint64_t, std::thread::id> m_turns;  // who asks, by session
  std::condition_variable m_turnsChanged;
  std::atomic<bool> m_isAdvancedDisinfectionChosen{false};

  // Of the last minutes; the component's lock guards them.
  std::vector<std::shared_ptr<const Exclusion>> m_exclusions;
};

}  // namespace bl
