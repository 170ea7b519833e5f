// A core that writes down, in their order, the announcements of changes of the product's state:
//
//   "PRODUCT_STATE_CHANGED", "BasesOld -> BasesOld,TasksDisabled", "notifications",
//   "report TasksDisabled"
#pragma once

#include <string>
#include <vector>

#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {

class ListeningCore : public TestCore {
 public:
  explicit ListeningCore(bool withReporter = true);

  void Note(std::string entry) { m_log.push_back(std::move(entry)); }
  std::vector<std::string> Take() { return std::exchange(m_log, {}); }

 private:
  void Hear(std::uint32_t messageClass, const char* name);

  std::vector<std::string> m_log;
};

}  // namespace bl
