// Keeps the way to the product's own servers free: finds the lines of the hosts file that lead
// their names elsewhere, and removes them on request. All other bytes of the file stay as they are.
#pragma once

#include <string_view>

#include "wud_platform/bl/interfaces/host_file_controller.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class HostFileController final : public Logic<IHostFileController> {
 public:
  explicit HostFileController(LogicEnvironment& environment);

  result_t GetProtectedHosts(std::vector<std::u16string>& hosts) override;
  result_t CheckHostsFile(std::vector<std::u16string>& badLines) override;
  result_t CureHostsFile() override;

 private:
  std::u16string GetHostsFilePath() const;
  result_t LoadHostFileContent(std::string& content) const;
  result_t WriteHostsFile(const std::u16string& path, std::string_view content) const;
};

}  // namespace bl
