// Through this component all others set, ask for and delete their timed events. The events
// themselves live in the older framework's scheduler, which keeps them while the product is not
// running. What it refuses, this component keeps until it is taken: those who set an event have no
// other occasion for it. After a clock that was ahead is set right, it brings the events forward.
#pragma once

#include <map>
#include <memory>
#include <optional>

#include "platform/qon/service_hooks.h"
#include "platform/tessel/scheduler.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class Scheduler final : public Logic<IScheduler> {
 public:
  explicit Scheduler(LogicEnvironment& environment);

  std::uint32_t MakeScheduleId(const char* name) override;
  result_t GetSchedule(std::uint32_t id, qon::RecordRef schedule) override;
  result_t SetSimpleSchedule(std::uint32_t id, const SimpleSchedule& schedule) override;
  result_t SetSchedule(std::uint32_t id, qon::RecordRef schedule, const char* name) override;
  result_t DeleteSchedule(std::uint32_t id) override;
  result_t EnableScheduler(bool enable) override;
  std::uint32_t GetCheckInterval() override;
  result_t SetCheckInterval(std::uint32_t milliseconds) override;

 private:
  using Service = std::shared_ptr<tessel::IScheduler>;
  struct Wish {
    qon::anyptr_t schedule;  // without one the event is to be deleted
    std::string name;
  };

  void OnStartup(bool isFirstStart);
  result_t Start();
  void OnStop();
  result_t OnSchedulerMessage(const tessel::Message& message);
  void OnSystemTimeChanged();
  result_t FollowClock();
  result_t BringForward(std::uint32_t id, std::int64_t lead);
  void CheckEarlierSchedule(std::uint32_t id);

  Service GetTesselScheduler();
  template <class Call>
  result_t CallScheduler(Call call);
  result_t Fulfil(std::uint32_t id, const Wish& wish);
  static bool IsRefused(const Wish& wish, result_t result);
  result_t TellScheduler(std::uint32_t id, const Wish& wish);
  result_t FulfilRefusedWishes();
  result_t SwitchScheduler();
  result_t TellCheckInterval();
  std::optional<Wish> GetRefusedWish(std::uint32_t id);

  qon::objptr_t<qon::ISchedulingSupport> m_support;  // for the start and the stop of the product
  // Guarded by the component's lock.
  Service m_scheduler;
  std::map<std::uint32_t, std::int64_t> m_clocks;  // by which each schedule was set or met
  std::map<std::uint32_t, Wish> m_refused;

  // Held while an event is set, moved or deleted: an older wish must not overtake a newer one.
  std::recursive_mutex m_wishLock;
  // As they were wished last.
  std::atomic<bool> m_isEnabled{true};
  std::atomic<std::uint32_t> m_checkInterval{0};
  RetriedStep m_fulfilRefused = MakeRetriedStep([this] { return FulfilRefusedWishes(); });
};

}  // namespace bl
