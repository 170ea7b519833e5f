// Has a tool of the product describe the machine in a file.
#pragma once

#include "wud_platform/bl/interfaces/caller_service.h"
#include "wud_platform/bl/interfaces/error_reporting.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class SystemInfoSaverLogic final : public Logic<ISystemInfoSaver, ICallerService> {
 public:
  explicit SystemInfoSaverLogic(LogicEnvironment& environment);

  result_t SaveSystemInfo(const std::u16string& path, std::uint32_t kind,
                          const std::function<bool()>& needToStop) override;

  // Programs outside of the host don't get it: it writes with the service's rights.
  result_t GetForCaller(std::uint32_t, qon::InterfaceId, void**) override {
    return qon::eAccessDenied;
  }

 private:
  std::u16string GetZarnExePath() const;
  result_t RunZarnAndWaitForCompletion(const std::u16string& path, const std::u16string& arguments,
                                       const std::function<bool()>& needToStop) const;
};

}  // namespace bl
