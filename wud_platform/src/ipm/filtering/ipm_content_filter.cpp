#include "ipm_content_filter.h"

#include "qon/exception.h"
#include "qon/number_text.h"
#include "qon/trace.h"

namespace bl::ipm {
namespace {

std::u16string MakeItemName(std::size_t index) {
  std::u16string name = u"item_";
  qon::AppendNumber(name, index, {.width = 4, .fill = u'0'});
  return name;
}

std::u16string HexNumber(qon::SerialId id) {
  std::u16string text;
  qon::AppendNumber(text, id, {.base = 16});
  return text;
}

class ContentFilter {
 public:
  ContentFilter(FilterFacts facts, qon::ITracer* tracer, FilterTrace& trace, qon::SerialId type,
                std::vector<qon::anyptr_t>& items, std::size_t maximum)
      : m_tracer(tracer),
        m_trace(trace),
        m_matcher(std::move(facts), trace),
        m_type(type),
        m_items(items),
        m_maximum(maximum) {}

  qon::result_t WalkNamed(const std::u16string& name, const qon::anyptr_t& container) {
    m_trace.Enter(name);
    const qon::result_t result = Walk(container);
    m_trace.Leave(name);
    return result;
  }

 private:
  qon::result_t Walk(const qon::anyptr_t& container);
  qon::result_t WalkItem(const qon::anyptr_t& item, std::size_t index);

  qon::ITracer* const m_tracer;
  FilterTrace& m_trace;
  FilterMatcher m_matcher;
  const qon::SerialId m_type;
  std::vector<qon::anyptr_t>& m_items;
  const std::size_t m_maximum;
};

qon::result_t ContentFilter::Walk(const qon::anyptr_t& container) {
  if (!qon::TraceFailedCheck(m_tracer, "filtering\\ipm_content_filter", 89, "from.IsValid()",
                             static_cast<bool>(container))) {
    return qon::eInvalidArgument;
  }
  if (const auto* filtered = container.As<FilteredSettings>()) {
    m_matcher.ClearFilters();
    if (!m_matcher.Match(&filtered->Filter)) return qon::sOk;
  }
  const auto* const settings = container.As<UpdatableSettings>();
  if (!settings) return qon::sOk;
  for (std::size_t i = 0; i < settings->Items.size(); ++i) {
    if (m_items.size() >= m_maximum) return qon::sOk;
    const qon::result_t result = WalkItem(settings->Items[i], i);
    if (!qon::QON_SUCCEEDED(result)) return result;
  }
  return qon::sOk;
}

qon::result_t ContentFilter::WalkItem(const qon::anyptr_t& item, std::size_t index) {
  const std::u16string name = m_trace.IsOn() ? MakeItemName(index) : std::u16string();
  if (!item) {
    m_trace.Line(name + u": is empty");
    return qon::sOk;
  }
  const qon::SerialId type = item.Type()->serid;
  const auto* const end = item.As<TerminatingSetting>();
  if (end && end->TerminateIID == m_type) {
    m_trace.Line(name + u": operation cancelled");
    return qon::eCancelled;
  }
  if (type == m_type) {
    m_items.push_back(item);
    if (m_trace.IsOn()) m_trace.Line(name + u": " + HexNumber(type) + u" picked up!");
    return qon::sOk;
  }
  if (item.As<UpdatableSettings>()) return WalkNamed(name, item);
  if (m_trace.IsOn()) {
    m_trace.Line(name + u" is not what we are looking for: 0x" + HexNumber(type) + u" != 0x" +
                 HexNumber(m_type));
  }
  return qon::sOk;
}

}  // namespace

qon::result_t FilterContent(FilterFacts facts, const qon::anyptr_t& root, qon::SerialId type,
                            std::vector<qon::anyptr_t>& items, std::size_t maximum) {
  const auto tracer = qon::TryGetInterface<qon::ITracer>(facts.environment.GetServiceLocator());
  try {
    qon::TraceRecord record(tracer, 700);
    FilterTrace trace(static_cast<bool>(record));
    const qon::result_t result =
        ContentFilter(std::move(facts), tracer.Get(), trace, type, items, maximum)
            .WalkNamed(u"root", root);
    if (record) {
      qon::TraceStream(record) << "ipm\tfiltering\tContent filtered, required iid: 0x"
                               << HexNumber(type) << ", trace: " << trace.Format();
    }
    return result;
  } catch (const std::exception& e) {
    QON_TRACE(tracer, 300) << "ipm\tfiltering\tException while filtering content: " << e.what();
    return qon::sFalse;
  }
}

}  // namespace bl::ipm
