#include "common/localized_texts.h"

#include "qon/exception.h"

namespace bl {
namespace {
constexpr const char* kSource = "localized_texts";
}  // namespace

qon::objptr_t<qon::ILocalizer> OpenLocalizedTexts(qon::IServiceLocator* locator,
                                                  const std::u16string& section,
                                                  const std::string& localization) {
  const auto converter =
      qon::GetInterface<qon::ICultureConverter>(locator, qon::ICultureConverter::clsid);
  qon::Culture culture;
  qon::CheckResult(converter->ConvertToCulture(localization, culture), kSource, 20);
  const auto manager = qon::GetInterface<qon::ILocalizationManager>(locator);
  qon::objptr_t<qon::ILocalizer> texts;
  qon::CheckResult(manager->GetLocalizer(section, culture, nullptr, texts.Ref()), kSource, 23);
  return texts;
}

}  // namespace bl
