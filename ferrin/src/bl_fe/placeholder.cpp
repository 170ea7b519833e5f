/*
 * Stands in for a component that has a row but no implementation, so that those who ask for its
 * interfaces get default objects. MakePlaceholder creates it from the row, and QueryInterface
 * answers for the ids which that row lists. FindDefault supplies the default from what the core,
 * the configuration hooks and the registered constructors declare. Other ids go to the base class.
 */
#include "placeholder.h"

#include <algorithm>

#include "configuration_hooks.h"
#include "wud_platform/bl/interfaces/alert_decider.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/interfaces/notification_reporter.h"
#include "wud_platform/bl/interfaces/os_upgrade.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/reboot_counters.h"
#include "wud_platform/bl/interfaces/report_db.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/interfaces/restore_after_windows_refresh.h"
#include "wud_platform/bl/interfaces/updater_filters.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

// Interfaces that the core asks for by itself; those that components need are known from their
// constructors.
const InterfaceDefault kAskedByTheCore[] = {
    DefaultOf<IActiveDisinfectionAlertDecider>(),
    DefaultOf<IAlertDecider>(),
    DefaultOf<IEula>(),
    DefaultOf<ILegacyEventSink>(),
    DefaultOf<INotificationReporter>(),
    DefaultOf<IOsUpgrade>(),
    DefaultOf<IPersistentStorage>(),
    DefaultOf<IRebootCounters>(),
    DefaultOf<IReportDb>(),
    DefaultOf<IResourceSavingTaskManager>(),
    DefaultOf<IRestoreAfterWindowsRefresh>(),
    DefaultOf<IUpdaterFilters>(),
};

// The first match wins: the core's list, then the hooks, then the needs of each constructor. The
// result points into these tables and is not a copy, so they have to outlive its use. Null means
// that nobody has declared the interface.
const InterfaceDefault* FindDefault(qon::InterfaceId id) {
  // It is generic because it searches containers of different types: the array above and the
  // needed list of a constructor.
  const auto find = [id](const auto& defaults) -> const InterfaceDefault* {
    const auto found = std::find_if(std::begin(defaults), std::end(defaults),
                                    [id](const auto& d) { return d.id == id; });
    return found == std::end(defaults) ? nullptr : &*found;
  };
  if (const auto* found = find(kAskedByTheCore)) return found;
  for (const ConfigurationHook& hook : ConfigurationHooks()) {
    if (hook.interface.id == id) return &hook.interface;
  }
  for (auto* constructor = LogicConstructor::First(); constructor;
       constructor = constructor->Next()) {
    if (const auto* found = find(constructor->needed)) return found;
  }
  return nullptr;
}

class Placeholder final : public Logic<> {
 public:
  Placeholder(LogicEnvironment& environment, const LogicRow& row)
      : Logic(environment, row.name), m_row(row) {
    QON_TRACE(Tracer(), 500) << "This component is not built yet";
  }

  qon::result_t QueryInterface(qon::InterfaceId id, void** out) override {
    const auto& ids = m_row.interfaces;
    const bool answers = std::find(ids.begin(), ids.end(), id) != ids.end();
    // An interface that no code of ours has declared cannot be called by anybody.
    const InterfaceDefault* found = answers ? FindDefault(id) : nullptr;
    // Two cases end here: the row does not list the id, or it does but no default is known.
    // Otherwise make() runs for each query, and no object is kept between queries.
    if (!found) return LogicBase::QueryInterface(id, out);
    *out = found->make();
    return qon::sOk;
  }

 private:
  // Only a reference is held, so the row must live at least as long as the component.
  const LogicRow& m_row;
};

}  // namespace

LogicFactory::Instance MakePlaceholder(LogicEnvironment& environment, const LogicRow& row) {
  return AsObject(MakeLogic<Placeholder>(environment, row));
}

}  // namespace bl
