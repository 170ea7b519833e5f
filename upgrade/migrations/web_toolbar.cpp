#include "web_toolbar.h"

#include <algorithm>
#include <stdexcept>

#include "old_settings.h"
#include "platform/tessel/records/web_toolbar.h"
#include "qon/exception.h"
#include "upgrade/profiles/profile_tree.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using tessel::cUserSettings;
using tessel::cWebToolBarSettings;
using tessel::cWebToolBarUserSettings;

constexpr const char* kSource = "include\\webtoolbar\\upgrade\\settings_1_0_0";

cWebToolBarUserSettings ConvertUser(const OldWebToolBarUserSettings& old) {
  return {.value8 = old.value8,
          .value12 = old.value12,
          .list16 = old.list16,
          .list28 = old.list28,
          .value40 = old.value40,
          .urlCategories = ListUrlCategories(old.urlCategories),
          .value56 = old.value56};
}

std::vector<std::uint32_t> PresentCategories(std::uint32_t category) {
  switch (category) {
    case 2:
      return {2, 22};
    case 7:
      return {7, 27};
    case 8:
    case 9:
    case 11:
      return {8, 9, 11, 28};
    case 10:
    case 14:
      return {10, 14, 34};
    case 15:
      return {15, 35};
    default:
      return {category};
  }
}

}  // namespace

void UpgradeWebToolBarSettings(qon::RecordRef old, qon::anyptr_t& upgraded, std::uint32_t) {
  TraceFormatted(nullptr, 700, BL_TRACE_TAG "Upgrade WebToolBar settings ");
  const auto* const settings = old.As<OldWebToolBarSettings>();
  if (!settings) return;
  cWebToolBarSettings converted;
  converted.users.reserve(settings->users.size());
  for (const cUserSettings& user : settings->users) {
    const auto* const own = user.settings.As<OldWebToolBarUserSettings>();
    qon::Check(own != nullptr, kSource, 61);
    converted.users.push_back({user.sid, qon::anyptr_t(ConvertUser(*own))});
  }
  upgraded = qon::anyptr_t(std::move(converted));
}

void UpgradeWebToolBarUrlCategories(tessel::cProfileTree& profiles) {
  TraceFormatted(nullptr, 700, BL_TRACE_TAG "Upgrade WebToolBar url cats");
  if (const auto settings = FindProfileSettings(profiles, tessel::profile::kWebToolBar)) {
    UpgradeUrlCategories(settings);
  }
}

void UpgradeUrlCategories(qon::RecordRef settings) {
  auto* const toolBar = settings.As<cWebToolBarSettings>();
  if (!toolBar) {
    throw std::invalid_argument(
        "Web toolbar content categories upgrade failed: invalid settings structure passed");
  }
  for (const cUserSettings& user : toolBar->users) {
    if (auto* const own = user.settings.As<cWebToolBarUserSettings>()) {
      ExpandUrlCategories(own->urlCategories);
    } else {
      TraceFormatted(nullptr, 300, BL_TRACE_TAG "Invalid or empty web toolbar user settings");
    }
  }
}

std::vector<std::uint32_t> ListUrlCategories(std::uint64_t mask) {
  std::vector<std::uint32_t> categories;
  for (std::uint32_t bit = 0; bit < 64; ++bit) {
    if (mask >> bit & 1) categories.push_back(bit + 1);
  }
  return categories;
}

void ExpandUrlCategories(std::vector<std::uint32_t>& categories) {
  std::vector<std::uint32_t> expanded;
  for (const std::uint32_t category : categories) {
    for (const std::uint32_t present : PresentCategories(category)) {
      const bool isKnown = std::find(expanded.begin(), expanded.end(), present) != expanded.end();
      if (!isKnown) expanded.push_back(present);
    }
  }
  categories = std::move(expanded);
}

}  // namespace bl::upgrade
