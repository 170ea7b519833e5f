#include "product_finishing.h"

#include <unordered_map>

#include "platform/tessel/structure.h"
#include "qon/exception.h"
#include "wud_platform/bl/logic_accessories.h"
#include "wud_platform/bl/text_scanner.h"

namespace bl::upgrade {
namespace {

using tessel::cNotificationSettings;
using tessel::cProfileTree;

bool IsGuard(const cProfileTree& profile) { return profile.isMonitoring && profile.flags == 0; }

// Whether the product is controlled from its user interface.
bool IsGuiController() {
  constexpr std::uint32_t kGuiController = 16;
  const auto environment = qon::TryGetInterface<qon::IEnvironment>(ts_qon::GetSL());
  if (!environment) return false;
  return ParseUnsigned(ExpandEnvironmentVars(*environment, u"%GuiController%")) & kGuiController;
}

template <class Entry, class Visit>
void ForEachEntry(Entry& root, const Visit& visit) {
  if (root.eventId != 0) visit(root);
  for (auto& child : root.children) ForEachEntry(child, visit);
}

std::uint32_t KeyOf(const cNotificationSettings& entry) {
  return entry.subId << 16 | entry.eventId;
}

void TakeValues(cNotificationSettings& target, const cNotificationSettings& source) {
  target.m_bTray = source.m_bTray;
  target.m_bSound = source.m_bSound;
  target.value24 = source.value24;
  target.value28 = source.value28;
}

}  // namespace

// After a guard that stays on, its later siblings are left as they are.
bool ClearGroupProfileStates(cProfileTree& profile) {
  if (profile.children.empty()) return false;
  bool hasGuards = false;
  bool hasChanged = false;
  for (cProfileTree& child : profile.children) {
    if (!IsGuard(child)) continue;
    hasGuards = true;
    hasChanged |= ClearGroupProfileStates(child);
    if (child.m_cfg.enabled) return hasChanged;
  }
  const bool isProtection = profile.name == tessel::profile::kProtection;
  if (!profile.m_cfg.enabled || (isProtection && !hasGuards)) return hasChanged;
  profile.m_cfg.enabled = 0;
  return true;
}

bool RefreshTaskSettingsVersions(cProfileTree& profile) {
  bool hasChanged = false;
  if (auto* const settings = profile.m_cfg.m_settings.As<tessel::cTaskSettings>()) {
    const auto fresh = tessel::CreateStructure(profile.m_cfg.m_settings.Type()->serid);
    const auto* const defaults = fresh.As<tessel::cTaskSettings>();
    hasChanged = defaults && defaults->version != settings->version;
    if (hasChanged) settings->version = defaults->version;
  }
  for (cProfileTree& child : profile.children) hasChanged |= RefreshTaskSettingsVersions(child);
  return hasChanged;
}

void HandOverProfiles(const cProfileTree& profile, tessel::ITaskManager& tasks) {
  for (const cProfileTree& child : profile.children) {
    const tessel::cCfg& configuration = child.m_cfg;
    if (configuration.level != tessel::kSettingsCustom) {
      tasks.SetSettingsByLevel(child.name, configuration.level, false, configuration.m_settings);
    }
    HandOverProfiles(child, tasks);
  }
}

qon::result_t FinishProductProfileSettings(cProfileTree& product, tessel::ITaskManager& tasks,
                                           CopyMode mode) {
  auto* const settings = product.m_cfg.m_settings.As<tessel::cBLBaseSettings>();
  if (!settings) return qon::sOk;
  tessel::cProductSettings running;
  const qon::result_t result = tasks.GetProfileInfo(tessel::profile::kProduct, running);
  if (result < 0) return result;
  CopyBaseSettingsFields(*settings, running, mode, IsGuiController());
  MergeNumberedEntries(settings->m_NotificationSettings, running.m_NotificationSettings);
  return qon::sOk;
}

void MergeNumberedEntries(cNotificationSettings& upgraded, const cNotificationSettings& running) {
  std::unordered_map<std::uint32_t, const cNotificationSettings*> known;
  ForEachEntry(std::as_const(upgraded),
               [&](const cNotificationSettings& entry) { known[KeyOf(entry)] = &entry; });
  cNotificationSettings merged = running;
  ForEachEntry(merged, [&](cNotificationSettings& entry) {
    const auto found = known.find(KeyOf(entry));
    if (found != known.end()) TakeValues(entry, *found->second);
  });
  TakeValues(merged, upgraded);
  upgraded = std::move(merged);
}

}  // namespace bl::upgrade
