// In-product content: what the maker of the product shows and tells in it. Content comes as trees
// of settings, whose leaves are the records below; a filter on a branch says for whom it is. Fields
// are found by their names, too: every record of content begins with its contentId and disableShow.
#pragma once

#include <string>
#include <vector>

#include "qon/record.h"

namespace bl::ipm {

struct ContentLocale {
  std::string language;  // may name a region already: "pt-BR"
  std::string country;   // or the rebranding code
  friend auto operator<=>(const ContentLocale&, const ContentLocale&) = default;

  // "en-US", or the language alone.
  std::string Text() const { return country.empty() ? language : language + '-' + country; }
};

// A branch. Its items are further branches or content.
struct UpdatableSettings {
  using Extended = UpdatableSettings;
  static constexpr qon::SerialId serid = 0xCF742638;
  std::vector<qon::anyptr_t> Items;
  QON_FIELDS(UpdatableSettings, Items)
};

// Empty fields let everybody pass.
struct SettingsFilter {
  static constexpr qon::SerialId serid = 0x87ED8826;
  std::u16string Localization;
  std::u16string WodkID;
  std::u16string ProductType;
  std::u16string ProductState;
  std::u16string ProductVerMin;
  std::u16string ProductVerMax;
  std::u16string PcId;
  std::u16string LocalizationList;
  std::u16string ViewDates;
  std::u16string HavePossibilityToUpgrade;
  QON_FIELDS(SettingsFilter, Localization, WodkID, ProductType, ProductState, ProductVerMin,
             ProductVerMax, PcId, LocalizationList, ViewDates, HavePossibilityToUpgrade)
};

struct FilteredSettings : UpdatableSettings {
  using Base = UpdatableSettings;
  static constexpr qon::SerialId serid = 0x8BFCB846;
  SettingsFilter Filter;
  QON_FIELDS(FilteredSettings, Filter)
};

// Ends the search for content of the type that it names.
struct TerminatingSetting {
  static constexpr qon::SerialId serid = 0xD31F9E9D;
  std::uint32_t TerminateIID = 0;
  QON_FIELDS(TerminatingSetting, TerminateIID)
};

struct NewsItem {
  static constexpr qon::SerialId serid = 0xA232DC45;
  std::string contentId;
  bool disableShow = false;
  std::uint32_t number = 0;
  std::u16string title;
  std::u16string contentUri;
  std::u16string htmlDescriptionUri;
  std::string category;
  bool flag = false;
  bool countsForEveryone = false;  // also for users who want no news
  QON_FIELDS(NewsItem, contentId, disableShow, number, title, contentUri, htmlDescriptionUri,
             category, flag, countsForEveryone)
};
struct NewsContainer {
  static constexpr qon::SerialId serid = 0x10D0D041;
  std::vector<NewsItem> items;
  QON_FIELDS(NewsContainer, items)
};

// A newer version of the product.
struct VerCheck {
  static constexpr qon::SerialId serid = 0x69665537;
  std::string contentId;
  bool disableShow = false;
  std::u16string version;  // "15.0.2.361"; empty for no offer
  std::uint32_t statisticsValue = 0;
  std::u16string distributiveUrl;
  std::uint32_t loadBalance = 0;
  std::uint32_t remindInDays = 0;
  bool skipEulaAcceptance = false;
  QON_FIELDS(VerCheck, contentId, disableShow, version, statisticsValue, distributiveUrl,
             loadBalance, remindInDays, skipEulaAcceptance)
};

// The user's portal.
struct QpxLinkSettings {
  static constexpr qon::SerialId serid = 0x0BA440D2;
  std::string contentId;
  bool disableShow = false;
  bool isOn = false;
  std::u16string portalUri;
  std::u16string productForm;
  QON_FIELDS(QpxLinkSettings, contentId, disableShow, isOn, portalUri, productForm)
};

}  // namespace bl::ipm
