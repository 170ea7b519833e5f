// Settings of the in-product content, kept in memory: where its control files are, and what other
// components set to look into its updates.
#pragma once

#include <map>

#include "content_updates.h"
#include "wud_platform/bl/interfaces/product_environment.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::ipm {

class IpmParametersConfigurator final : public Logic<IIpmParametersConfigurator> {
 public:
  explicit IpmParametersConfigurator(LogicEnvironment& environment);

  result_t GetParameter(IpmParameter key, qon::variant_t& value) override;
  result_t SetParameter(IpmParameter key, const qon::variant_t& value) override;

 private:
  const qon::objptr_t<IProductEnvironment> m_environment;
  std::map<IpmParameter, qon::variant_t> m_values;  // guarded by the component's lock
};

}  // namespace bl::ipm
