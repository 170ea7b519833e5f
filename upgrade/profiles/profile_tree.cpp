#include "profile_tree.h"

#include <algorithm>

#include "platform/qon/settings_manager.h"
#include "platform/windows/text_case.h"
#include "qon/system.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using qon::result_t;
using tessel::cProfileTree;

bool HasName(const cProfileTree& profile, std::u16string_view name) {
  return name.empty() || windows::EqualNoCase(profile.name, name);
}

cProfileTree* FindBelow(cProfileTree& profile, std::u16string_view name) {
  for (cProfileTree& child : profile.children) {
    if (HasName(child, name)) return &child;
  }
  for (cProfileTree& child : profile.children) {
    if (cProfileTree* found = FindBelow(child, name)) return found;
  }
  return nullptr;
}

void KeepFirst(result_t& refusal, result_t next) {
  if (refusal >= 0) refusal = next;
}

}  // namespace

cProfileTree* FindProfile(cProfileTree& tree, std::u16string_view name) {
  return HasName(tree, name) ? &tree : FindBelow(tree, name);
}

qon::RecordRef FindProfileSettings(cProfileTree& tree, std::u16string_view name) {
  const std::u16string text(name);
  const cProfileTree* const profile = FindProfile(tree, name);
  if (!profile) {
    TraceFormatted(nullptr, 500, BL_TRACE_TAG "Failed to find \"%S\" profile", text.c_str());
    return {};
  }
  if (!profile->m_cfg.m_settings) {
    TraceFormatted(nullptr, 500, BL_TRACE_TAG "Failed to retrieve \"%S\" profile settings",
                   text.c_str());
  }
  return profile->m_cfg.m_settings;
}

result_t SetProfileConfigs(tessel::ITaskManager& tasks, const cProfileTree& profile,
                           const std::set<std::u16string>& names) {
  const result_t result = tasks.SetProfileInfo(profile.name, profile.m_cfg);
  if (result < 0) {
    TraceFormatted(nullptr, 300, "Failed to set profile cfg for '%S', err = 0x%x",
                   profile.name.c_str(), result);
  }
  result_t refusal = IsRefused(result) ? result : qon::sOk;
  for (const cProfileTree& child : profile.children) {
    if (names.contains(child.name)) {
      KeepFirst(refusal, SetProfileConfigs(tasks, child, names));
    } else {
      TraceFormatted(nullptr, 700, "Ignoring tessel config for profile %S", child.name.c_str());
    }
  }
  return refusal;
}

result_t SetProfileSchedules(tessel::ITaskManager& tasks, const cProfileTree& profile) {
  const result_t result = tasks.SetProfileInfo(profile.name, profile.m_cfg.schedule);
  if (result < 0) {
    TraceFormatted(nullptr, 300,
                   BL_TRACE_TAG "Failed to set schedule settings for '%S', err = 0x%x",
                   profile.name.c_str(), result);
  }
  result_t refusal = IsRefused(result) ? result : qon::sOk;
  for (const cProfileTree& child : profile.children) {
    KeepFirst(refusal, SetProfileSchedules(tasks, child));
  }
  return refusal;
}

result_t SetQonServicesSettings(const std::vector<ServiceSettings>& services,
                                const std::vector<std::u16string>& leaveOut, ServiceNames* stored) {
  TraceFormatted(nullptr, 700, BL_TRACE_TAG "SetQonServicesSettings start %u",
                 static_cast<std::uint32_t>(services.size()));
  qon::objptr_t<qon::ISettingsManager> manager;
  const result_t found = TryThreeTimes([&] { return qon::GetInterface(ts_qon::GetSL(), manager); });
  if (!qon::QON_SUCCEEDED(found)) {
    TraceFormatted(nullptr, 300, BL_TRACE_TAG "Failed to get service manager 0x%08x", found);
    return found;
  }
  result_t refusal = qon::sOk;
  for (const auto& [service, settings] : services) {
    if (std::find(leaveOut.begin(), leaveOut.end(), service) != leaveOut.end()) continue;
    const result_t result =
        TryThreeTimes([&] { return manager->SetServiceSettings(service, settings); });
    if (qon::QON_SUCCEEDED(result)) {
      if (stored) stored->insert(service);
      TraceFormatted(nullptr, 700, BL_TRACE_TAG "Applied settings to %S", service.c_str());
    } else {
      TraceFormatted(nullptr, 300, BL_TRACE_TAG "Failed to set settings for %S, 0x%08x",
                     service.c_str(), result);
      if (IsRefused(result)) KeepFirst(refusal, result);
    }
  }
  TraceFormatted(nullptr, 700, BL_TRACE_TAG "SetQonServicesSettings end");
  return refusal;
}

}  // namespace bl::upgrade
