// Follows the engine as it loads its databases: keeps what it said last, and tells who asked of
// every load and every rejection.
#pragma once

#include <atomic>
#include <optional>

#include "wud_platform/bl/interfaces/bases_info.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl {

class BasesLoadHandler final
    : public PipelinedLogic<IBasesDateInfo, IBasesInfo,
                            EventsSubscriptionImpl<IBasesInfoEventsSubscription>,
                            EventsSubscriptionImpl<IBasesTypeEventsSubscription>, IBasesType,
                            product::IBasesLoadEvents> {
 public:
  explicit BasesLoadHandler(LogicEnvironment& environment);
  ~BasesLoadHandler() override;
  result_t FinalConstruct() override;

  result_t GetBasesInfo(BasesDateInfo& info) override;
  result_t GetBasesInfo(product::BasesInfo& info) override;
  result_t GetBasesType(product::BasesType& type) override;

  result_t OnBasesLoaded(const product::BasesInfo& info, std::uint32_t engineReason) override;
  result_t OnBasesRejected() override;

 private:
  void OnStartupDelayed();
  result_t CatchUp();

  void ProcessBasesLoaded(BasesInfoEventReason reason);
  result_t TellOfLoadedBases();
  void ProcessBasesRejected();
  void NotifyBasesInfo(const product::BasesInfo& info, product::BasesType type,
                       BasesInfoEventReason reason);

  // The component's lock guards these, which are empty until the engine has told them.
  std::optional<product::BasesInfo> m_info;
  std::optional<product::BasesType> m_type;
  std::atomic<BasesInfoEventReason> m_loadReason{BasesInfoEventReason::kLoaded};

  RetriedStep m_tellOfLoadedBases = MakeRetriedStep([this] { return TellOfLoadedBases(); });
};

}  // namespace bl
