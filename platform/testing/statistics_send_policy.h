#pragma once

#include <mutex>
#include <set>
#include <string>

#include "platform/qon/service_hooks.h"

namespace fake {

using qon::result_t;

// Wants all statistics but those that a test names.
class StatisticsSendPolicy final : public qon::Object<qon::IStatisticsSendPolicy> {
 public:
  StatisticsSendPolicy();
  ~StatisticsSendPolicy() override;

  void Refuse(std::u16string name);
  result_t IsSendNeeded(const std::u16string& name) override;

 private:
  std::mutex m_lock;
  std::set<std::u16string> m_refused;
};

}  // namespace fake
