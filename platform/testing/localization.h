// The texts of the product. There are those that a test adds:
//
//   host.Get<fake::Localization>().Add(u"Common", u"ProductName", u"Anti-Virus <Version>");
//
// A resolver gives the value for "<Version>".
#pragma once

#include <map>
#include <mutex>

#include "platform/qon/localization.h"

namespace fake {

class Localization final : public qon::Object<qon::ILocalizationManager, qon::ICultureConverter> {
 public:
  Localization();
  ~Localization() override;

  void Add(const std::u16string& scope, const std::u16string& key, std::u16string text);

  qon::result_t GetLocalizer(const std::u16string& scope, const qon::Culture& culture,
                             bl::IParamResolver* resolver, qon::ILocalizer** localizer) override;
  qon::result_t CreateLocalizerFromString(const std::u16string& content,
                                          const qon::Culture& culture, bl::IParamResolver* resolver,
                                          qon::ILocalizer** localizer) override;

  // Knows the languages that the product is made for.
  qon::result_t ConvertToCulture(const std::string& localization, qon::Culture& culture) override;
  qon::result_t GetLanguage(std::uint32_t id, std::string& language) override;

 private:
  using Texts = std::map<std::u16string, std::u16string>;

  std::mutex m_lock;
  std::map<std::u16string, Texts> m_scopes;
};

}  // namespace fake
