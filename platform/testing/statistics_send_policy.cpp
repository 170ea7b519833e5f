/*
 * Decides for each name whether statistics may go out: a refused name never may, then the test's
 * consent counts, then what the module's components say.
 */
#include "platform/testing/statistics_send_policy.h"

#include "platform/testing/host_service.h"
#include "qon/exception.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/nyq_info.h"

namespace fake {
namespace {
const HostService<StatisticsSendPolicy, qon::IStatisticsSendPolicy> kService;
}  // namespace

StatisticsSendPolicy::StatisticsSendPolicy(qon::IServiceLocator* locator) : m_locator(locator) {}
StatisticsSendPolicy::~StatisticsSendPolicy() = default;

void StatisticsSendPolicy::GiveConsent() {
  std::scoped_lock lock(m_lock);
  m_isConsentGiven = true;
}

void StatisticsSendPolicy::Refuse(std::u16string name) {
  std::scoped_lock lock(m_lock);
  m_refused.insert(std::move(name));
}

result_t StatisticsSendPolicy::IsSendNeeded(const std::u16string& name) {
  {
    std::scoped_lock lock(m_lock);
    // Comes before the consent, so that a test can refuse one name and allow the rest.
    if (m_refused.contains(name)) return qon::sFalse;
    if (m_isConsentGiven) return qon::sOk;
  }
  // Asked with the lock free, since this calls into other components.
  return HasConsent() ? qon::sOk : qon::sFalse;
}

bool StatisticsSendPolicy::HasConsent() const {
  // Looked up at each question, so components that appear later count. Without the membership
  // component there is no consent.
  const auto membership = qon::TryGetInterface<bl::INyqMembershipCheck>(m_locator);
  return membership && membership->CheckMembership() == qon::sOk &&
         bl::IsAgreementAccepted(qon::TryGetInterface<bl::IEula>(m_locator));
}

}  // namespace fake
