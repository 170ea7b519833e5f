#include "upgrade/hips_repair.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "common/hips_consistency.h"
#include "common/hips_tree.h"
#include "platform/product/application_control.h"
#include "platform/tessel/records/parental_control.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "upgrade/profiles/profile_tree.h"
#include "wud_platform/bl/interfaces/hips_settings_customizer.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using qon::result_t;
using tessel::CHipsSettings;
using tessel::HipsApplication;

constexpr const char* kSource = "include\\HIPS/structs/helpers/settings_helpers";

constexpr std::uint32_t kUnknown = HipsApplication::kGroup - 1;  // what nobody has an id for

using IdMap = std::unordered_map<std::uint64_t, std::uint64_t>;  // new ids by the old ones

struct Renumbering {
  IdMap newIds;
  bool hasChanged = false;
  bool isDone = false;
};

result_t Traced(std::uint32_t line, const char* call, result_t result) {
  return qon::TraceFailedResult(ModuleTracer().Get(), kSource, line, call, result);
}

// Null where there is none.
qon::objptr_t<product::IApplicationManager> FindApplicationManager() {
  qon::objptr_t<product::IApplicationManager> manager;
  TryThreeTimes([&] { return qon::GetInterface(ts_qon::GetSL(), manager); });
  return manager;
}

// Groups and what else has no file of its own keep their ids.
bool IsProgram(const HipsApplication& application) {
  return !(application.id & HipsApplication::kGroup);
}
// A program that stands for several others.
bool IsSet(const HipsApplication& application) { return application.flags & 1u << 21; }

template <class Visit>
void ForEachProgram(HipsApplication& root, Visit&& visit) {
  hips::WalkBelow(root, [&](HipsApplication& application) {
    if (IsProgram(application)) visit(application);
    return true;
  });
}

// Asks for all ids before the first one changes: an old id may be another program's new one.
template <class Ask>
result_t AskForIds(CHipsSettings& settings, std::vector<std::uint32_t>& ids, const Ask& ask) {
  ids.clear();
  result_t result = qon::sOk;
  ForEachProgram(settings.applications, [&](const HipsApplication& application) {
    if (IsSet(application) || result != qon::sOk) return;
    std::uint32_t& id = ids.emplace_back();
    result = TryThreeTimes([&] { return ask(application.name, id); });
  });
  return result;
}

result_t AskForIds(CHipsSettings& settings, std::vector<std::uint32_t>& ids,
                   product::IApplicationManager& manager) {
  return AskForIds(settings, ids, [&](const std::u16string& name, std::uint32_t& id) {
    return Traced(71,
                  "details::GetApplicationId(applicationManager, app->m_sName, newApplicationId)",
                  manager.GetApplicationId(name, id));
  });
}

// Damaged settings may give two programs one id, of which one is right.
bool HasOtherIds(CHipsSettings& settings, const std::vector<std::uint32_t>& ids) {
  std::vector<std::uint32_t> present;
  ForEachProgram(settings.applications, [&](const HipsApplication& application) {
    if (!IsSet(application)) present.push_back(application.id);
  });
  return present != ids;
}

void Replace(std::uint32_t& id, const IdMap& newIds) {
  const auto found = newIds.find(id);
  if (found != newIds.end()) id = static_cast<std::uint32_t>(found->second);
}

// Older versions have left the maker's programs twice in the settings, and the user may have moved
// either. The second gets an id that no program has, and the rules for it become the first one's:
// the merge with the database sees which place is the user's, and leaves one.
Renumbering Renumber(CHipsSettings& settings, const std::vector<std::uint32_t>& ids) {
  Renumbering result{.hasChanged = HasOtherIds(settings, ids)};
  IdMap& newIds = result.newIds;
  auto next = ids.begin();
  std::unordered_set<std::uint32_t> given;
  std::uint32_t spareId = hips::kOwnNode;
  ForEachProgram(settings.applications, [&](HipsApplication& application) {
    if (IsSet(application)) return;
    const std::uint32_t id = *next++;
    newIds[application.id] = id;
    application.id = id == kUnknown || given.insert(id).second ? id : --spareId;
    for (HipsApplication& child : application.children) child.parentId = application.id;
  });
  ForEachProgram(settings.applications, [&](HipsApplication& application) {
    if (!IsSet(application)) return;
    for (std::uint32_t& member : application.memberIds) Replace(member, newIds);
  });
  for (tessel::HipsRule& rule : settings.rules) Replace(rule.applicationId, newIds);
  for (tessel::HipsRule& rule : settings.defaultRules) Replace(rule.applicationId, newIds);
  return result;
}

// 1 when all ids were right. After a failure `done` tells what has changed all the same.
result_t CoordinateAppIdsWithProcmon(CHipsSettings& settings, Forget forget, Renumbering& done) {
  qon::objptr_t<product::IApplicationManager> manager;
  result_t result = Traced(58, "qon::GetInterface(locator, applicationManager.Ref())",
                           qon::GetInterface(ts_qon::GetSL(), manager));
  if (!qon::QON_SUCCEEDED(result)) return result;
  std::vector<std::uint32_t> ids;
  result = AskForIds(settings, ids, *manager);
  if (result != qon::sOk) return result;
  result_t removed = qon::sOk;
  if (forget == Forget::kIfIdsDiffer && HasOtherIds(settings, ids)) {
    removed =
        Traced(118, "applicationManager->RemoveApplications()", manager->RemoveApplications());
    // It may have forgotten the ids as well, and give others from now on.
    if (removed == qon::sOk) result = AskForIds(settings, ids, *manager);
    if (result != qon::sOk) return result;
  }
  done = Renumber(settings, ids);
  done.isDone = true;
  FixHipsSettingsConsistency(settings);
  if (removed != qon::sOk) return removed;
  const auto storage = qon::TryGetInterface<product::IProcessMonitorStorage>(ts_qon::GetSL());
  result = Traced(123, "app_ctrl::SetProcessMonitorStorageInitialized(locator)",
                  storage ? storage->SetInitialized() : qon::eNotFound);
  if (result != qon::sOk) return result;
  return done.hasChanged ? qon::sOk : qon::sFalse;
}

// Programs that the settings don't know any more are left out. Some may have their new ids: the
// other settings could not be stored, and all begins anew.
void Follow(std::vector<tessel::cParCtlApplication>& applications, const IdMap& newIds) {
  std::unordered_set<std::uint64_t> known;
  for (const auto& [oldId, newId] : newIds) known.insert(newId);
  std::erase_if(applications, [&](tessel::cParCtlApplication& application) {
    const auto found = newIds.find(application.id);
    if (found == newIds.end() && known.contains(application.id)) return false;
    if (found == newIds.end()) {
      TraceFormatted(nullptr, 700, BL_TRACE_TAG "Not found entry for app id: %llu", application.id);
      return true;
    }
    TraceFormatted(nullptr, 700, BL_TRACE_TAG "Fixing app id %llu->%llu", found->first,
                   found->second);
    application.id = found->second;
    return false;
  });
}

template <class Visit>
void ForEachUser(qon::RecordRef parentalControl, const Visit& visit) {
  const auto* const settings = parentalControl.As<tessel::cPerUserSettings>();
  if (!settings) return;
  for (const tessel::cUserSettings& user : settings->users) {
    auto* const own = user.settings.As<tessel::cParCtlUserSettings>();
    const bool isUser = !user.sid.empty() && !user.sid.starts_with(u'.');
    if (isUser && own) visit(own->applications.entries);
  }
}

void CoordinateHipsAppIdsWithParCtl(const IdMap& newIds, qon::RecordRef parentalControl) {
  TraceFormatted(nullptr, 600, BL_TRACE_TAG "Coordinate hips app IDs with parental control");
  ForEachUser(parentalControl, [&](auto& applications) { Follow(applications, newIds); });
  TraceFormatted(nullptr, 600, BL_TRACE_TAG "Coordinate hips appids with parental control OK");
}

}  // namespace

result_t TakeAppIdsFromProcmon(CHipsSettings& settings) {
  const auto manager = FindApplicationManager();
  if (!manager) return qon::sFalse;
  std::vector<std::uint32_t> ids;
  const result_t result =
      AskForIds(settings, ids, [&](const std::u16string& name, std::uint32_t& id) {
        const result_t answer = manager->GetApplicationId(name, id);
        if (answer == qon::eNotFound) id = kUnknown;
        return answer == qon::eNotFound ? qon::sOk : answer;
      });
  if (result != qon::sOk) return result;
  Renumber(settings, ids);
  hips::RemoveBelow(settings.applications,
                    [](const HipsApplication& application) { return application.id == kUnknown; });
  return result;
}

bool HasAppIdsOfProcmon(CHipsSettings& settings) {
  const auto manager = FindApplicationManager();
  std::vector<std::uint32_t> ids;
  return !manager || AskForIds(settings, ids, *manager) != qon::sOk || !HasOtherIds(settings, ids);
}

result_t RepairHipsSettings(CHipsSettings& settings, qon::RecordRef parentalControl,
                            Forget forget) {
  Renumbering done;
  const result_t result = CoordinateAppIdsWithProcmon(settings, forget, done);
  if (result < 0) {
    TraceFormatted(nullptr, 300, BL_TRACE_TAG "Failed to repair Hips settings, %terr", result);
  } else if (result == qon::sFalse) {
    TraceFormatted(nullptr, 600, BL_TRACE_TAG "Hips settings repair didn't find any problems");
  }
  if (done.hasChanged) {
    TraceFormatted(nullptr, 600,
                   BL_TRACE_TAG "Updating ParCtl settings after Hips settings repair");
    CoordinateHipsAppIdsWithParCtl(done.newIds, parentalControl);
    TraceFormatted(nullptr, 600, BL_TRACE_TAG "Coordinate Hips app IDs with procmon done.");
  }
  if (!done.isDone && IsRefused(result)) return result;
  return done.hasChanged ? qon::sOk : qon::sFalse;
}

// It has no id to be found by.
const qon::TypeRecord& NamedProgram::Type() {
  static const qon::TypeRecord type = qon::detail::MakeTypeRecord<NamedProgram>();
  return type;
}

NamedPrograms NameLimitedPrograms(qon::RecordRef parentalControl, CHipsSettings& settings,
                                  const NamedPrograms& known) {
  std::unordered_map<std::uint64_t, std::u16string> names;
  for (const auto& [id, name] : known) names.emplace(id, name);
  ForEachProgram(settings.applications, [&](const HipsApplication& application) {
    names.emplace(application.id, IsSet(application) ? std::u16string() : application.name);
  });
  NamedPrograms limited;
  ForEachUser(parentalControl, [&](const auto& applications) {
    for (const tessel::cParCtlApplication& application : applications) {
      if (auto found = names.extract(application.id)) {
        limited.push_back({found.key(), std::move(found.mapped())});
      }
    }
  });
  return limited;
}

result_t TakeAppIdsFromProcmon(NamedPrograms& limited, qon::RecordRef parentalControl) {
  const auto manager = FindApplicationManager();
  if (!manager) return limited.empty() ? qon::sFalse : qon::eNotReady;
  IdMap newIds;
  NamedPrograms renumbered;
  for (const NamedProgram& program : limited) {
    std::uint32_t id = 0;
    const result_t result =
        program.name.empty() ? qon::eNotFound : manager->GetApplicationId(program.name, id);
    if (IsRefused(result)) return result;
    renumbered.push_back({result == qon::sOk ? id : program.id, program.name});
    newIds[program.id] = renumbered.back().id;
  }
  if (renumbered == limited) return qon::sFalse;
  CoordinateHipsAppIdsWithParCtl(newIds, parentalControl);
  limited = std::move(renumbered);
  return qon::sOk;
}

void CoordinateAppIdsWithProcmonForProfiles(tessel::cProfileTree& profiles) {
  TraceFormatted(nullptr, 600, BL_TRACE_TAG "Coordinate app IDs with procmon");
  auto* const hips = FindProfileSettings(profiles, tessel::profile::kHips).As<CHipsSettings>();
  const auto parentalControl = FindProfileSettings(profiles, tessel::profile::kParentalControl);
  if (hips) RepairHipsSettings(*hips, parentalControl);
}

void CustomizeHipsSettings(tessel::cProfileTree& profiles) {
  const auto settings = FindProfileSettings(profiles, tessel::profile::kHips);
  qon::objptr_t<IHipsSettingsCustomizer> customizer;
  const result_t found = Traced(34, "qon::GetInterface(ts_qon::GetSL(), customizer.Ref())",
                                qon::GetInterface(ts_qon::GetSL(), customizer));
  if (qon::QON_SUCCEEDED(found)) customizer->MergeSettingsWithDatabase(settings);
}

}  // namespace bl::upgrade
