#include "ipm_filter_match.h"

#include "ipm_filter_match_helpers.h"
#include "product_filters.h"
#include "qon/exception.h"
#include "qon/text.h"
#include "qon/trace.h"

namespace bl::ipm {

std::u16string FilterTrace::Format() {
  std::u16string text = u"\n";
  std::size_t depth = 0;
  for (; !m_entries.empty(); m_entries.pop_front()) {
    const auto& [kind, entry] = m_entries.front();
    if (kind == kLeave && depth > 0) --depth;
    text.append(depth * 2, u' ');
    if (kind == kLeave) text += u'/';
    text.append(entry) += u'\n';
    if (kind == kEnter) ++depth;
  }
  return text;
}

FilterList SettingsFilterToFilterList(const SettingsFilter& filter) {
  FilterList list;
  const auto append = [&](const char16_t* name, const std::u16string& value) {
    if (!value.empty()) list.emplace_back(name, value);
  };
  append(u"Localization", filter.Localization);
  append(u"WODKID", filter.WodkID);
  append(u"ProductType", filter.ProductType);
  append(u"ProductState", filter.ProductState);
  append(u"ProductVerMin", filter.ProductVerMin);
  append(u"ProductVerMax", filter.ProductVerMax);
  append(u"PcId", filter.PcId);
  append(u"LocalizationList", filter.LocalizationList);
  append(u"ViewDates", filter.ViewDates);
  append(u"HavePossibilityToUpgrade", filter.HavePossibilityToUpgrade);
  return list;
}

bool FilterMatcher::Match(const SettingsFilter* item) {
  if (m_filters.empty() && item) m_filters = SettingsFilterToFilterList(*item);
  if (m_filters.empty()) {
    const auto tracer = qon::TryGetInterface<qon::ITracer>(m_facts.environment.GetServiceLocator());
    QON_TRACE(tracer, 700) << "ipm\tfiltering\tNo filters";
    return true;
  }
  for (const auto& [name, value] : m_filters) {
    const FilterHandler handler = FindProductFilter(name);
    if (!handler || RunFilter(handler, name, value)) continue;
    if (m_trace.IsOn()) m_trace.Line(u"Filter NOT passed: " + name + u'=' + value);
    return false;
  }
  m_trace.Line(u"Filter passed, going forward");
  return true;
}

// A filter that cannot be understood lets nobody pass.
bool FilterMatcher::RunFilter(FilterHandler handler, const std::u16string& name,
                              std::u16string value) {
  try {
    const bool isNegated = ParseFilterPrefix(name, value);
    return handler(m_facts, value) != isNegated;
  } catch (const std::exception& e) {
    m_trace.Line(u"Filter failed " + name + u'=' + value + u" exception:" +
                 qon::string_cast<std::u16string>(std::string_view(e.what())));
    return false;
  }
}

}  // namespace bl::ipm
