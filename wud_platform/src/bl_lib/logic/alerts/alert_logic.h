// Answers the alerts that the user is not to be asked about, while the product decides by itself,
// and prepares those that are shown: their sound and the session that they go to.
#pragma once

#include <atomic>
#include <optional>
#include <vector>

#include "common/alert_routing.h"
#include "wud_platform/bl/interfaces/alert_decider.h"
#include "wud_platform/bl/logic_base.h"

namespace tessel {
struct cAskObjectAction;
struct cBLBaseSettings;
struct cPupwareBrowserSettingsChangeAskAction;
}  // namespace tessel

namespace bl {

class AlertLogic final : public Logic<IAlertDecider> {
 public:
  explicit AlertLogic(LogicEnvironment& environment);

  result_t DecideTaskAlert(AlertDecision& decision, const tessel::cProfileBase& task,
                           const qon::anyptr_t& alert) override;
  result_t DecideAlert(AlertDecision& decision, std::uint32_t actionId,
                       qon::RecordRef alert) override;

 private:
  void ApplyInteractiveMode(qon::RecordRef settings);
  result_t TellInteractiveMode() const;
  void OnSettingsChanged(qon::RecordRef before, qon::RecordRef now);
  bool SetAutomaticAnswer(std::uint32_t actionId, qon::RecordRef alert);
  void CustomizeAlert(qon::RecordRef alert, std::uint32_t actionId, std::uint64_t* routing,
                      bool* waitForUserInterface);

  // False while alerts are decided one by one.
  bool IsDecidedForAll(AlertDecision& decision) const;
  AlertDecision Decide(qon::RecordRef alert);
  AlertDecision DecideObjectAlert(qon::RecordRef alert, const tessel::cAskObjectAction& question);
  AlertDecision DecidePupwareAlert(qon::RecordRef alert);
  bool IsBrowserInstalled(const tessel::cPupwareBrowserSettingsChangeAskAction& question);
  // For the user of a process; nothing when nobody can tell.
  std::optional<std::vector<std::uint32_t>> GetInstalledBrowsers(std::uint32_t processId) const;
  std::uint32_t ChooseAction(qon::RecordRef alert, tessel::cAskObjectAction& question) const;
  bool PlaysSound(std::uint32_t dangerLevel) const;

  std::atomic<bool> m_isInteractive{false};
  RetriedStep m_tellInteractiveMode = MakeRetriedStep([this] { return TellInteractiveMode(); });
  AlertRouting m_routing;
};

}  // namespace bl
