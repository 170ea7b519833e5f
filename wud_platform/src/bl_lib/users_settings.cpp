#include "users_settings.h"

#include <openssl/evp.h>

#include <unordered_map>

#include "common/hips_tree.h"
#include "platform/qon/settings_manager.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/records/product_settings.h"
#include "qon/system.h"
#include "wud_platform/bl/interfaces/virtual_and_secured_keyboard.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

using qon::result_t;
using tessel::HipsApplication;
using tessel::RegistryKey;
using tessel::SettingsValue;

constexpr std::u16string_view kAll = u"";  // a value's name; programs have others

SettingsValue Digest(const RegistryKey& key) {
  const std::string text = tessel::WriteSettingsFile(key);
  SettingsValue digest{SettingsValue::kBytes, std::vector<std::uint8_t>(32)};
  EVP_Digest(text.data(), text.size(), digest.data.data(), nullptr, EVP_sha256(), nullptr);
  return digest;
}

// The groups of programs stand alone, as programs come and go by themselves.
void DescribeHips(const tessel::CHipsSettings& settings, RegistryKey& choices, RegistryKey& own) {
  constexpr std::uint32_t kRuleOfUser = 2;
  tessel::CHipsSettings users;
  users.numbersBlock = settings.numbersBlock;
  users.option1 = settings.option1;
  users.option2 = settings.option2;
  users.option3 = settings.option3;
  users.option8 = settings.option8;
  users.option9 = settings.option9;
  users.option10 = settings.option10;
  users.option11 = settings.option11;
  users.option12 = settings.option12;
  users.option18 = settings.option18;
  users.option19 = settings.option19;
  users.option21 = settings.option21;
  users.option22 = settings.option22;
  std::unordered_map<std::uint32_t, std::u16string> names;
  hips::WalkBelow(settings.applications, [&](const HipsApplication& application) {
    names[application.id] = application.name;
    const bool isProgram = !(application.id & HipsApplication::kGroup);
    if (isProgram && !application.name.empty()) {
      own.SetValue(application.name, SettingsValue::Text(names[application.parentId]));
    }
    return true;
  });
  for (tessel::HipsRule rule : settings.rules) {
    if (!(rule.flags & kRuleOfUser)) continue;
    users.textBlock.text1 += names[std::exchange(rule.applicationId, 0)] + u'\n';
    users.rules.push_back(rule);
  }
  WriteRecord(users, choices);
}

void DescribeRecord(qon::RecordRef settings, RegistryKey& choices, RegistryKey& own) {
  if (const auto* const hips = settings.As<tessel::CHipsSettings>()) {
    return DescribeHips(*hips, choices, own);
  }
  const qon::anyptr_t copy = settings.Copy();
  if (auto* const product = copy.As<tessel::cBLBaseSettings>()) product->InitMode = 0;
  if (const auto* const parentalControl = copy.As<tessel::cParCtlSettings>()) {
    for (const tessel::cUserSettings& user : parentalControl->users) {
      auto* const limits = user.settings.As<tessel::cParCtlUserSettings>();
      if (!limits) continue;
      for (auto& application : limits->applications.entries) application.id = 0;
    }
  }
  WriteRecord(copy, choices);
}

void DescribeProfile(const tessel::cProfileTree& profile, RegistryKey& described) {
  RegistryKey& own = described.keys.FindOrAdd(profile.name);
  RegistryKey choices;
  choices.SetValue(u"enabled", SettingsValue::Number(profile.m_cfg.enabled));
  tessel::cTaskSchedule schedule = profile.m_cfg.schedule;
  schedule.flags = schedule.needsInternet = 0;  // the product sets these by itself
  WriteRecord(schedule, choices.Create(u"schedule"));
  if (const qon::RecordRef settings = profile.m_cfg.m_settings) {
    DescribeRecord(settings, choices.Create(u"settings"), own);
  }
  own.SetValue(kAll, Digest(choices));
  for (const tessel::cProfileTree& child : profile.children) DescribeProfile(child, described);
}

}  // namespace

result_t DescribeSettings(tessel::ITaskManager& tasks, RegistryKey& described) {
  tessel::cProfileTree product;
  result_t result =
      TryThreeTimes([&] { return tasks.GetProfileInfo(tessel::profile::kProduct, product); });
  if (!qon::QON_SUCCEEDED(result)) return result;
  DescribeProfile(product, described);
  qon::anyptr_t keyboards;
  result = TryThreeTimes([&] {
    return qon::GetInterface<qon::ISettingsManager>(ts_qon::GetSL())
        ->GetServiceSettings(kKeyboardService, keyboards);
  });
  if (keyboards) DescribeSettings(kKeyboardService, keyboards, described);
  return IsRefused(result) ? result : qon::sOk;
}

void DescribeSettings(std::u16string_view name, qon::RecordRef settings, RegistryKey& described) {
  RegistryKey choices;
  WriteRecord(settings, choices);
  described.keys.FindOrAdd(name).SetValue(kAll, Digest(choices));
}

void MarkAsChanged(const SettingsNames& names, RegistryKey& described) {
  for (const std::u16string& name : names) described.keys.FindOrAdd(name).SetValue(kAll, {});
}

SettingsNames FindChanges(const RegistryKey& before, const RegistryKey& now) {
  SettingsNames changed;
  for (const auto& key : before.keys) {
    const RegistryKey* const present = now.keys.Find(key->name);
    if (!present) continue;
    for (const auto& value : key->values) {
      const SettingsValue* const same = present->GetValue(value->name);
      if (same && *same != *value) changed.insert(key->name);
    }
  }
  return changed;
}

}  // namespace bl
