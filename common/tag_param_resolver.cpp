#include "common/tag_param_resolver.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/qon/tracer.h"
#include "qon/exception.h"

namespace bl {
namespace {

using qon::result_t;

struct Tag {
  std::u16string_view text;
  std::u16string_view name;
};

bool IsNameCharacter(char16_t c) {
  return (c >= u'0' && c <= u'9') || (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') ||
         c == u'-';
}

// The tag that begins here. Plain and escaped brackets may be mixed.
std::optional<Tag> TryReadTag(std::u16string_view text) {
  const std::size_t begin = text.starts_with(u'<') ? 1 : text.starts_with(u"&lt;") ? 4 : 0;
  if (begin == 0) return std::nullopt;
  std::size_t end = begin;
  while (end < text.size() && IsNameCharacter(text[end])) ++end;
  const std::u16string_view rest = text.substr(end);
  const std::size_t closing = rest.starts_with(u'>') ? 1 : rest.starts_with(u"&gt;") ? 4 : 0;
  if (end == begin || closing == 0) return std::nullopt;
  return Tag{text.substr(0, end + closing), text.substr(begin, end - begin)};
}

std::optional<Tag> FindTag(std::u16string_view text) {
  for (std::size_t at = 0; (at = text.find_first_of(u"<&", at)) != text.npos; ++at) {
    if (const auto tag = TryReadTag(text.substr(at))) return tag;
  }
  return std::nullopt;
}

struct ResolvedTag {
  std::u16string_view text;  // in the source
  std::u16string value;
};

std::u16string ReplaceAtOnce(std::u16string_view source, const std::vector<ResolvedTag>& tags) {
  std::u16string result;
  const char16_t* position = source.data();
  for (const auto& [text, value] : tags) {
    result.append(position, text.data()).append(value);
    position = text.data() + text.size();
  }
  return result.append(position, source.data() + source.size());
}

// Values are not searched for tags. But a tag that comes again is replaced all over, also in the
// values that were put in before.
std::u16string ReplaceOneByOne(std::u16string_view source, const std::vector<ResolvedTag>& tags) {
  std::u16string result(source);
  for (const auto& [text, value] : tags) {
    for (std::size_t at = 0; (at = result.find(text, at)) != result.npos; at += value.size()) {
      result.replace(at, text.size(), value);
    }
  }
  return result;
}

class TagParamResolver final : public qon::Object<ITagParamResolver> {
 public:
  TagParamResolver(qon::IServiceLocator* locator, qon::objptr_t<IParamResolver> product)
      : m_tracer(qon::TryGetInterface<qon::ITracer>(locator)), m_product(std::move(product)) {}

  result_t Resolve(const std::u16string& name, std::u16string& value) override {
    std::scoped_lock lock(m_lock);
    try {
      const result_t result = ResolveRaw(name, value);
      const auto translator = m_translators.find(name);
      if (result == qon::sOk && translator != m_translators.end() && !m_parameters.contains(name)) {
        value = Translated(translator->second, value);
      }
      return result;
    } catch (...) {
      qon::ManageException(m_tracer.Get(), "");
      return qon::eNotFound;
    }
  }

  result_t ResolveUrl(const std::u16string& source, std::u16string& result) override {
    std::scoped_lock lock(m_lock);
    const std::vector<ResolvedTag> tags = FindTags(source);
    const bool valuesMayHoldTags = std::any_of(tags.begin(), tags.end(), [](const auto& tag) {
      return tag.value.find_first_of(u"<&") != tag.value.npos;
    });
    result = valuesMayHoldTags ? ReplaceOneByOne(source, tags) : ReplaceAtOnce(source, tags);
    return qon::sOk;
  }

  result_t AddValueTranslator(const std::u16string& name, Translate translate) override {
    std::scoped_lock lock(m_lock);
    m_translators.emplace(name, std::move(translate));
    return qon::sOk;
  }
  result_t AddParameter(const std::u16string& name, Translate getValue) override {
    std::scoped_lock lock(m_lock);
    m_parameters.emplace(name, std::move(getValue));
    return qon::sOk;
  }

 private:
  using Functions = std::map<std::u16string, Translate>;

  std::vector<ResolvedTag> FindTags(std::u16string_view text) const {
    std::vector<ResolvedTag> tags;
    std::map<std::u16string_view, std::optional<std::u16string>> values;  // none for the unknown
    while (const auto tag = FindTag(text)) {
      text = text.substr(tag->text.data() + tag->text.size() - text.data());
      auto [known, isNew] = values.try_emplace(tag->name);
      std::u16string value;
      if (isNew && ResolveRaw(std::u16string(tag->name), value) >= 0) known->second = value;
      if (known->second) tags.push_back({tag->text, *known->second});
    }
    return tags;
  }

  result_t ResolveRaw(const std::u16string& name, std::u16string& value) const {
    const auto own = m_parameters.find(name);
    if (own == m_parameters.end()) return m_product->Resolve(name, value);
    value = own->second(name);
    return qon::sOk;
  }

  std::u16string Translated(const Translate& translate, const std::u16string& value) const {
    try {
      return translate(value);
    } catch (...) {
      qon::ManageException(m_tracer.Get(), "");
      return {};
    }
  }

  const qon::objptr_t<qon::ITracer> m_tracer;
  const qon::objptr_t<IParamResolver> m_product;
  std::recursive_mutex m_lock;  // held while parameters are computed: they may ask this again
  Functions m_translators;
  Functions m_parameters;
};

}  // namespace

qon::objptr_t<ITagParamResolver> CreateTagParamResolver(qon::IServiceLocator* locator) {
  return qon::MakeObject<TagParamResolver>(locator, qon::GetInterface<IParamResolver>(locator));
}

}  // namespace bl
