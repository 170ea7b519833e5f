// Lets other components use the filters of in-product content, so that both judge the same product
// state alike.
#pragma once

#include "wud_platform/bl/interfaces/additional_data_filter.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AdditionalDataFilterService final : public Logic<IAdditionalDataFilter> {
 public:
  AdditionalDataFilterService(LogicEnvironment& environment,
                              qon::objptr_t<IProductStatesReader> productStates);

  result_t Match(const std::vector<std::pair<std::u16string, std::u16string>>& filters) override;

 private:
  const qon::objptr_t<IProductStatesReader> m_productStates;
};

}  // namespace bl
