// Keeps the way to the product's own servers free: finds the lines of the hosts file that lead
// their names elsewhere, and removes them on request. All other bytes of the file stay as they are.
#pragma once

#include <functional>
#include <mutex>
#include <string_view>

#include "qon/filesystem.h"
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
  using TakeLines = std::function<result_t(std::string_view lines)>;

  std::u16string GetHostsFilePath() const;
  // Gives the lines of the file with their ends, many at a time.
  result_t ReadHostsFile(const TakeLines& takeLines) const;
  result_t ReadLines(qon::File& file, std::uint64_t size, const TakeLines& takeLines) const;
  result_t WriteKeptLines(const std::u16string& path, const std::vector<std::u16string>& hosts,
                          std::size_t& deleted) const;
  result_t ReplaceHostsFile(const std::u16string& path, const std::u16string& newPath) const;
  result_t TraceFailedWrite(result_t result) const;

  std::mutex m_use;  // of the file: it cannot be replaced while it is read
};

}  // namespace bl
