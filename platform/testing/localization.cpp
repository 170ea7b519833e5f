/*
 * Keeps texts in a map by scope and language and hands out localizers that hold a copy of them, so
 * a text added later is not seen by a localizer made earlier. A localizer looks up the key first
 * and asks its resolver for the parameters at each GetString. The conversions between names and
 * ids of languages use only the fixed table and need no lock.
 */
#include "platform/testing/localization.h"

#include "platform/testing/host_service.h"
#include "wud_platform/bl/interfaces/param_resolver.h"

namespace fake {
namespace {

const HostService<Localization, qon::ILocalizationManager, qon::ICultureConverter> kService;

using Texts = std::map<std::u16string, std::u16string>;

// Goes through the text once and puts the resolver's value in place of each "<name>". A name that
// the resolver does not know stays as it is, brackets included, and so does everything from a "<"
// that is never closed. Values are not searched again for parameters.
std::u16string Resolve(const std::u16string& text, bl::IParamResolver& resolver) {
  std::u16string result;
  std::size_t at = 0;
  for (;;) {
    const std::size_t begin = text.find(u'<', at);
    const std::size_t end = begin == text.npos ? text.npos : text.find(u'>', begin);
    if (end == text.npos) return result.append(text, at);
    std::u16string value;
    const std::u16string name = text.substr(begin + 1, end - begin - 1);
    const bool isKnown = qon::QON_SUCCEEDED(resolver.Resolve(name, value));
    result.append(text, at, begin - at);
    result += isKnown ? value : text.substr(begin, end + 1 - begin);
    at = end + 1;
  }
}

class Localizer final : public qon::Object<qon::ILocalizer> {
 public:
  Localizer(Texts texts, bl::IParamResolver* resolver)
      : m_texts(std::move(texts)), m_resolver(resolver) {}

  qon::result_t GetString(const std::u16string& key, std::u16string& text) override {
    const auto found = m_texts.find(key);
    if (found == m_texts.end()) return qon::eNotFound;
    text = m_resolver ? Resolve(found->second, *m_resolver) : found->second;
    return qon::sOk;
  }

 private:
  const Texts m_texts;
  // When null, texts are given out with their parameters unresolved.
  const qon::objptr_t<bl::IParamResolver> m_resolver;
};

struct Language {
  std::uint32_t id;
  const char* name;
};
constexpr Language kLanguages[] = {
    {3, "zh-Hant"}, {4, "zh-Hans"}, {5, "cs"},  {6, "da"},  {7, "nl"},  {8, "en"},  {11, "fi"},
    {12, "fr"},     {13, "de"},     {14, "el"}, {15, "hu"}, {18, "it"}, {19, "ja"}, {21, "ko"},
    {25, "no"},     {26, "pt"},     {27, "pl"}, {28, "ru"}, {30, "es"}, {34, "sv"}, {35, "tr"}};

}  // namespace

Localization::Localization() = default;
Localization::~Localization() = default;

void Localization::Add(const std::u16string& scope, const std::u16string& key, std::u16string text,
                       std::uint32_t language) {
  std::scoped_lock lock(m_lock);
  m_scopes[{scope, language}][key] = std::move(text);
}

qon::result_t Localization::GetLocalizer(const std::u16string& scope, const qon::Culture& culture,
                                         bl::IParamResolver* resolver,
                                         qon::ILocalizer** localizer) {
  std::scoped_lock lock(m_lock);
  // An unknown scope gives an empty localizer and no error; its GetString then answers eNotFound.
  Texts texts = m_scopes[{scope, culture.id}];
  // merge takes over only the keys still lacking, so a text for the language itself wins over the
  // one for every language. It removes what it takes from its source, hence the copy: without it
  // the stored scope would lose its texts.
  texts.merge(Texts(m_scopes[{scope, kEveryLanguage}]));
  *localizer = qon::MakeObject<Localizer>(std::move(texts), resolver).Detach();
  return qon::sOk;
}

qon::result_t Localization::CreateLocalizerFromString(const std::u16string& content,
                                                      const qon::Culture&,
                                                      bl::IParamResolver* resolver,
                                                      qon::ILocalizer** localizer) {
  Texts texts;
  // Only the first sign splits: "a = b = c" gives the key "a" and the text "b = c". Content
  // without the sign makes an empty localizer.
  const std::size_t sign = content.find(u" = ");
  if (sign != content.npos) texts[content.substr(0, sign)] = content.substr(sign + 3);
  *localizer = qon::MakeObject<Localizer>(std::move(texts), resolver).Detach();
  return qon::sOk;
}

qon::result_t Localization::ConvertToCulture(const std::string& localization,
                                             qon::Culture& culture) {
  for (const Language& language : kLanguages) {
    const std::string name = language.name;
    if (!localization.starts_with(name)) continue;
    const std::string rest = localization.substr(name.size());
    // The name must end here or go on with a hyphen, so "en-US" is English but "eng" is not.
    if (!rest.empty() && rest[0] != '-') continue;
    // The search skips the leading hyphen. For "en-US-bank" rest is "-US-bank" and second is 3:
    // the region is the 2 characters from 1, the code starts at 4. Without a second hyphen the
    // region takes all that remains.
    const std::size_t second = rest.find('-', 1);
    culture.id = language.id;
    culture.region = rest.empty() ? rest : rest.substr(1, second - 1);
    culture.rebrandingCode = second == rest.npos ? std::string() : rest.substr(second + 1);
    return qon::sOk;
  }
  return qon::eInvalidArgument;
}

qon::result_t Localization::GetLanguage(std::uint32_t id, std::string& language) {
  for (const Language& known : kLanguages) {
    if (known.id != id) continue;
    language = known.name;
    return qon::sOk;
  }
  return qon::eNotFound;
}

}  // namespace fake
