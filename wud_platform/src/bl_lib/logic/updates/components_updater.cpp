#include "components_updater.h"

#include <algorithm>

#include "client_filter.h"
#include "common/product_version_info.h"
#include "common/split_list.h"
#include "platform/tessel/task_manager.h"
#include "qon/sync.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr std::uint32_t kRepair = 0x10000000;

WhichProfiles ToWhichProfiles(std::uint32_t number) {
  return number == kEnabledProfiles ? kEnabledProfiles : kAllProfiles;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ComponentsUpdater, IProductStatesReader, IUpdateHistory>(
        0x215A12B3, Inside<IComponentIdProviders, IUpdaterFilters>());

ComponentsUpdater::ComponentsUpdater(LogicEnvironment& environment,
                                     qon::objptr_t<IProductStatesReader> productStates,
                                     qon::objptr_t<IUpdateHistory> updateHistory)
    : Logic(environment, "ComponentsUpdater"),
      m_productStates(std::move(productStates)),
      m_updateHistory(std::move(updateHistory)) {
  Connect(Signals().OnProductStateChanged, &ComponentsUpdater::OnProductStateChanged);
  Connect(Signals().OnTaskFinished, &ComponentsUpdater::OnTaskFinished);
}

// Without these events the product is updated all the same; only no task is looked after.
result_t ComponentsUpdater::FinalConstruct() {
  qon::TraceFailedResult(Tracer(), "logic\\components_updater", 155, "updater events",
                         SubscribeEvents<product::IUpdateProcessEventsSource>(this));
  return qon::sOk;
}

Connection ComponentsUpdater::ConnectComponentIdProvider(Provider provider) {
  return m_idProviders.Connect(
      [provider = std::move(provider)](std::uint32_t which, std::vector<std::u16string>& ids) {
        for (std::u16string& id : provider(which)) ids.push_back(std::move(id));
      });
}

result_t ComponentsUpdater::GetTaskFilters(std::uint32_t whichProfiles, std::u16string& filters) {
  return Guard([&] {
    std::vector<std::u16string> ids;
    const result_t result = GetComponentIds(whichProfiles, ids);
    if (!qon::QON_SUCCEEDED(result)) return result;
    filters = MakeClientFilter(*this, Tracer()) + u":ComponentID=" + JoinList(ids, u";");
    QON_TRACE(Tracer(), 700) << "Task filters = " << filters
                             << " whichProfiles = " << whichProfiles;
    return qon::sOk;
  });
}

result_t ComponentsUpdater::GetServiceFilters(std::u16string& filters) {
  return Guard([&] {
    filters = MakeClientFilter(*this, Tracer());
    QON_TRACE(Tracer(), 700) << "Service filters = " << filters;
  });
}

result_t ComponentsUpdater::GetComponentIds(std::uint32_t whichProfiles,
                                            std::vector<std::u16string>& ids) {
  return Guard([&] {
    const WhichProfiles which = ToWhichProfiles(whichProfiles);
    std::vector<std::u16string> needed;
    for (ProfileComponents& profile : ReadProfileComponents(which)) {
      std::move(profile.ids.begin(), profile.ids.end(), std::back_inserter(needed));
    }
    if (IsProductComponentNeeded(which)) {
      needed.push_back(LoadProductVersionInfo().record.productCode);
    }
    m_idProviders(whichProfiles, needed);
    std::sort(needed.begin(), needed.end());
    needed.erase(std::unique(needed.begin(), needed.end()), needed.end());
    ids.insert(ids.end(), std::make_move_iterator(needed.begin()),
               std::make_move_iterator(needed.end()));
  });
}

std::vector<ProfileComponents> ComponentsUpdater::ReadProfileComponents(WhichProfiles which) const {
  tessel::cProfileTree product;
  if (!qon::QON_SUCCEEDED(Environment().GetTM().GetProfileInfo(
          tessel::profile::kProduct, product, tessel::ITaskManager::kWithoutSettings))) {
    return {};
  }
  return ListProfileComponents(product, which);
}

bool ComponentsUpdater::IsProductComponentNeeded(WhichProfiles which) const {
  IUpdateHistory::UpdateHistoryValue history{};
  return which != kEnabledProfiles ||
         !qon::QON_SUCCEEDED(m_updateHistory->GetUpdateHistoryValue(history)) ||
         history != IUpdateHistory::UpdateHistoryValue::kNever;
}

result_t ComponentsUpdater::ShouldUpdate() {
  return Guard([&] {
    bool isCorrupted = false;
    m_productStates->IsItemPresent(state_item::kBasesCorrupted, isCorrupted);
    const WhichProfiles which = isCorrupted ? kAllProfiles : kEnabledProfiles;
    std::vector<ProfileComponents> components = ReadProfileComponents(which);
    {
      std::scoped_lock lock(Lock());
      m_profileComponents = std::move(components);
    }
    std::vector<std::u16string> ids;
    GetComponentIds(which, ids);
    ProductSyncDataAccessor data(Environment().Core(), true);
    data.GetData().updateComponentIds = std::move(ids);
  });
}

result_t ComponentsUpdater::IsProductFaulty() { return m_isProductFaulty ? qon::sFalse : qon::sOk; }

void ComponentsUpdater::OnProductStateChanged(const ProductStateChange& change) {
  const bool isCorrupted = change.current.contains(state_item::kBasesCorrupted);
  const bool isMalfunction = change.current.contains(state_item::kTasksMalfunction);
  m_isProductFaulty = isCorrupted || isMalfunction;
  QON_TRACE(Tracer(), 600) << "product state: isBasesCorrupted - " << int{isCorrupted}
                           << " ; isTasksMalfunction - " << int{isMalfunction};
}

result_t ComponentsUpdater::OnUpdateReport(const product::UpdateReport& report) {
  return Guard([&] {
    const std::u16string id = ToUpperAscii(report.component);
    std::vector<std::u16string> dependents;
    {
      std::scoped_lock lock(Lock());
      for (const ProfileComponents& profile : m_profileComponents) {
        if (std::binary_search(profile.ids.begin(), profile.ids.end(), id)) {
          dependents.push_back(profile.profile);
        }
      }
      m_pendingRestarts.insert(dependents.begin(), dependents.end());
    }
    const std::u16string names = dependents.empty() ? u"empty" : JoinList(dependents, u", ");
    QON_TRACE(Tracer(), 600) << "Depended profiles will be restarted later: " << report.component
                             << ": [" << names << "]";
  });
}

void ComponentsUpdater::OnTaskFinished(const tessel::cProfileBase& task) {
  if (task.type != tessel::task_type::kUpdater || IsStopping()) return;
  FireAsync([this] { RestartPendingProfiles(); });
}

void ComponentsUpdater::RestartPendingProfiles() {
  auto profiles = qon::TakeUnder(Lock(), m_pendingRestarts);
  for (const std::u16string& profile : profiles) {
    RetryUntilDone(profile, [this, profile] { return RestartIfMalfunctioning(profile); });
  }
}

result_t ComponentsUpdater::RestartIfMalfunctioning(const std::u16string& profile) {
  tessel::ITaskManager& tasks = Environment().GetTM();
  tessel::cProfileBase info;
  const result_t known = ts_qon::TesselErrorToQonResult(
      tasks.GetProfileInfo(profile, info, tessel::ITaskManager::kWithoutSettings));
  if (known == qon::eNotFound) return qon::sFalse;  // removed by the update
  if (!qon::QON_SUCCEEDED(known) || !(info.state & tessel::kTaskStateMalfunction)) return known;
  QON_TRACE(Tracer(), 600) << "malfunction profile is restarting: " << profile;
  return tasks.SetProfileState(profile, tessel::TaskRequest::kStart, nullptr, kRepair);
}

}  // namespace bl
