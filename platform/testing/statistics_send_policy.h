// Whether statistics may be sent. Without the user's consent, none may: he must take part in the
// cloud network and have accepted the licence agreement. The module says whether he does; a test
// without these components gives the consent itself:
//
//   host.Get<fake::StatisticsSendPolicy>().GiveConsent();
#pragma once

#include <mutex>
#include <set>
#include <string>

#include "platform/qon/service_locator.h"
#include "platform/qon/statistics_transport.h"

namespace fake {

using qon::result_t;

class StatisticsSendPolicy final : public qon::Object<qon::IStatisticsSendPolicy> {
 public:
  // The locator holds the policy.
  explicit StatisticsSendPolicy(qon::IServiceLocator* locator);
  ~StatisticsSendPolicy() override;

  void GiveConsent();
  // Does not want the statistics of this name.
  void Refuse(std::u16string name);
  result_t IsSendNeeded(const std::u16string& name) override;

 private:
  bool HasConsent() const;

  qon::IServiceLocator* const m_locator;
  std::mutex m_lock;
  bool m_isConsentGiven = false;
  std::set<std::u16string> m_refused;
};

}  // namespace fake
