// Recommends a new version of the product, or the restart that ends its installation.
#pragma once

#include <optional>
#include <utility>

#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/recommendations_notification.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::notification_center {

class ForceUpdateRecommendationsLogic final : public Logic<> {
 public:
  ForceUpdateRecommendationsLogic(LogicEnvironment& environment,
                                  const qon::objptr_t<IProductStatesReader>& productStates,
                                  const qon::objptr_t<IRecommendationSources>& recommendations);

 private:
  void OnStartup(bool);
  void OnProductStateChanged(const ProductStateChange& change);
  void Update(bool isNewVersionAvailable, bool needReboot);

  const qon::objptr_t<IProductStatesReader> m_productStates;
  const qon::objptr_t<IRecommendationSources> m_recommendations;
  std::optional<std::pair<bool, bool>> m_lastInput;  // guarded by the component's lock
};

}  // namespace bl::notification_center
