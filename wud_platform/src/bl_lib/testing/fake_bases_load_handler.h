// Who knows the anti-malware databases. There are none until a test loads some:
//
//   const auto bases = qon::MakeObject<FakeBasesLoadHandler>();
//   ...
//   bases->Load({.basesTime = clock.kDefaultTime, .state = product::BasesInfo::kDateValid});
#pragma once

#include <mutex>
#include <optional>

#include "wud_platform/bl/interfaces/bases_info.h"

namespace bl {

class FakeBasesLoadHandler final
    : public qon::Object<IBasesInfo, EventsSubscriptionImpl<IBasesInfoEventsSubscription>> {
 public:
  FakeBasesLoadHandler();
  ~FakeBasesLoadHandler() override;

  // Those who listen are told.
  void Load(const product::BasesInfo& info, product::BasesType type = product::BasesType::kFull,
            BasesInfoEventReason reason = BasesInfoEventReason::kLoaded);

  qon::result_t GetBasesInfo(product::BasesInfo& info) override;
  qon::result_t GetBasesType(product::BasesType& type) override;

 private:
  struct Bases {
    product::BasesInfo info;
    product::BasesType type;
  };
  std::optional<Bases> Loaded();

  std::mutex m_lock;
  std::optional<Bases> m_bases;
};

}  // namespace bl
