#include "parental_control.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <stdexcept>

#include "old_settings.h"
#include "platform/tessel/records/parental_control.h"
#include "qon/utf.h"
#include "upgrade/profiles/profile_tree.h"
#include "web_toolbar.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using tessel::cParCtlSettings;
using tessel::cParCtlUserSettings;
using tessel::cParCtlWeek;
using tessel::cUserSettings;

constexpr std::uint32_t kCategoryUnknownBefore = 12;

[[noreturn]] void RefuseType(const char* format, qon::RecordRef settings) {
  char text[160];
  std::snprintf(text, sizeof text, format, settings ? settings.Type()->serid : 0);
  throw std::invalid_argument(text);
}

template <class Settings>
Settings& GetUserSettings(const cUserSettings& user) {
  auto* const settings = user.settings.As<Settings>();
  if (!settings) throw std::invalid_argument("Invalid or empty parental control user settings");
  return *settings;
}

std::uint32_t GetFileDownloadControlContentCategory(const std::u16string& name) {
  static constexpr std::u16string_view kNames[] = {u"%music%", u"%video%", u"%applications%",
                                                   u"%archives%"};
  const auto found = std::find(std::begin(kNames), std::end(kNames), name);
  if (found == std::end(kNames)) {
    throw std::invalid_argument(
        "GetFileDownloadControlContentCategory. Unknown content category's name:" +
        qon::ToUtf8(name));
  }
  return static_cast<std::uint32_t>(found - kNames + 1);
}

cParCtlWeek ConvertWeek(const OldWeek& old) {
  cParCtlWeek week;
  for (std::size_t day = 0; day < week.days.size(); ++day) {
    week.days[day] = {.value8 = old.value8,
                      .intervals = old.days[day].intervals,
                      .value24 = old.dayValue24,
                      .value28 = old.dayValue28};
  }
  return week;
}

tessel::cParCtlApplication ConvertApplication(const OldApplication& old) {
  return {.id = old.id,
          .key = old.key,
          .text40 = old.text40,
          .values52 = old.values52,
          .week = ConvertWeek(old.week),
          .value380 = old.value380};
}

template <class New, class Old>
std::vector<New> ConvertWebEntries(const std::vector<Old>& old) {
  std::vector<New> entries;
  entries.reserve(old.size());
  for (const Old& entry : old) {
    New& converted = entries.emplace_back();
    converted.value = entry.value8;
    converted.text = entry.text;
    converted.value24 = entry.value24;
    converted.value28 = entry.value28;
    if constexpr (requires { entry.value32; }) converted.value32 = entry.value32;
  }
  return entries;
}

tessel::cParCtlWebFilter ConvertWebFilter(const OldWebFilter& old) {
  return {.value8 = old.value8,
          .value12 = old.value12,
          .value16 = old.value16,
          .urlCategories = ListUrlCategories(old.urlCategories),
          .value32 = old.value32,
          .list36 = ConvertWebEntries<tessel::cParCtlWebEntry>(old.list36),
          .value48 = old.value48,
          .list52 = ConvertWebEntries<tessel::cParCtlWebEntry>(old.list52),
          .value64 = old.value64,
          .list68 = ConvertWebEntries<tessel::cParCtlWebSite>(old.list68)};
}

std::vector<tessel::cParCtlDownload> ConvertDownloads(const std::vector<OldDownload>& old) {
  std::vector<tessel::cParCtlDownload> downloads;
  downloads.reserve(old.size());
  for (const OldDownload& entry : old) {
    tessel::cParCtlDownload& download = downloads.emplace_back();
    download.value = entry.value8;
    download.text = entry.category;
    download.category = GetFileDownloadControlContentCategory(entry.category);
  }
  return downloads;
}
const std::vector<tessel::cParCtlDownload>& ConvertDownloads(
    const std::vector<tessel::cParCtlDownload>& old) {
  return old;
}

template <class OldUser>
cParCtlUserSettings ConvertUser(const OldUser& user) {
  const OldParCtlUser& old = user.common;
  cParCtlUserSettings converted;
  converted.value8 = old.value8;
  converted.part12 = old.part12;
  converted.part36 = old.part36;
  converted.part60 = old.part60;
  converted.part88 = old.part88;
  converted.applications.value8 = old.applicationsValue8;
  std::transform(old.applications.begin(), old.applications.end(),
                 std::back_inserter(converted.applications.entries), &ConvertApplication);
  converted.part184 = {.value8 = old.part184Value8, .week = ConvertWeek(old.part184Week)};
  converted.webFilter = ConvertWebFilter(old.webFilter);
  converted.part620 = {.value8 = old.part620Value8, .week = ConvertWeek(old.part620Week)};
  converted.part948 = old.part948;
  converted.downloads.value8 = old.downloadsValue8;
  converted.downloads.entries = ConvertDownloads(user.downloads);
  converted.text988 = old.text988;
  converted.text1000 = old.text1000;
  return converted;
}

template <class Old>
cParCtlSettings ConvertParCtlSettings(const Old& old) {
  cParCtlSettings converted;
  converted.value60 = old.general.value60;
  converted.value72 = old.general.value72;
  converted.value76 = old.general.value76;
  converted.value80 = old.general.value80;
  converted.value84 = old.general.value84;
  if constexpr (requires { old.value88; }) converted.value88 = old.value88;
  converted.users.reserve(old.users.size());
  for (const cUserSettings& user : old.users) {
    const auto& settings = GetUserSettings<typename Old::User>(user);
    converted.users.push_back({user.sid, qon::anyptr_t(ConvertUser(settings))});
  }
  return converted;
}

// Names that begin with a full stop are no user's.
void FixParCtlGameSettings(cParCtlSettings& settings) {
  constexpr std::uint32_t kAdultAge = 18;
  for (const cUserSettings& user : settings.users) {
    if (user.sid.starts_with(u'.')) continue;
    auto& applications = GetUserSettings<cParCtlUserSettings>(user).applications;
    if (applications.gameSettings != 0) continue;
    applications.gameSettings = 1;
    applications.gameAgeLimit = kAdultAge;
    TraceFormatted(nullptr, 700, "Fixed ParCtl game settings for user %S", user.sid.c_str());
  }
}

using Visit = std::function<void(const std::u16string& user, std::vector<std::uint32_t>& selected)>;

void VisitUrlCategories(tessel::cProfileTree& profiles, const Visit& visit) {
  const auto* const settings = FindProfileSettings(profiles, tessel::profile::kParentalControl)
                                   .As<tessel::cPerUserSettings>();
  if (!settings) return;
  for (const cUserSettings& user : settings->users) {
    if (auto* const own = user.settings.As<cParCtlUserSettings>()) {
      visit(user.sid, own->webFilter.urlCategories);
    } else {
      TraceFormatted(nullptr, 300, BL_TRACE_TAG "Invalid or empty parental control user item");
    }
  }
}

bool Contains(const std::vector<std::uint32_t>& categories, std::uint32_t category) {
  return std::find(categories.begin(), categories.end(), category) != categories.end();
}

}  // namespace

void UpgradeParCtlSettings(qon::RecordRef old, qon::anyptr_t& upgraded, std::uint32_t version) {
  TraceFormatted(nullptr, 700, BL_TRACE_TAG "Upgrade ParCtl settings");
  cParCtlSettings converted;
  if (const auto* oldest = old.As<OldestParCtlSettings>()) {
    converted = ConvertParCtlSettings(*oldest);
  } else if (const auto* older = old.As<OldParCtlSettings>()) {
    converted = ConvertParCtlSettings(*older);
  } else {
    RefuseType(
        "Parental Control upgrade has failed: upgrade from settings with serialization id %X is "
        "not supported",
        old);
  }
  if (version < 14) FixParCtlGameSettings(converted);
  upgraded = qon::anyptr_t(std::move(converted));
}

void UpgradeParCtlUrlCategories(tessel::cProfileTree& profiles) {
  TraceFormatted(nullptr, 700, BL_TRACE_TAG "Upgrade ParCtl url cats");
  const auto settings = FindProfileSettings(profiles, tessel::profile::kParentalControl);
  if (!settings) return;
  if (!settings.As<cParCtlSettings>()) {
    RefuseType(
        "Parental Control upgrade url categories has failed: upgrade within settings with "
        "serialization id %X is not supported",
        settings);
  }
  VisitUrlCategories(profiles, [](const auto&, auto& selected) { ExpandUrlCategories(selected); });
}

void CollectParCtlUrlCategories(UrlCategoriesOfUsers& collected, tessel::cProfileTree& profiles) {
  TraceFormatted(nullptr, 700,
                 BL_TRACE_TAG
                 "Collect existing selected ParCtl url categories unknown to previous product "
                 "version");
  collected.clear();
  VisitUrlCategories(profiles, [&](const std::u16string& user, const auto& selected) {
    if (Contains(selected, kCategoryUnknownBefore)) {
      collected[user].push_back(kCategoryUnknownBefore);
    }
  });
  TraceFormatted(nullptr, 700, BL_TRACE_TAG "Collected ParCtl url categories count %u",
                 static_cast<std::uint32_t>(collected.size()));
}

void ApplyParCtlUrlCategories(tessel::cProfileTree& profiles,
                              const UrlCategoriesOfUsers& collected) {
  if (collected.empty()) return;
  TraceFormatted(nullptr, 700, BL_TRACE_TAG "Apply existing selected ParCtl url categories");
  VisitUrlCategories(profiles, [&](const std::u16string& user, auto& selected) {
    const auto found = collected.find(user);
    if (found == collected.end()) return;
    for (const std::uint32_t category : found->second) {
      if (Contains(selected, category)) continue;
      selected.push_back(category);
      TraceFormatted(nullptr, 700, BL_TRACE_TAG "Selected url category %u applied to user %S",
                     category, user.c_str());
    }
  });
}

}  // namespace bl::upgrade
