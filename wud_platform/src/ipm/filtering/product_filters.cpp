#include "product_filters.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>

#include "ipm_filter_match_helpers.h"
#include "platform/windows/text_case.h"
#include "qon/datetime.h"
#include "qon/exception.h"
#include "qon/text.h"
#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/bl/text_scanner.h"

namespace bl::ipm {
namespace {

using qon::in_file_time::kDay;
using qon::in_file_time::kSecond;

// An unknown variable stays as it is written.
std::u16string ExpandRequiredVariable(const FilterFacts& facts, const char16_t* variable) {
  std::u16string value;
  const qon::result_t result = facts.environment.GetEnvironment()->Expand(variable, value);
  if (!qon::QON_SUCCEEDED(result) || value.empty() || value.front() == u'%') {
    throw qon::CheckFailedException("filtering\\product_filters", 29,
                                    u"Failed to expand environment string");
  }
  return value;
}

struct SignedNumber {
  bool isNegative;
  std::uint64_t magnitude;
};

// Digits with a sign or without; std::bad_cast for anything else.
SignedNumber ParseNumber(std::u16string_view text) {
  const bool isNegative = text.starts_with(u'-');
  if (isNegative || text.starts_with(u'+')) text.remove_prefix(1);
  const std::string digits = qon::string_cast<std::string>(text);
  std::uint64_t magnitude = 0;
  const char* const end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, magnitude);
  if (error != std::errc() || stop != end) throw std::bad_cast();
  return {isNegative, magnitude};
}

// Of "21.3.10.391"; what is missing is 0.
std::array<std::uint32_t, 4> ParseVersion(std::u16string_view text) {
  std::array<std::uint32_t, 4> version{};
  for (std::uint32_t& part : version) {
    part = TakeInteger(text);
    if (!text.starts_with(u'.')) break;
    text.remove_prefix(1);
  }
  return version;
}

std::vector<std::u16string> NormalizeList(std::u16string_view text) {
  std::vector<std::u16string> items = SplitFilterList(text);
  for (std::u16string& item : items) item = windows::ToLowerCopy(item);
  std::sort(items.begin(), items.end());
  return items;
}

bool MatchLocalization(const FilterFacts& facts, std::u16string_view value) {
  const std::u16string localization = facts.localization.empty()
                                          ? ExpandRequiredVariable(facts, u"%Localization%")
                                          : facts.localization;
  const auto masks = SplitFilterList(value);
  return std::any_of(masks.begin(), masks.end(),
                     [&](const std::u16string& mask) { return MatchWildcard(localization, mask); });
}

// All of the product's localizations have to be listed; behind a "=", no others.
bool MatchLocalizationList(const FilterFacts& facts, std::u16string_view value) {
  const auto own = NormalizeList(ExpandRequiredVariable(facts, u"%LocalizationList%"));
  if (value.starts_with(u'=')) return own == NormalizeList(value.substr(1));
  const auto listed = NormalizeList(value);
  return std::includes(listed.begin(), listed.end(), own.begin(), own.end());
}

bool MatchWodkId(const FilterFacts& facts, std::u16string_view value) {
  const auto [isNegative, magnitude] = ParseNumber(ExpandRequiredVariable(facts, u"%WodkId%"));
  return IsInRanges(isNegative ? 0 - magnitude : magnitude, value, /*isHexadecimal=*/false,
                    /*isZeroValue=*/true);
}

bool MatchProductType(const FilterFacts& facts, std::u16string_view value) {
  const std::u16string productType = ExpandRequiredVariable(facts, u"%ProductType%");
  const auto types = SplitFilterList(value);
  return std::any_of(types.begin(), types.end(), [&](const std::u16string& type) {
    return StartsWithNoCase(productType, type);
  });
}

// What filters call the conditions, and the items of the product's state that stand for them.
bool MatchProductState(const FilterFacts& facts, std::u16string_view value) {
  static constexpr struct {
    std::u16string_view name;
    std::string_view item;
  } kConditions[] = {
      {u"BasesOutOfDate", "BasesOld"},
      {u"BasesOutOfDate", "BasesOldGrace"},
      {u"ProductFunctionalityDisabled", "TasksDisabled"},
      {u"ProductNotProtected", "ProductNotProtected"},
      {u"ThreatsSuspiciousUntreated", "ThreatsSuspiciousUntreated"},
      {u"ThreatsRiskwareUntreated", "ThreatsRiskwareUntreated"},
      {u"ProductNotAutoRun", "ProductNotAutoRun"},
      {u"UpdateNotAuto", "UpdateNotAuto"},
      {u"ProtectionSafeMode", "ProtectionSafeMode"},
  };
  const auto listed = SplitFilterList(value);
  return std::any_of(std::begin(kConditions), std::end(kConditions), [&](const auto& condition) {
    bool isPresent = false;
    return std::find(listed.begin(), listed.end(), condition.name) != listed.end() &&
           qon::QON_SUCCEEDED(facts.productStates->IsItemPresent(condition.item, isPresent)) &&
           isPresent;
  });
}

bool MatchPcId(const FilterFacts& facts, std::u16string_view value) {
  const std::u16string id = windows::ToUpper(ExpandRequiredVariable(facts, u"%PCID%"));
  return id.find(windows::ToUpper(value)) != id.npos;
}

// Only the basic edition has a larger one.
bool MatchUpgradePossibility(const FilterFacts& facts, std::u16string_view value) {
  const bool isPossible = ExpandRequiredVariable(facts, u"%ProductType%") == u"qiv";
  const auto [isNegative, magnitude] = ParseNumber(value);
  constexpr std::uint64_t kLargest = std::numeric_limits<std::int32_t>::max();
  if (magnitude > kLargest + isNegative) throw std::bad_cast();
  return isPossible == (magnitude != 0);
}

// The news are looked at again when the next window opens, and not a moment before: nobody would
// look again.
void ScheduleNextView(const FilterFacts& facts, std::uint64_t now,
                      const std::vector<ValueRange>& windows) {
  std::uint64_t next = std::numeric_limits<std::uint64_t>::max();
  for (const auto& [start, end] : windows) {
    if (start > now) next = std::min(next, start);
  }
  if (next == std::numeric_limits<std::uint64_t>::max()) return;
  const auto scheduler =
      qon::TryGetInterface<INewsCheckScheduler>(facts.environment.GetServiceLocator());
  if (!scheduler) return;
  const std::uint64_t seconds = (next - now - 1) / kSecond + 1;
  scheduler->ScheduleNewsCheck(static_cast<std::uint32_t>(
      std::min<std::uint64_t>(seconds, std::numeric_limits<std::uint32_t>::max())));
}

// A window without length is open for a day.
bool MatchViewDates(const FilterFacts& facts, std::u16string_view value) {
  std::vector<ValueRange> windows;
  if (!ParseDateRanges(windows, value)) return false;
  for (auto& [start, end] : windows) {
    if (start == end) end = start + kDay;
  }
  const std::uint64_t now = qon::GetCurrentUtcTime();
  if (IsInDateRanges(now, windows)) return true;
  ScheduleNextView(facts, now, windows);
  return false;
}

bool MatchVersionMin(const FilterFacts& facts, std::u16string_view value) {
  return ParseVersion(ExpandRequiredVariable(facts, u"%ProductVersion%")) >= ParseVersion(value);
}

bool MatchVersionMax(const FilterFacts& facts, std::u16string_view value) {
  return ParseVersion(ExpandRequiredVariable(facts, u"%ProductVersion%")) <= ParseVersion(value);
}

// Content and callers name some of the facts differently.
constexpr struct {
  std::u16string_view name;
  FilterHandler handler;
} kFilters[] = {
    {u"Localization", &MatchLocalization},
    {u"LocalizationList", &MatchLocalizationList},
    {u"WodkId", &MatchWodkId},
    {u"WODKID", &MatchWodkId},
    {u"ProductType", &MatchProductType},
    {u"ProductState", &MatchProductState},
    {u"PCID", &MatchPcId},
    {u"PcId", &MatchPcId},
    {u"HavePossibilityToUpgrage", &MatchUpgradePossibility},
    {u"HavePossibilityToUpgrade", &MatchUpgradePossibility},
    {u"ViewDates", &MatchViewDates},
    {u"ProductVersionMin", &MatchVersionMin},
    {u"ProductVerMin", &MatchVersionMin},
    {u"ProductVersionMax", &MatchVersionMax},
    {u"ProductVerMax", &MatchVersionMax},
};

}  // namespace

FilterHandler FindProductFilter(std::u16string_view name) {
  const auto found = std::find_if(std::begin(kFilters), std::end(kFilters),
                                  [&](const auto& filter) { return filter.name == name; });
  return found == std::end(kFilters) ? nullptr : found->handler;
}

}  // namespace bl::ipm
