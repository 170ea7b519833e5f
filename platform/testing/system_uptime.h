// The uptime of the machine on the process's clock. It started long ago unless a test says when:
//
//   host.Get<fake::SystemUptime>().bootTick = windows::GetTickCount64();
#pragma once

#include <atomic>

#include "platform/qon/system_uptime.h"

namespace fake {

class SystemUptime final : public qon::Object<system_services::ISystemUptime> {
 public:
  SystemUptime();
  ~SystemUptime() override;

  std::atomic<std::uint64_t> bootTick{0};
  std::atomic<std::uint64_t> wakeupTick{0};
  // What both questions answer.
  std::atomic<qon::result_t> result{qon::sOk};

  qon::result_t GetUptimeFromBoot(std::uint64_t& uptime) override;
  qon::result_t GetUptimeFromWakeup(std::uint64_t& uptime) override;
};

}  // namespace fake
