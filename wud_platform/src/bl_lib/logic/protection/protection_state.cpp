#include "protection_state.h"

#include "platform/tessel/task_manager.h"
#include "qon/sync.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/notification_ids.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

using tessel::cProfileTree;
using namespace state_item;

constexpr std::string_view kAllItems[] = {
    kProtectionNotInstalled,    kProtectionSafeMode,    kProtectionDisabled,
    kProtectionNotRunning,      kTasksMalfunction,      kHighRiskTasksNotRunning,
    kTasksNotRunning,           kHighRiskTasksDisabled, kTasksDisabled,
    kNotImportantTasksDisabled, kTasksDisabledByPolicy};

// The place of a field among all of a record, where those of inner records count one by one. False
// when it is not there; `position` is the number of fields then.
bool FindField(const qon::TypeRecord& type, std::string_view name, std::size_t& position) {
  for (const qon::Field& field : type.fields) {
    if (field.type->record) {
      if (FindField(field.type->record(), name, position)) return true;
    } else {
      if (name == field.name) return true;
      ++position;
    }
  }
  return false;
}

bool IsEnabledLockedByPolicy(const tessel::cCfg& settings) {
  static const std::size_t position = [] {
    std::size_t found = 0;
    return FindField(tessel::cCfg::Type(), "enabled", found) ? found : ~std::size_t{0};
  }();
  const std::size_t word = position / 32;
  return word < settings.policyLocks.size() && settings.policyLocks[word] >> position % 32 & 1;
}

bool IsActive(const cProfileTree& task) { return task.state & tessel::kTaskStateActive; }

// The items that follow from the profiles at one moment.
class Examination {
 public:
  Examination(IProtectionTaskFilter* filter, std::vector<std::string> notImportantTasks)
      : m_filter(filter), m_notImportantTasks(std::move(notImportantTasks)) {}

  void ExamineProtection(const cProfileTree& protection, bool isInterceptorAvailable) {
    m_items.insert(kProtectionNotInstalled);
    bool isAnyActive = false;
    ForEachTask(protection, [&](const cProfileTree& task) {
      isAnyActive |= IsActive(task);
      m_items.erase(kProtectionNotInstalled);
      ExamineTask(task, protection.m_cfg.enabled);
    });
    if (!isInterceptorAvailable) m_items.insert(kProtectionSafeMode);
    if (!Has(kProtectionSafeMode) && !Has(kProtectionNotInstalled)) {
      if (!protection.m_cfg.enabled) {
        m_items.insert(kProtectionDisabled);
      } else if (!isAnyActive) {
        m_items.insert(kProtectionNotRunning);
      } else {
        m_isRunning = protection.state == tessel::kTaskRunning ||
                      protection.state == tessel::kTaskRunningFaulty;
      }
    }
    KeepTheMostTelling();
  }

  bool Has(std::string_view item) const { return m_items.contains(item); }
  bool IsRunning() const { return m_isRunning; }

 private:
  template <class Examine>
  static void ForEachTask(const cProfileTree& group, Examine examine) {
    for (const cProfileTree& task : group.children) {
      if (task.isMonitoring && task.flags == 0) examine(task);
    }
  }

  void ExamineTask(const cProfileTree& task, bool isParentEnabled) {
    if (!task.m_cfg.enabled || !isParentEnabled) return ExamineDisabled(task);
    if (!IsActive(task)) return ExamineNotRunning(task);
    if (task.state & tessel::kTaskStateMalfunction) {
      ForEachTask(task, [&](const cProfileTree& child) { ExamineTask(child, true); });
    }
  }

  void ExamineNotRunning(const cProfileTree& task) {
    const std::string name = qon::ToUtf8(task.name);
    if (m_filter && !m_filter->IsNotRunningReported(name)) return;
    if (task.state == tessel::kTaskFailed) {
      m_items.insert(kTasksMalfunction);
    } else if (IsHighRisk(name)) {
      m_items.insert(IsFileMonitoring(name) ? kHighRiskTasksNotRunning : kTasksNotRunning);
    }
  }

  void ExamineDisabled(const cProfileTree& task) {
    const std::string name = qon::ToUtf8(task.name);
    if (m_filter && !m_filter->IsDisabledReported(name)) return;
    if (!IsHighRisk(name)) {
      m_items.insert(kNotImportantTasksDisabled);
      return;
    }
    m_items.insert(IsFileMonitoring(name) ? kHighRiskTasksDisabled : kTasksDisabled);
    if (!task.m_cfg.enabled && IsEnabledLockedByPolicy(task.m_cfg)) {
      m_items.insert(kTasksDisabledByPolicy);
    }
  }

  static bool IsFileMonitoring(std::string_view name) {
    return name == tessel::profile::kFileMonitoring;
  }
  bool IsHighRisk(const std::string& name) const {
    const auto end = m_notImportantTasks.end();
    return IsFileMonitoring(name) || std::find(m_notImportantTasks.begin(), end, name) == end;
  }

  void KeepTheMostTelling() {
    if (Has(kProtectionSafeMode) || Has(kProtectionNotRunning) || Has(kProtectionDisabled) ||
        Has(kProtectionNotInstalled)) {
      for (std::string_view item : {kTasksDisabled, kHighRiskTasksNotRunning, kTasksNotRunning,
                                    kHighRiskTasksDisabled, kNotImportantTasksDisabled}) {
        m_items.erase(item);
      }
    }
    KeepFirst({kTasksMalfunction, kHighRiskTasksNotRunning, kTasksNotRunning});
    KeepFirst({kHighRiskTasksDisabled, kHighRiskTasksNotRunning, kTasksNotRunning});
    KeepFirst({kHighRiskTasksDisabled, kTasksDisabled, kNotImportantTasksDisabled});
  }

  void KeepFirst(std::initializer_list<std::string_view> chain) {
    bool isFound = false;
    for (std::string_view item : chain) {
      if (isFound) m_items.erase(item);
      isFound = isFound || Has(item);
    }
  }

  IProtectionTaskFilter* const m_filter;
  const std::vector<std::string> m_notImportantTasks;
  std::set<std::string_view> m_items;
  bool m_isRunning = false;
};

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ProtectionState, ILegacyEventSink, IProductStates, Optional<IProtectionTaskFilter>>(
        0x4DDB0CA9, Inside<INotImportantTasks, INotImportantTasksRegistrar>());

ProtectionState::ProtectionState(LogicEnvironment& environment,
                                 const qon::objptr_t<ILegacyEventSink>& eventSink,
                                 const qon::objptr_t<IProductStates>& productStates,
                                 const qon::objptr_t<IProtectionTaskFilter>& taskFilter)
    : Logic(environment, "ProtectionState"),
      m_eventSink(eventSink),
      m_productStates(productStates),
      m_taskFilter(taskFilter) {
  qon::Check(bool(m_eventSink), "protection_state", 34);
  Connect(Signals().OnStartup, &ProtectionState::OnStartup);
  Connect(Signals().OnTaskChanged, &ProtectionState::OnTaskEvent);
  Connect(Signals().OnTaskStateChanged, &ProtectionState::OnTaskEvent);
}

result_t ProtectionState::IsInterceptorAvailable() {
  bool isAvailable = false;
  const result_t result = Guard([&] { isAvailable = IsVarnAvailable(); });
  return qon::QON_SUCCEEDED(result) ? isAvailable : result;
}

bool ProtectionState::IsNotImportantTask(const std::string& name) {
  std::scoped_lock lock(Lock());
  const auto end = m_notImportantTasks.end();
  return std::find(m_notImportantTasks.begin(), end, name) != end;
}

result_t ProtectionState::GetNotImportantTasks(std::vector<std::string>& names) {
  std::scoped_lock lock(Lock());
  names = m_notImportantTasks;
  return qon::sOk;
}

result_t ProtectionState::AddNotImportantTask(const std::string& name) {
  std::scoped_lock lock(Lock());
  m_notImportantTasks.push_back(name);
  return qon::sOk;
}

void ProtectionState::OnTaskEvent(const tessel::cProfileBase& task) {
  if (IsOrdinaryProfile(task) || task.name == tessel::profile::kProtection) m_update.Take();
}

result_t ProtectionState::UpdateProtectionState() {
  QON_TRACE(Tracer(), 600) << "UpdateProtectionState begin";
  const std::uint64_t turn = ++m_lastTurn;
  cProfileTree protection;
  const result_t result = Environment().GetTM().GetProfileInfo(
      tessel::profile::kProtection, protection, tessel::ITaskManager::kWithoutSettings);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to get protection profile";
    return result;
  }
  // Tasks that end with the product are no news. Asked after they were read, or it could come too
  // early.
  if (IsStopping()) return qon::sFalse;
  if (UpdateItems(protection, turn)) m_eventSink->Process(eNtfRTPTaskOnOff, protection);
  QON_TRACE(Tracer(), 600) << "UpdateProtectionState done";
  return qon::sOk;
}

bool ProtectionState::UpdateItems(const cProfileTree& protection, std::uint64_t turn) {
  Examination examination(m_taskFilter.Get(), qon::CopyUnder(Lock(), m_notImportantTasks));
  examination.ExamineProtection(protection, IsVarnAvailable());

  ProductStateWriterGuard writer(m_productStates.Get());
  if (turn < m_shownTurn) return false;
  m_shownTurn = turn;
  for (std::string_view item : kAllItems) {
    examination.Has(item) ? writer->AddItem(item, NotifyIfNew) : writer->RemoveItem(item);
  }
  return !std::exchange(m_isRunning, examination.IsRunning()) && examination.IsRunning();
}

}  // namespace bl
