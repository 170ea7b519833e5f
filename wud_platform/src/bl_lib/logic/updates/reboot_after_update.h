// Collects what the updated components want restarted, and asks for it when the update is done.
#pragma once

#include <atomic>
#include <vector>

#include "platform/product/updater_events.h"
#include "wud_platform/bl/interfaces/reboot_after_update.h"
#include "wud_platform/bl/interfaces/reboot_manager.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class RebootAfterUpdate final : public Logic<IRebootAfterUpdate, product::IUpdateProcessEvents> {
 public:
  RebootAfterUpdate(LogicEnvironment& environment, qon::objptr_t<IRebootManager> rebootManager);
  result_t FinalConstruct() override;

  result_t IsRebootRequested(bool& requested) override;

  result_t OnUpdateStarted() override;
  result_t OnUpdateReport(const product::UpdateReport& report) override;
  result_t OnUpdateFinished(std::uint32_t result) override;

 private:
  // What restarts, and when at the earliest; 0 for no time.
  struct RebootRequest {
    std::u16string components;
    std::uint32_t status = 0;
    std::uint64_t osTime = 0;
    std::uint64_t serviceTime = 0;
  };

  RebootRequest MakeRequest(const product::UpdateReport& report) const;
  RebootRequest GetWholeRequest();

  const qon::objptr_t<IRebootManager> m_rebootManager;
  std::atomic<bool> m_rebootRequested{false};  // and never withdrawn
  std::vector<RebootRequest> m_requests;       // guarded by the component's lock
};

}  // namespace bl
