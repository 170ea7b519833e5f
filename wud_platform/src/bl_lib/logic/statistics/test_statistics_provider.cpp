/*
 * Keeps copies of records by type id and assigns them to the requests that OverrideStatistics
 * brings. The map is touched only while a ProductSyncDataAccessor is held. The atomic flag lets
 * requests pass without one as long as nothing is set.
 */
#include "test_statistics_provider.h"

#include "platform/tessel/structure.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<TestStatisticsProvider>(0x78F18E1B, Inside<ITestStatisticsOverride>());

TestStatisticsProvider::TestStatisticsProvider(LogicEnvironment& environment)
    : Logic(environment, "TestStatisticsProvider") {
  Connect(Signals().OverrideStatistics, &TestStatisticsProvider::OnOverrideStatistics);
}

result_t TestStatisticsProvider::SetOverride(qon::RecordRef statistics) {
  if (!statistics) return qon::eInvalidArgument;
  return Guard([&] {
    const ProductSyncDataAccessor data(Environment().Core(), true);
    // The copy is made before the map is touched, so a throw leaves map and flag as they were. A
    // second record of one type replaces the first.
    m_overrides[statistics.Type()->serid] = statistics.Copy();
    m_isActive = true;
    MarkChanged();
  });
}

result_t TestStatisticsProvider::ClearOverrides() {
  return Guard([&] {
    const ProductSyncDataAccessor data(Environment().Core(), true);
    m_overrides.clear();
    m_isActive = false;
    MarkChanged();
  });
}

void TestStatisticsProvider::MarkChanged() {
  Environment().Core()->SyncData()->MarkProductStateChanged();
}

result_t TestStatisticsProvider::OnOverrideStatistics(qon::RecordRef request) {
  if (!m_isActive) return eNotHandled;
  const ProductSyncDataAccessor data(Environment().Core(), false);
  // Asked again, since ClearOverrides may have run before the accessor was held.
  if (!m_isActive || !request) return eNotHandled;
  for (const auto& [id, statistics] : m_overrides) {
    // Ids are tried in ascending order, so of several matching bases the lowest id answers.
    if (request.IsBasedOn(id)) return tessel::Assign(request, statistics, true);
  }
  QON_TRACE(Tracer(), 300) << "No found overrided statistics for IID=" << request.Type()->serid;
  return eNotHandled;
}

}  // namespace bl
