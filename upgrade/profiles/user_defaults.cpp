#include "user_defaults.h"

#include <algorithm>

#include "platform/qon/accounts.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/records/web_toolbar.h"
#include "profile_tree.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "upgrade/profile_context.h"
#include "wud_platform/bl/settings_structures.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

// Of the settings that the profile keeps for each user; 0 when nobody knows.
qon::SerialId UserSettingsType(const qon::anyptr_t& container) {
  if (container.As<tessel::cParCtlSettings>()) return tessel::cParCtlUserSettings::serid;
  if (container.As<tessel::cWebToolBarSettings>()) return tessel::cWebToolBarUserSettings::serid;
  for (const auto& user : container.As<tessel::cPerUserSettings>()->users) {
    if (user.settings) return user.settings.Type()->serid;
  }
  return 0;
}

result_t ListUserAccounts(std::vector<std::u16string>& names) {
  qon::objptr_t<qon::IUserAccountInfo> accounts;
  const result_t result = qon::GetInterface(ts_qon::GetSL(), accounts);
  return qon::QON_SUCCEEDED(result) ? accounts->GetAccounts(names) : result;
}

// The current key's children are the users' settings. As elements of a list they have numbers for
// names and hold the user's.
result_t ListUsers(IUpgradeContext& settings, std::vector<std::u16string>& users) {
  result_t result = settings.ListChildren(users);
  std::uint32_t count = 0;
  if (result >= 0) result = settings.BeginElements(count);
  for (std::uint32_t i = 0; result >= 0 && i < count; ++i) {
    SettingsValue name;
    if (settings.SelectElement(i) >= 0 && settings.GetValue(u"sid", name) >= 0) {
      result = name.GetText(users[i]);
    }
  }
  return result;
}

}  // namespace

result_t FindBackupProfiles(IUpgradeContext& settings, std::vector<std::u16string>& names) {
  std::vector<std::u16string> profiles;
  result_t result = settings.SelectPath(u"profiles");
  if (result >= 0) result = settings.ListChildren(profiles);
  if (result < 0) return result;
  names.clear();
  for (std::u16string& name : profiles) {
    if (!name.starts_with(u"Backup$")) continue;
    TraceFormatted(nullptr, 0, "UPGR\tBackup profile for migrate %S found", name.c_str());
    names.push_back(std::move(name));
  }
  return qon::sOk;
}

result_t CreateDefaultUserSettings(std::u16string_view profileName,
                                   const std::vector<std::u16string>& users,
                                   tessel::cProfileTree& profiles) {
  const std::u16string name(profileName);
  tessel::cProfileTree* const profile = FindProfile(profiles, name);
  if (!profile) return kNothingToDo;
  const qon::anyptr_t& settings = profile->m_cfg.m_settings;
  auto* const container = settings.As<tessel::cPerUserSettings>();
  if (!container) return kNothingToDo;
  const qon::SerialId type = UserSettingsType(settings);
  if (type == 0) return kNothingToDo;
  for (const std::u16string& user : users) {
    TraceFormatted(nullptr, 500, "UPGR\tCreating default settings for user %S of profile %S",
                   user.c_str(), name.c_str());
    bool isNew = false;
    if (!FindUserSettings(container->users, user, type, &isNew)) return qon::eUnexpected;
  }
  return qon::sOk;
}

result_t CreateDefaultUserSettingsForAccounts(std::u16string_view profile,
                                              tessel::cProfileTree& profiles) {
  std::vector<std::u16string> users;
  const result_t result = ListUserAccounts(users);
  return result < 0 ? result : CreateDefaultUserSettings(profile, users, profiles);
}

result_t CreateDefaultUserSettingsFromContext(std::u16string_view profile,
                                              IUpgradeContext& settings,
                                              tessel::cProfileTree& profiles) {
  result_t result = settings.SelectPath(u"profiles/" + std::u16string(profile));
  if (result >= 0) result = settings.OpenRelative(u"settings/users");
  if (result == qon::eNotFound) return kNothingToDo;
  std::vector<std::u16string> users;
  if (result >= 0) result = ListUsers(settings, users);
  return result < 0 ? result : CreateDefaultUserSettings(profile, users, profiles);
}

result_t CreateProfileContext(std::shared_ptr<IUpgradeContext>& context,
                              tessel::cProfileTree& profiles) {
  const auto created = std::make_shared<ProfileContext>();
  const result_t result = created->LoadFromProfile(&profiles);
  if (result < 0) {
    TraceFormatted(nullptr, 300, "UPGR\tLoadFromProfile failed, err: %terr", result);
    return result;
  }
  context = created;
  return qon::sOk;
}

}  // namespace bl::upgrade
