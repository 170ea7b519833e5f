// Texts and dates for the user in the product's language, for messages in the product and for other
// modules. It follows the product's localization.
#pragma once

#include <functional>
#include <optional>

#include "platform/qon/localization.h"
#include "wud_platform/bl/interfaces/bl_loc.h"
#include "wud_platform/bl/interfaces/param_resolver.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::ipm {

// "Not initialized" while the host's services are missing; the next call tries again.
struct IIpmLocalizationProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE6AE0530;
  // A file time, as it stands, in the form of the culture.
  virtual qon::result_t FormatDateTime(std::uint64_t fileTime, std::u16string& result) {
    return qon::eNotImplemented;
  }
  // Puts in the values of the parameters that the text names.
  virtual qon::result_t LocalizeText(const std::u16string& source, std::u16string& result) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetLocalizedString(const std::u16string& scope, const std::u16string& key,
                                           std::u16string& result) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetCulture(qon::Culture& culture) { return qon::eNotImplemented; }
};

class IpmLocalizationProvider final : public Logic<IIpmLocalizationProvider> {
 public:
  IpmLocalizationProvider(LogicEnvironment& environment, qon::objptr_t<IBlLoc> localization);

  result_t FormatDateTime(std::uint64_t fileTime, std::u16string& result) override;
  result_t LocalizeText(const std::u16string& source, std::u16string& result) override;
  result_t GetLocalizedString(const std::u16string& scope, const std::u16string& key,
                              std::u16string& result) override;
  result_t GetCulture(qon::Culture& culture) override;

 private:
  struct Services {
    qon::objptr_t<qon::ILocalizationManager> texts;
    qon::objptr_t<qon::ICultureConverter> cultures;
    qon::objptr_t<IParamResolver> parameters;
    qon::Culture culture;
  };

  void OnLocalizationChanged(const std::string& before, const std::string& now);
  Services GetServices();
  void FindLocalization(Services& found);
  bool Initialize(const char* step, const std::function<void()>& run);
  qon::objptr_t<IParamResolver> MakeParamResolver();
  std::u16string GetRequiredString(const std::u16string& scope, const std::u16string& key);

  const qon::objptr_t<IBlLoc> m_localization;
  std::optional<Services> m_services;  // guarded by the component's lock
};

}  // namespace bl::ipm
