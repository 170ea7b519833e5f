// Decides whether filters let this product pass. A filter is a name, which stands for a fact about
// the product, and a value that the fact is compared with; all filters have to pass:
//
//   FilterTrace trace;
//   FilterMatcher matcher({environment, productStates}, trace);
//   if (matcher.Match(&filteredSettings.Filter)) …
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "wud_platform/bl/interfaces/content_records.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl::ipm {

// The outline of what was decided, for one trace record.
class FilterTrace {
 public:
  // Where nobody reads it, nothing is written.
  explicit FilterTrace(bool isOn = true) : m_isOn(isOn) {}
  bool IsOn() const { return m_isOn; }

  void Enter(std::u16string name) { Add(kEnter, std::move(name)); }
  void Leave(std::u16string name) { Add(kLeave, std::move(name)); }
  void Line(std::u16string text) { Add(kLine, std::move(text)); }
  // Begins with a new line. The trace is empty afterwards.
  std::u16string Format();

 private:
  enum Kind { kEnter, kLeave, kLine };
  void Add(Kind kind, std::u16string text) {
    if (m_isOn) m_entries.emplace_back(kind, std::move(text));
  }

  const bool m_isOn;
  std::deque<std::pair<Kind, std::u16string>> m_entries;
};

// Names with their values.
using FilterList = std::vector<std::pair<std::u16string, std::u16string>>;

// The filters that the record has, in the order of its fields.
FilterList SettingsFilterToFilterList(const SettingsFilter& filter);

// Where the facts come from.
struct FilterFacts {
  LogicEnvironment& environment;
  qon::objptr_t<IProductStatesReader> productStates;
  // In place of the product's own localization; empty for that.
  std::u16string localization;
};

// Answers whether the product passes a filter with the value; may throw for a value or a fact that
// cannot be understood.
using FilterHandler = bool (*)(const FilterFacts& facts, std::u16string_view value);

class FilterMatcher {
 public:
  // The trace must live as long.
  FilterMatcher(FilterFacts facts, FilterTrace& trace)
      : m_facts(std::move(facts)), m_trace(trace) {}

  // The caller gets the old ones.
  void SetFilters(FilterList& filters) { m_filters.swap(filters); }
  void ClearFilters() { m_filters.clear(); }

  // Without filters of its own the matcher takes those of the item, and keeps them. Names that
  // nobody knows neither pass nor fail.
  bool Match(const SettingsFilter* item);

 private:
  bool RunFilter(FilterHandler handler, const std::u16string& name, std::u16string value);

  const FilterFacts m_facts;
  FilterTrace& m_trace;
  FilterList m_filters;
};

}  // namespace bl::ipm
