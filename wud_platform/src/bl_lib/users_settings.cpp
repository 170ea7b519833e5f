/*
 * Describes the product's settings so that two descriptions show what differs between them. The
 * profile tree is flattened to one key for each name, and the keyboard service adds its own. Most
 * details are hashed, while programs stay as single values that may come and go. FindChanges
 * compares two descriptions, and FollowChange moves an old one forward over a change that the
 * product made itself.
 */
#include "users_settings.h"

#include <openssl/evp.h>

#include "common/hips_tree.h"
#include "platform/qon/settings_manager.h"
#include "platform/tessel/records/product_settings.h"
#include "startup_helpers.h"
#include "wud_platform/bl/interfaces/virtual_and_secured_keyboard.h"

namespace bl {
namespace {

using qon::result_t;
using tessel::HipsApplication;
using tessel::RegistryKey;
using tessel::SettingsValue;

// Names of values; programs have others.
constexpr std::u16string_view kSettings = u"";
constexpr std::u16string_view kSwitch = u"*";
constexpr std::uint32_t kRuleOfUser = 2;  // a flag

// SHA-256 fills exactly the 32 bytes reserved here. Two digests are equal when the keys are
// written as the same text.
SettingsValue Digest(const RegistryKey& key) {
  const std::string text = tessel::WriteSettingsFile(key);
  SettingsValue digest{SettingsValue::kBytes, std::vector<std::uint8_t>(32)};
  EVP_Digest(text.data(), text.size(), digest.data.data(), nullptr, EVP_sha256(), nullptr);
  return digest;
}

// They come and go by themselves, with rules.
void SeparatePrograms(tessel::CHipsSettings& settings, RegistryKey& programs) {
  // Each program becomes a value of its own, its name with the id of its group. A move to another
  // group changes that value, while a new or missing program has no counterpart to differ from.
  hips::WalkBelow(settings.applications, [&](const HipsApplication& application) {
    const bool isProgram = !(application.id & HipsApplication::kGroup);
    if (isProgram) programs.SetValue(application.name, SettingsValue::Number(application.parentId));
    return true;
  });
  // This comes after the walk, which needs the tree. Programs left in it would enter the digest,
  // and each new one would look like a change by the user.
  settings.applications = {};
  std::erase_if(settings.rules,
                [](const tessel::HipsRule& rule) { return !(rule.flags & kRuleOfUser); });
}

void DescribeSwitch(const tessel::cCfg& configuration, RegistryKey& described) {
  tessel::cTaskSchedule schedule = configuration.schedule;
  schedule.flags = schedule.needsInternet = 0;  // the product sets these by itself
  const bool isUsers = schedule.mode == tessel::ScheduleMode::kTimetable;
  RegistryKey choices;
  choices.SetValue(u"enabled", SettingsValue::Number(configuration.enabled));
  choices.SetValue(u"mode", SettingsValue::Number(std::uint32_t(schedule.mode)));
  // The times count just for a timetable. In another mode a first run that moves from 1 to 2
  // leaves the digest as it was.
  if (isUsers) WriteRecord(schedule, choices);
  described.SetValue(kSwitch, Digest(choices));
}

void DescribeProfile(const tessel::cProfileTree& profile, RegistryKey& described) {
  DescribeSwitch(profile.m_cfg, described.keys.FindOrAdd(profile.name));
  if (profile.m_cfg.m_settings) {
    DescribeSettings(profile.name, profile.m_cfg.m_settings, described);
  }
  // Children go into the same flat list as their parent, so a profile is found by its name alone,
  // wherever it stands in the tree.
  for (const tessel::cProfileTree& child : profile.children) DescribeProfile(child, described);
}

}  // namespace

result_t DescribeSettings(tessel::ITaskManager& tasks, RegistryKey& described) {
  tessel::cProfileTree product;
  result_t result = tasks.GetProfileInfo(tessel::profile::kProduct, product);
  if (!qon::QON_SUCCEEDED(result)) return result;
  DescribeProfile(product, described);
  qon::anyptr_t keyboards;
  result = AskHost<qon::ISettingsManager>(ts_qon::GetSL(), [&](auto& manager) {
    return manager.GetServiceSettings(kKeyboardService, keyboards);
  });
  if (keyboards) DescribeSettings(kKeyboardService, keyboards, described);
  // A refusal is passed on, but another failure to get the keyboard's settings still leaves a
  // usable description.
  return IsRefused(result) ? result : qon::sOk;
}

void DescribeSettings(std::u16string_view name, qon::RecordRef settings, RegistryKey& described) {
  RegistryKey& own = described.keys.FindOrAdd(name);
  // The changes below are made to a copy, since the record belongs to the caller.
  const qon::anyptr_t copy = settings.Copy();
  if (auto* const product = copy.As<tessel::cBLBaseSettings>()) product->InitMode = 0;
  if (auto* const hips = copy.As<tessel::CHipsSettings>()) SeparatePrograms(*hips, own);
  RegistryKey choices;
  WriteRecord(copy, choices);
  own.SetValue(kSettings, Digest(choices));
}

void FollowChange(const RegistryKey& before, const RegistryKey& after, RegistryKey& described) {
  // The changes are collected before anything is overwritten. A key that already differed keeps
  // its old description, so it still counts as changed later; the others take the new state. Keys
  // that the description lacks are not added.
  const SettingsNames changed = FindChanges(described, before);
  for (const auto& key : after.keys) {
    RegistryKey* const known = described.keys.Find(key->name);
    if (known && !changed.contains(key->name)) CopyKey(*key, *known);
  }
}

SettingsNames FindChanges(const RegistryKey& before, const RegistryKey& now) {
  SettingsNames changed;
  for (const auto& key : before.keys) {
    const RegistryKey* const present = now.keys.Find(key->name);
    if (!present) continue;
    for (const auto& value : key->values) {
      const SettingsValue* const same = present->GetValue(value->name);
      // A value must be on both sides to count, so additions and removals pass unnoticed.
      if (same && *same != *value) changed.insert(key->name);
    }
  }
  return changed;
}

}  // namespace bl
