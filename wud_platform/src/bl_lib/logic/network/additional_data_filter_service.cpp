#include "additional_data_filter_service.h"

#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/ipm/filtering/ipm_filter_match.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<AdditionalDataFilterService, IProductStatesReader>(0x799277EF);

AdditionalDataFilterService::AdditionalDataFilterService(
    LogicEnvironment& environment, qon::objptr_t<IProductStatesReader> productStates)
    : Logic(environment, ""), m_productStates(std::move(productStates)) {}

result_t AdditionalDataFilterService::Match(
    const std::vector<std::pair<std::u16string, std::u16string>>& filters) {
  return Guard([&] {
    ipm::FilterTrace unread(false);
    ipm::FilterMatcher matcher({Environment(), m_productStates}, unread);
    ipm::FilterList list = filters;
    matcher.SetFilters(list);
    return matcher.Match(nullptr) ? qon::sOk : qon::sFalse;
  });
}

}  // namespace bl
