// Restarts what an update has changed: the product's service as soon as no update runs and the user
// may be disturbed; for the operating system it shows the user that a restart is due, also when the
// disinfection of a threat waits for it. What is due outlives the process. It also counts the
// restarts of the machine since the product came to it.
#pragma once

#include <atomic>

#include "platform/product/user_notification.h"
#include "qon/datetime.h"
#include "wud_platform/bl/console_question.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/reboot_counters.h"
#include "wud_platform/bl/interfaces/reboot_manager.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class RebootManager final : public Logic<IRebootManager, IRebootCounters> {
 public:
  // Without the last one, the user may always be disturbed.
  RebootManager(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage,
                qon::objptr_t<IProductStates> productStates,
                qon::objptr_t<product::IUserNotification> userNotification);

  result_t SetServiceRestartTime(std::uint64_t time) override;
  bool IsServiceRestartScheduled() override;
  result_t SetOsRebootTime(std::uint64_t time) override;
  result_t RestartGui() override;
  // The value belongs to the installer: a reboot resets only the product's own mark.
  result_t SetRebootMarkName(const std::string&) override { return qon::sOk; }
  bool IsOsRebootRequested() override;

  std::uint32_t GetRebootsSinceInstall() override;
  result_t SetRebootsSinceInstall(std::uint32_t count) override;
  std::uint32_t IncrementRebootsSinceInstall() override;
  std::uint32_t GetRebootsInUserMode() override;
  result_t SetRebootsInUserMode(std::uint32_t count) override;
  std::uint32_t IncrementRebootsInUserMode() override;
  std::uint64_t GetFirstStartInUserMode() override;
  result_t SetFirstStartInUserMode(std::uint64_t time) override;

 private:
  result_t OnObjectInitDone();
  void CheckRebootMark(StartKind startKind);
  void CheckRebootRequest(StartKind startKind);
  void CheckThreatsReboot(StartKind startKind);
  bool WasRebootedSince(std::uint32_t reboots, StartKind startKind);
  void OnProductStateChanged(const ProductStateChange& change);
  void OnScheduledEvent(std::uint32_t id);
  void OnCollectStatistics(qon::RecordRef statistics);
  void OnUpdaterTaskFinished();

  bool StoreEarliestRequest(std::uint64_t time);
  void NeedRebootAfterUpdate();
  void TryRebootService();
  bool MayDisturbUser() const;
  void RestartService();
  bool DoesUserAgree() const;
  void SetProductState(std::string_view item);

  const StoredValue<std::uint64_t> m_rebootRequest;  // the time; all bits set while there is none
  const StoredValue<bool> m_needReboot;
  // How many restarts there had been when an update, or threats, came to need another one; all bits
  // set while that is not known, or none is needed.
  const StoredValue<std::uint32_t> m_rebootsBeforeRequest;
  const StoredValue<std::uint32_t> m_rebootsBeforeThreats;
  const StoredValue<std::uint32_t> m_rebootsSinceInstall;
  const StoredValue<std::uint32_t> m_rebootsInUserMode;
  const StoredValue<std::uint64_t> m_firstStartInUserMode;
  const qon::objptr_t<IProductStates> m_productStates;
  const qon::objptr_t<product::IUserNotification> m_userNotification;
  std::atomic<bool> m_isServiceRestartRequested{false};
  ConsoleQuestion m_question;
};

}  // namespace bl
