#include "profile_changes.h"

#include <algorithm>
#include <string_view>

#include "platform/tessel/structure.h"

namespace bl {
namespace {

// Passwords, and the names that users have here or elsewhere.
bool IsPrivate(std::string_view path) {
  constexpr std::string_view kPrivate[] = {"assword", "accountName", "ProxyUser"};
  return std::ranges::any_of(
      kPrivate, [path](std::string_view name) { return path.find(name) != path.npos; });
}

std::vector<SettingsChange> CompareTaskSettings(const qon::anyptr_t& old,
                                                const qon::anyptr_t& now) {
  std::vector<SettingsChange> changes;
  if (tessel::IsEqual(old, now)) return changes;
  if (old && now) CompareSettings("settings", old, now, changes);
  if (changes.empty()) changes.push_back({"settings", {}, {}});
  for (SettingsChange& change : changes) {
    if (IsPrivate(change.path)) change.oldValue = change.newValue = {};
  }
  return changes;
}

}  // namespace

std::vector<SettingsChange> GetProfileChanges(const tessel::cCfg& old, const tessel::cCfg& now) {
  std::vector<SettingsChange> changes;
  const auto add = [&changes](const char* name, const auto& from, const auto& to) {
    if (from != to) changes.push_back({name, from, to});
    return from != to;
  };
  add("enabled", old.enabled != 0, now.enabled != 0);
  add("level", static_cast<std::uint32_t>(old.level), static_cast<std::uint32_t>(now.level));
  const auto number = [](auto value) { return static_cast<std::uint32_t>(value); };
  if (!add("schedule_mode", number(old.schedule.mode), number(now.schedule.mode))) {
    add("schedule_type", number(old.schedule.type), number(now.schedule.type));
  }
  if (old.runAs != now.runAs) changes.push_back({"runas", {}, {}});
  tessel::cTaskSchedule times = now.schedule;
  times.mode = old.schedule.mode;
  times.type = old.schedule.type;
  if (!tessel::IsEqual(old.schedule, times)) changes.push_back({"smode", {}, {}});

  for (SettingsChange& change : CompareTaskSettings(old.m_settings, now.m_settings)) {
    changes.push_back(std::move(change));
  }
  return changes;
}

}  // namespace bl
