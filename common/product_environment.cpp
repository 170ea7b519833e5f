#include "common/product_environment.h"

#include <charconv>

#include "platform/qon/localization.h"
#include "platform/qon/thread_pool.h"
#include "platform/qon/tracer.h"
#include "qon/exception.h"
#include "qon/trace.h"
#include "qon/utf.h"

namespace bl {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;

class ProductEnvironment final : public qon::Object<IProductEnvironment> {
 public:
  explicit ProductEnvironment(qon::IServiceLocator* locator) : m_locator(locator) {}

  result_t Initialize(qon::IObject* context) override {
    if (!context) return qon::eInvalidArgument;
    m_context = context;
    return qon::sOk;
  }

  result_t GetContext(qon::IObject** context) override {
    if (!context) return qon::eInvalidArgument;
    if (!m_context) return qon::eNotInitialized;
    *context = m_context;
    return qon::sOk;
  }

  result_t ExpandString(const std::u16string& macro, std::u16string& value) override {
    const auto environment = qon::TryGetInterface<qon::IEnvironment>(m_locator);
    return environment ? environment->Expand(macro, value) : qon::eNotInitialized;
  }

  result_t ExpandString(const std::string& macro, std::u16string& value) override {
    const auto wide = qon::TryFromUtf8(macro);
    return wide ? ExpandString(*wide, value) : qon::eInvalidArgument;
  }

  result_t ExpandUtf8(const std::string& macro, std::string& value) override {
    std::u16string wide;
    const result_t result = ExpandString(macro, wide);
    if (QON_SUCCEEDED(result)) value = qon::ToUtf8(wide);
    return result;
  }

  result_t GetNumber(const std::string& macro, std::uint32_t& value) override {
    std::string text;
    const result_t result = ExpandUtf8(macro, text);
    if (!QON_SUCCEEDED(result)) return result;
    std::uint32_t number = 0;
    const char* const end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    if (error != std::errc() || stop != end) return qon::eUnexpected;
    value = number;
    return qon::sOk;
  }

  result_t GetLocale(ipm::ContentLocale& locale) override {
    std::string localization;
    if (!QON_SUCCEEDED(ExpandUtf8("%Localization%", localization))) return qon::eNotInitialized;
    const auto converter =
        qon::TryGetInterface<qon::ICultureConverter>(m_locator, qon::ICultureConverter::clsid);
    if (converter) return ConvertLocale(*converter, localization, locale);
    QON_TRACE(Tracer(), 500)
        << "bl\t" << localization
        << " will be used as localization (culture converter is not available)";
    locale.language = localization;
    return qon::sOk;
  }

 private:
  result_t ConvertLocale(qon::ICultureConverter& converter, const std::string& localization,
                         ipm::ContentLocale& locale) const {
    qon::Culture culture;
    std::string language;
    result_t result = converter.ConvertToCulture(localization, culture);
    if (QON_SUCCEEDED(result)) result = converter.GetLanguage(culture.id, language);
    if (!QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 300) << "bl\tCan not determine IPM locale, err = " << qon::Hex(result);
      return result;
    }
    if (language.empty()) return qon::eUnexpected;
    locale.language = culture.region.empty() ? language : language + '-' + culture.region;
    locale.country = culture.rebrandingCode;
    return qon::sOk;
  }

  qon::objptr_t<qon::ITracer> Tracer() const {
    return qon::TryGetInterface<qon::ITracer>(m_locator);
  }

  qon::IServiceLocator* const m_locator;
  qon::IObject* m_context = nullptr;
};

}  // namespace

qon::objptr_t<IProductEnvironment> CreateProductEnvironment(qon::IServiceLocator* locator) {
  return qon::MakeObject<ProductEnvironment>(locator);
}

}  // namespace bl
