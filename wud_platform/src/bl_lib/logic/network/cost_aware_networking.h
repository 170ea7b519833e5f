// Spares connections that the user pays for by what they carry. While he uses one, tasks that
// others name here are held back; when that keeps old databases from being updated, he is asked.
#pragma once

#include <atomic>
#include <optional>

#include "platform/windows/network_cost.h"
#include "wud_platform/bl/console_question.h"
#include "wud_platform/bl/interfaces/cost_aware_networking.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/updater_control.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/logic_pipeline.h"

namespace bl {

class CostAwareNetworking final : public Logic<ICostAwareNetworking> {
 public:
  CostAwareNetworking(LogicEnvironment& environment,
                      qon::objptr_t<IResourceSavingTaskManager> taskManager,
                      qon::objptr_t<IUpdaterControl> updater,
                      const qon::objptr_t<IPersistentStorage>& storage);

  result_t SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) override;
  Connection SubscribePaidConnection(std::function<void(bool isPaid)> handler) override;

 private:
  void OnStartupDelayed();
  void OnStop();
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef before, qon::RecordRef now) { OnSettingsApplied(now); }
  void OnNetworkStatusChanged() { PushUpdate(/*forceNotify=*/false); }
  void OnTaskSuppressed(const std::string& taskType, const std::string& taskName);

  // Readings are taken one after another, in a thread of their own: Windows may need its time. They
  // hold the component, as the stop does not wait for ever.
  void PushUpdate(bool forceNotify);
  void UpdateNetworkState();
  void NotifyPaidConnection();

  bool ShouldAskAboutUpdate();
  bool IsAvBasesTooOld() const;
  void AskUserAboutPaidUpdate();
  bool IsQuestionResting() const;
  bool DoesUserAgree();

  const qon::objptr_t<IResourceSavingTaskManager> m_taskManager;
  const qon::objptr_t<IUpdaterControl> m_updater;
  const StoredValue<std::uint64_t> m_lastQuestion;  // a file time, 0 for none
  const StoredValue<bool> m_hasUserAgreed;
  std::atomic<bool> m_isWatching{false};
  std::atomic<bool> m_isNotifyForced{false};  // by settings that came since the last reading
  std::atomic<bool> m_limitsTraffic{true};
  std::atomic<windows::NetworkCostType> m_costType{windows::NetworkCostType::kUnknown};
  Signal<void(bool isPaid)> m_onPaidConnection;
  ConsoleQuestion m_question;
  // Both are there once the connection is watched; the product stops only after its start.
  std::optional<windows::NetworkStatusEvents> m_statusEvents;
  qon::objptr_t<ILogicPipeline> m_pipeline;
  RetriedStep m_nextReading;  // awaited after one that has failed
};

}  // namespace bl
