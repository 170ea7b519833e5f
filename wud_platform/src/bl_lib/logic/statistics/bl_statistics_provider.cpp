/*
 * Answers a request for statistics by filling its record from the product's current settings; one
 * that is not based on the base settings gets eNotHandled.
 */
#include "bl_statistics_provider.h"

#include "platform/tessel/structure.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<BlStatisticsProvider>(0xA94DD402);

BlStatisticsProvider::BlStatisticsProvider(LogicEnvironment& environment)
    : Logic(environment, nullptr) {
  Connect(Signals().GetStatistics, &BlStatisticsProvider::OnGetStatistics);
}

result_t BlStatisticsProvider::OnGetStatistics(qon::RecordRef request) {
  if (!request.IsBasedOn(tessel::cBLBaseSettings::serid)) return eNotHandled;
  // Kept in a variable so that it lives until the settings are assigned.
  const ProductSyncDataAccessor data(Environment().Core(), false);
  return tessel::Assign(request, data.GetData().GetStateData().Settings());
}

}  // namespace bl
