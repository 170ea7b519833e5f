// Decides which single notification about the anti-malware databases the user sees: that they are
// being updated, what is wrong with them, or that all is well.
#pragma once

#include <set>

#include "platform/tessel/records/profile.h"
#include "wud_platform/bl/interfaces/bases_info.h"
#include "wud_platform/bl/interfaces/bases_notification.h"
#include "wud_platform/bl/interfaces/bases_state.h"
#include "wud_platform/bl/interfaces/bl_notifications.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/updater_control.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl::notification_center {

// What the decision depends on. Values are missing until they are known.
struct BasesFacts {
  std::optional<std::set<std::string, std::less<>>> activeStates;
  std::optional<bool> isUpdating;
  std::optional<bool> isRollingBack;
  std::optional<bool> isReduced;
  std::optional<bool> isInGracePeriod;
};
std::optional<BasesNotification> DecideOnBases(const BasesFacts& facts);

class BasesNotificationLogic final
    : public PipelinedLogic<IBasesNotificationActions, IBasesInfoEvents, IBasesStateEvents> {
 public:
  BasesNotificationLogic(LogicEnvironment& environment,
                         const qon::objptr_t<IBlNotificationsPublisher>& publisher,
                         const qon::objptr_t<IProductStates>& productStates,
                         const qon::objptr_t<IBasesInfo>& basesInfo,
                         const qon::objptr_t<IBasesState>& basesState,
                         const qon::objptr_t<IUpdaterControl>& updater);
  result_t FinalConstruct() override;

  result_t RunBasesUpdate() override;
  result_t StopBasesUpdate() override;

  result_t OnBasesInfoChanged(const product::BasesInfo& info, product::BasesType type,
                              BasesInfoEventReason reason) override;
  result_t OnGracePeriodChanged(bool grace) override;

 private:
  void OnStartup(bool);
  void OnProductStateChanged(const ProductStateChange& change);
  void OnTaskStateChanged(const tessel::cProfileBase& task);

  std::optional<bool> AskIsReduced();
  std::optional<bool> AskIsInGracePeriod();
  bool AskIsRunning(std::string_view profile);
  // True when the value is new.
  static bool Learn(std::optional<bool>& fact, bool value);
  void Update();

  const qon::objptr_t<IBlNotificationsPublisher> m_publisher;
  const qon::objptr_t<IProductStates> m_productStates;
  const qon::objptr_t<IBasesInfo> m_basesInfo;
  const qon::objptr_t<IBasesState> m_basesState;
  const qon::objptr_t<IUpdaterControl> m_updater;

  BasesFacts m_facts;  // guarded by the component's lock
};

}  // namespace bl::notification_center
