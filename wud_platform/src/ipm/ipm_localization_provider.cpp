#include "ipm_localization_provider.h"

#include "common/tag_param_resolver.h"
#include "culture_date_format.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::ipm {
namespace {

constexpr const char* kSource = "ipm_localization_provider";

}  // namespace

const LogicConstructor kConstructor = Constructs<IpmLocalizationProvider, IBlLoc>(0x845253B3);

IpmLocalizationProvider::IpmLocalizationProvider(LogicEnvironment& environment,
                                                 qon::objptr_t<IBlLoc> localization)
    : Logic(environment, "ipm_localization_provider"), m_localization(std::move(localization)) {
  Connect(Signals().OnLocalizationChanged, &IpmLocalizationProvider::OnLocalizationChanged);
}

IpmLocalizationProvider::Services IpmLocalizationProvider::GetServices() {
  {
    std::scoped_lock lock(Lock());
    if (m_services) return *m_services;
  }
  Services found;
  const bool isInitialized =
      Initialize("InitializeLocalization()", [&] { FindLocalization(found); }) &&
      Initialize("InitializeParamResolver()", [&] { found.parameters = MakeParamResolver(); });
  qon::RequireResult(Tracer(), kSource, 0, "CheckAndInitialize()",
                     isInitialized ? qon::sOk : qon::eNotInitialized);
  std::scoped_lock lock(Lock());
  if (!m_services) m_services = std::move(found);
  return *m_services;
}

bool IpmLocalizationProvider::Initialize(const char* step, const std::function<void()>& run) {
  if (qon::QON_SUCCEEDED(Guard(run))) return true;
  TraceFailedResult(Tracer(), kSource, 0, step, qon::eNotInitialized);
  return false;
}

void IpmLocalizationProvider::FindLocalization(Services& found) {
  found.texts = qon::GetInterface<qon::ILocalizationManager>(GetServiceLocator());
  found.cultures =
      qon::GetInterface<qon::ICultureConverter>(GetServiceLocator(), qon::ICultureConverter::clsid);
  std::string localization;
  qon::CheckResult(m_localization->GetLocalization(localization), kSource, 0);
  qon::CheckResult(found.cultures->ConvertToCulture(localization, found.culture), kSource, 0);
}

// What the product knows by short names, users read in words. The resolver lives no longer than
// this component.
qon::objptr_t<IParamResolver> IpmLocalizationProvider::MakeParamResolver() {
  const auto resolver = CreateTagParamResolver(GetServiceLocator());
  resolver->AddValueTranslator(u"ApplicationType", [this](const std::u16string& type) {
    const char16_t* const key = type == u"wef"   ? u"ProductName_WEF"
                                : type == u"qiv" ? u"ProductName_QIV"
                                                 : u"ProductName";
    return GetRequiredString(u"Common", key);
  });
  resolver->AddValueTranslator(u"ApplicationStatus", [this](const std::u16string& status) {
    return GetRequiredString(u"Common",
                             status == u"beta" ? u"ProductStatusBeta" : u"ProductStatusRelease");
  });
  resolver->AddValueTranslator(u"ProductState", [this](const std::u16string& state) {
    return GetRequiredString(u"Balloons", u"ProductState" + state);
  });
  return resolver;
}

std::u16string IpmLocalizationProvider::GetRequiredString(const std::u16string& scope,
                                                          const std::u16string& key) {
  std::u16string text;
  qon::CheckResult(GetLocalizedString(scope, key, text), kSource, 0);
  return text;
}

void IpmLocalizationProvider::OnLocalizationChanged(const std::string&, const std::string& now) {
  const Services services = GetServices();
  QON_TRACE(Tracer(), 700) << "Localization changed - " << now;
  qon::Culture culture;
  qon::CheckResult(services.cultures->ConvertToCulture(now, culture), kSource, 0);
  std::scoped_lock lock(Lock());
  m_services->culture = culture;
}

result_t IpmLocalizationProvider::FormatDateTime(std::uint64_t fileTime, std::u16string& result) {
  return Guard([&] {
    const CultureDateFormat& format = GetCultureDateFormat(GetServices().culture.id);
    QON_TRACE(Tracer(), 700) << "Set culture locale: " << format.locale;
    result = FormatDate(fileTime, format);
  });
}

result_t IpmLocalizationProvider::LocalizeText(const std::u16string& source,
                                               std::u16string& result) {
  return Guard([&]() -> result_t {
    const Services services = GetServices();
    const std::u16string content = u"key = " + source;
    qon::objptr_t<qon::ILocalizer> localizer;
    qon::RequireResult(Tracer(), kSource, 0,
                       "m_localizationManager->CreateLocalizerFromString(content, m_culture, "
                       "m_paramResolver, localizer.Ref())",
                       services.texts->CreateLocalizerFromString(
                           content, services.culture, services.parameters.Get(), localizer.Ref()));
    const result_t got = localizer->GetString(u"key", result);
    qon::TraceFailedResult(Tracer(), kSource, 0, "localizer->GetString(Key, resultString)", got);
    if (!qon::QON_SUCCEEDED(got)) QON_TRACE(Tracer(), 300) << "Content is " << content;
    return got;
  });
}

result_t IpmLocalizationProvider::GetLocalizedString(const std::u16string& scope,
                                                     const std::u16string& key,
                                                     std::u16string& result) {
  return Guard([&] {
    const Services services = GetServices();
    qon::objptr_t<qon::ILocalizer> localizer;
    qon::RequireResult(Tracer(), kSource, 0,
                       "m_localizationManager->GetLocalizer(scope, m_culture, m_paramResolver, "
                       "localizer.Ref())",
                       services.texts->GetLocalizer(scope, services.culture,
                                                    services.parameters.Get(), localizer.Ref()));
    return qon::TraceFailedResult(Tracer(), kSource, 0, "localizer->GetString(key, resultString)",
                                  localizer->GetString(key, result));
  });
}

result_t IpmLocalizationProvider::GetCulture(qon::Culture& culture) {
  return Guard([&] { culture = GetServices().culture; });
}

}  // namespace bl::ipm
