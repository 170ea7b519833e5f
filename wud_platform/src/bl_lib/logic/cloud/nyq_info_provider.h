// Knows whether the user takes part in the cloud reputation network, and tells who wants to hear of
// a change. It switches the network on once the licence agreement is accepted, counts who holds
// back its client, and tells the client which fixes the product has.
#pragma once

#include "common/product_event_log.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_hotfix.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class NyqInfoProvider final
    : public Logic<INyqParticipation, INyqSwitch, INyqMembershipCheck, INyqBackgroundActivityState,
                   EventsSubscriptionImpl<INyqParticipationEventsSubscription>,
                   INyqBackgroundActivityControl> {
 public:
  NyqInfoProvider(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage,
                  qon::objptr_t<IEula> eula, qon::objptr_t<IProductHotfix> productHotfix);

  result_t SetParticipant(bool isParticipant) override;
  result_t CheckMembership() override;
  result_t GetState() override { return CheckMembership(); }

  void SuspendBackgroundActivity() override;
  void ResumeBackgroundActivity() override;
  bool IsSuspended() override { return m_suspendCount != 0; }

 private:
  void OnStartup(bool);
  // Whether the user turns out to have left.
  bool HearRefusal();
  bool IsEulaAccepted();
  void TurnOnIfEulaAccepted();
  void TurnOn() { m_turningOn.Take(); }
  result_t StorePermissions();
  result_t StoreMissingPermissions();
  void ReleaseEula();
  void FillClientSettings(const std::string& service, qon::anyptr_t& settings);
  result_t StoreParticipation(bool isParticipant);
  result_t StoreRefusal();
  void LogParticipation(const std::u16string& prefix);

  const StoredValue<bool> m_useNyq;
  // Changes under the value's lock. It is asked all the time, and the storage has one lock for all.
  std::atomic<bool> m_isParticipant;
  std::atomic<bool> m_isChoiceKnown{false};
  std::atomic<std::int32_t> m_suspendCount{0};
  ProductEventLog m_eventLog;

  qon::objptr_t<IEula> m_eula;  // until the product stops; guarded by the component's lock
  const qon::objptr_t<IProductHotfix> m_productHotfix;
  RetriedStep m_turningOn = MakeRetriedStep([this] { return StorePermissions(); });
  RetriedStep m_refusal = MakeRetriedStep([this] { return StoreRefusal(); });
};

}  // namespace bl
