#include "content_decorators.h"

#include "content_head.h"
#include "platform/qon/thread_pool.h"
#include "qon/exception.h"
#include "qon/trace.h"

namespace bl::ipm {
namespace {

using qon::result_t;

struct ContentTypeRedirect {
  qon::SerialId item, container;
};
constexpr ContentTypeRedirect kContentTypeRedirects[] = {
    {NewsItem::serid, NewsContainer::serid}, {0x818B9DCD, 0xFFEF47B5}, {0xEAB9A3E3, 0x71ABEA40}};

qon::SerialId ContainerOf(qon::SerialId item) {
  for (const ContentTypeRedirect& redirect : kContentTypeRedirects) {
    if (redirect.item == item) return redirect.container;
  }
  return item;
}

// The items lie in the container's memory, which they keep.
result_t Unpack(const qon::anyptr_t& container, std::vector<qon::anyptr_t>& items) {
  const auto& fields = container.Type()->fields;
  if (fields.empty() || fields[0].type->kind != qon::ValueKind::kList ||
      fields[0].type->element->kind != qon::ValueKind::kRecord) {
    return qon::eUnexpected;
  }
  const qon::ValueType& list = *fields[0].type;
  const void* const place = fields[0].locate(container.Value());
  const auto owner = std::make_shared<qon::anyptr_t>(container);
  for (std::size_t i = 0; i < list.count(place); ++i) {
    items.emplace_back(list.element->record(), std::shared_ptr<void>(owner, list.at(place, i)));
  }
  return qon::sOk;
}

// Servers for tests of the portal.
constexpr const char16_t* kFirstTestPortal = u"https://portal-1.test.example";
constexpr const char16_t* kSecondTestPortal = u"https://portal-2.test.example";

// Empty for a variable that has no value.
std::u16string GetVariable(qon::IEnvironment& environment, const std::u16string& macro) {
  std::u16string value;
  const result_t result = environment.Expand(macro, value);
  return qon::QON_SUCCEEDED(result) && value != macro ? value : std::u16string();
}

qon::anyptr_t MakeTestLink(qon::IEnvironment& environment) {
  const std::u16string server = GetVariable(environment, u"%IpmQpxUseTestUrls%");
  if (server.empty() || server == u"0") return {};
  QpxLinkSettings link{.isOn = true, .productForm = u"ProductForm"};
  link.portalUri = GetVariable(environment, u"%QpxPortalUri%");
  if (link.portalUri.empty()) {
    link.portalUri = server == u"1" ? kFirstTestPortal : kSecondTestPortal;
    link.portalUri +=
        u"/Redirect?target=<target>&login=<MorvathId>&serviceId=<ServiceId>&locale=<Localization>";
  }
  return qon::anyptr_t(link);
}

// Others hold the record that came: it stays as it is.
qon::anyptr_t WithLinkOf(const QpxLinkSettings& test, const qon::anyptr_t& content) {
  const auto* const original = content.As<QpxLinkSettings>();
  if (!original) return content;
  QpxLinkSettings link = *original;
  link.isOn = test.isOn;
  link.portalUri = test.portalUri;
  return qon::anyptr_t(link);
}

}  // namespace

result_t EliminateContainerDecorator::GetContentArray(qon::SerialId type,
                                                      const ContentLocale& locale,
                                                      std::vector<qon::anyptr_t>& items) {
  const qon::SerialId container = ContainerOf(type);
  result_t result = m_inner->GetContentArray(container, locale, items);
  if (result != qon::sOk || container == type) return result;
  std::vector<qon::anyptr_t> unpacked;
  for (const qon::anyptr_t& item : items) {
    if (!item || item.Type()->serid != container) continue;
    result = Unpack(item, unpacked);
    if (qon::QON_SUCCEEDED(result)) continue;
    items.clear();
    return result;
  }
  items = std::move(unpacked);
  return qon::sOk;
}

QpxDecorator::QpxDecorator(qon::IServiceLocator* locator, qon::objptr_t<IContentProvider> inner)
    : ContentDecorator(std::move(inner)),
      m_override(MakeTestLink(*qon::GetInterface<qon::IEnvironment>(locator))) {}

result_t QpxDecorator::GetContent(qon::SerialId type, const ContentLocale& locale,
                                  qon::anyptr_t& content) {
  const result_t result = m_inner->GetContent(type, locale, content);
  if (type != QpxLinkSettings::serid || !m_override) return result;
  const bool isFound = result == qon::sOk && content;
  content = isFound ? WithLinkOf(*m_override.As<QpxLinkSettings>(), content) : m_override;
  return qon::sOk;
}

result_t QpxDecorator::GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                       std::vector<qon::anyptr_t>& items) {
  const result_t result = m_inner->GetContentArray(type, locale, items);
  if (type != QpxLinkSettings::serid) return result;
  if (items.empty()) {
    if (!m_override) return result;
    items.push_back(m_override);
  } else if (m_override) {
    items.front() = WithLinkOf(*m_override.As<QpxLinkSettings>(), items.front());
  }
  return qon::sOk;
}

DisableShowContentDecorator::DisableShowContentDecorator(qon::IServiceLocator* locator,
                                                         qon::objptr_t<IContentProvider> inner)
    : ContentDecorator(std::move(inner)), m_tracer(qon::TryGetInterface<qon::ITracer>(locator)) {}

bool DisableShowContentDecorator::IsHidden(const qon::anyptr_t& content) {
  if (!IsShowDisabled(content)) return false;
  std::string id;
  GetContentId(content, id);
  QON_TRACE(m_tracer, 700) << "DisableShowContentDecorator content " << id
                           << " was disabled for show";
  return true;
}

result_t DisableShowContentDecorator::GetContent(qon::SerialId type, const ContentLocale& locale,
                                                 qon::anyptr_t& content) {
  const result_t result = m_inner->GetContent(type, locale, content);
  return result == qon::sOk && IsHidden(content) ? qon::eNotFound : result;
}

result_t DisableShowContentDecorator::GetContentArray(qon::SerialId type,
                                                      const ContentLocale& locale,
                                                      std::vector<qon::anyptr_t>& items) {
  const result_t result = m_inner->GetContentArray(type, locale, items);
  if (result != qon::sOk) return result;
  std::erase_if(items, [this](const auto& item) { return !item || IsHidden(item); });
  return qon::sOk;
}

}  // namespace bl::ipm
