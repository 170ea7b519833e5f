// When the update of the product takes its next step.
#pragma once

#include "platform/qon/tracer.h"
#include "platform/tessel/records/schedule.h"
#include "qon/datetime.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl::product_update {

enum ScheduleId : std::uint32_t {
  kFirstNotification = 0xF46C0B9C,
  kRemindLater = 0x7858E01B,
  kReloadDistributive = 0x073F0574,
  kStartInstall = 0x32B57E41,
  // These fire again and again.
  kUpdateSystemState = 0x111F36DD,
  kSetupResult = 0xBDC4E1C2,
};
inline constexpr ScheduleId kSchedules[] = {kFirstNotification,  kRemindLater,
                                            kReloadDistributive, kStartInstall,
                                            kUpdateSystemState,  kSetupResult};
constexpr bool IsRepeated(ScheduleId id) { return id == kUpdateSystemState || id == kSetupResult; }

class UpdateSchedules {
 public:
  UpdateSchedules(LogicEnvironment& environment, qon::objptr_t<qon::ITracer> tracer);

  // The machines are spread over as many days. Never within a day of the product's first start
  // (seconds since 1970).
  void ScheduleFirstNotification(std::uint32_t loadBalance, std::int32_t firstStartupTime);
  void ScheduleRemindLater(std::uint32_t days);
  void ScheduleReloadDistributive();
  // Unless the download ends before.
  void ScheduleDownloadAnew();
  // Soon after a start of the machine, or after a day when there is none.
  void ScheduleStartInstall();
  void ScheduleNextInstall();
  void ScheduleUpdSysState();
  void ScheduleSetupResult();

  bool ScheduleExists(ScheduleId id) const;
  void DeleteSchedule(ScheduleId id);
  void DeleteAllSchedules();

 private:
  std::uint32_t CalculateShiftDays(std::uint32_t loadBalance) const;
  void ScheduleInstall(std::uint64_t wait);
  void SetRepeated(ScheduleId id, const char* name, std::uint32_t minutes);
  void SetOnce(ScheduleId id, const char* name, qon::DateTime time);
  bool IsTest() const;

  LogicEnvironment& m_environment;
  const qon::objptr_t<qon::ITracer> m_tracer;
};

}  // namespace bl::product_update
