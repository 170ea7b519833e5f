// Remembers the last accesses to the product that the self-defence has blocked.
#pragma once

#include "platform/tessel/records/detections.h"
#include "reporting/writer/application_finder.h"
#include "wud_platform/bl/interfaces/driver_blockings_log.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class DriverBlockingsLog final : public Logic<IDriverBlockingsLog> {
 public:
  explicit DriverBlockingsLog(LogicEnvironment& environment);

  result_t GetBlockings(std::vector<BlockingRecord>& blockings) override;

 private:
  void OnProtectionNotify(const tessel::cProtectionNotify& notification);
  std::u16string FindImagePath(std::uint64_t processId);
  void AddBlocking(BlockingRecord record);

  reporting::ApplicationFinder m_applications;
  // Guarded by the component's lock.
  std::vector<BlockingRecord> m_records;
  std::size_t m_oldest = 0;
};

}  // namespace bl
