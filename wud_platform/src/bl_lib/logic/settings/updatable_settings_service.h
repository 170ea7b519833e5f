// Reads settings that come with in-product content, and picks from them what is meant for this
// product.
#pragma once

#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/updatable_settings_service.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class UpdatableSettingsService final : public Logic<IUpdatableSettingsService> {
 public:
  UpdatableSettingsService(LogicEnvironment& environment,
                           qon::objptr_t<IProductStatesReader> productStates);

  result_t LoadFromXmlFile(const std::u16string& path, qon::anyptr_t& settings) override;
  result_t FilterContent(const qon::anyptr_t& content, qon::SerialId type,
                         const std::u16string& locale, std::vector<qon::anyptr_t>& items,
                         std::uint32_t maximum) override;

 private:
  const qon::objptr_t<IProductStatesReader> m_productStates;
};

}  // namespace bl
