// The texts of the product. There are those that a test adds:
//
//   host.Get<fake::Localization>().Add(u"Common", u"ProductName", u"Anti-Virus <Version>");
//
// A resolver gives the value for "<Version>". A text may be for one language only, by its id.
#pragma once

#include <map>
#include <mutex>

#include "platform/qon/localization.h"

namespace fake {

class Localization final : public qon::Object<qon::ILocalizationManager, qon::ICultureConverter> {
 public:
  Localization();
  ~Localization() override;

  static constexpr std::uint32_t kEveryLanguage = 0;

  void Add(const std::u16string& scope, const std::u16string& key, std::u16string text,
           std::uint32_t language = kEveryLanguage);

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
  std::map<std::pair<std::u16string, std::uint32_t>, Texts> m_scopes;  // by name and language
};

}  // namespace fake
