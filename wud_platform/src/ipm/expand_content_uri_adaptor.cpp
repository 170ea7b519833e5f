#include "expand_content_uri_adaptor.h"

#include <algorithm>
#include <functional>

#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/trace.h"
#include "qon/utf.h"
#include "wud_platform/src/ipm/updates/inner_path.h"

namespace bl::ipm {
namespace {

using qon::result_t;

constexpr std::u16string_view kFileScheme = u"file:///";

// The kind must be tested along with the name, because the walk then accesses the field as a wide
// string.
bool IsUriField(const qon::Field& field) {
  const std::string_view name = field.name;
  return field.type->kind == qon::ValueKind::kWideText &&
         (name == "contentUri" || name == "htmlDescriptionUri");
}

using ChangeUri = std::function<result_t(std::u16string& uri)>;

// Changes all addresses in a record that nobody else has yet, until a change fails.
class UriWalk {
 public:
  explicit UriWalk(ChangeUri change) : m_change(std::move(change)) {}

  // Goes through the fields in order and down into nested values. The first failure ends the whole
  // walk, and the addresses after it stay as they were.
  result_t Walk(const qon::TypeRecord& type, void* record) const {
    for (const qon::Field& field : type.fields) {
      const result_t result = IsUriField(field) ? m_change(field.In<std::u16string>(record))
                                                : WalkValue(*field.type, field.locate(record));
      if (!qon::QON_SUCCEEDED(result)) return result;
    }
    return qon::sOk;
  }

 private:
  result_t WalkValue(const qon::ValueType& type, void* value) const {
    if (type.kind == qon::ValueKind::kRecord) return Walk(type.record(), value);
    if (type.kind == qon::ValueKind::kAny) {
      auto& inner = *static_cast<qon::anyptr_t*>(value);
      inner = qon::RecordRef(inner).Copy();  // a copied record shares it with its original
      return inner ? Walk(*inner.Type(), inner.Value()) : qon::sOk;
    }
    // Lists of plain values are passed over, and so are lists of lists.
    const bool holdsRecords =
        type.kind == qon::ValueKind::kList && (type.element->kind == qon::ValueKind::kRecord ||
                                               type.element->kind == qon::ValueKind::kAny);
    for (std::size_t i = 0; holdsRecords && i < type.count(value); ++i) {
      const result_t result = WalkValue(*type.element, type.at(value, i));
      if (!qon::QON_SUCCEEDED(result)) return result;
    }
    return qon::sOk;
  }

  const ChangeUri m_change;
};

// As whoever opens the address reads it: "%2E" is a dot.
std::u16string DecodePercents(std::u16string_view uri) {
  std::u16string decoded;
  for (std::size_t i = 0; i < uri.size(); ++i) {
    // Needs two hex digits after the sign; a "%" without them is copied as it is. For "%2E" this
    // gives 2 * 16 + 14 = 46, the dot. Decoding happens once, so "%252E" becomes "%2E" and not a
    // dot.
    const bool isCode = uri[i] == u'%' && i + 2 < uri.size() &&
                        qon::HexDigitValue(uri[i + 1]) >= 0 && qon::HexDigitValue(uri[i + 2]) >= 0;
    decoded += isCode ? static_cast<char16_t>(qon::HexDigitValue(uri[i + 1]) * 16 +
                                              qon::HexDigitValue(uri[i + 2]))
                      : uri[i];
    if (isCode) i += 2;
  }
  return decoded;
}

// Empties an address that fails the test as written or as decoded. The second look is needed for
// "%2E%2E/x", which shows its ".." only when decoded. The result is always sOk, so that the walk
// reaches the remaining addresses.
result_t DropOuterUri(std::u16string& uri) {
  if (!IsInnerPath(uri) || !IsInnerPath(DecodePercents(uri))) uri.clear();
  return qon::sOk;
}

// Makes addresses of what the content of a folder names.
class Expansion {
 public:
  // Keeps references to the folder and the locale, so both must outlive it.
  Expansion(qon::ITracer* tracer, const std::u16string& folder, const ContentLocale& locale)
      : m_tracer(tracer), m_folder(folder), m_locale(locale) {}

  result_t ExpandUri(std::u16string& uri) {
    // An empty address stays empty, including one that was emptied before as leading outside;
    // joining it would turn it into the folder itself.
    if (uri.empty() || uri.starts_with(kFileScheme)) return qon::sOk;
    if (!qon::filesystem::IsAbsolutePath(uri)) {
      std::u16string path = qon::filesystem::Join(m_folder, uri);
      constexpr std::size_t kDriveRoot = 3;
      while (path.size() > kDriveRoot && qon::filesystem::EndsWithSeparator(path)) path.pop_back();
      std::replace(path.begin(), path.end(), u'\\', u'/');
      QON_TRACE(m_tracer, 700) << "bl\tExpand contentUri " << uri << " -> " << path;
      uri = std::move(path);
    }
    const result_t result = ChooseLocale(uri);
    // Added last, because the search for a locale needs a plain path to look for on disk.
    if (qon::QON_SUCCEEDED(result)) uri.insert(0, kFileScheme);
    return result;
  }

 private:
  // "en-US", "en", "neutral"
  result_t ChooseLocale(std::u16string& uri) {
    const std::size_t star = uri.find(u'*');
    // Without a star there is nothing to choose, and whether the file exists is not checked.
    if (star == uri.npos) return qon::sOk;
    std::u16string name = qon::FromUtf8(m_locale.Text());
    // Cuts the name at its last hyphen after each miss: "zh-Hant-TW", "zh-Hant", "zh". A name
    // without a hyphen is the last one tried before "neutral".
    for (bool isLast = false; !isLast;) {
      if (TryLocale(uri, star, name)) return qon::sOk;
      const std::size_t end = name.rfind(u'-');
      isLast = end == name.npos;
      if (!isLast) name.resize(end);
    }
    if (TryLocale(uri, star, u"neutral")) return qon::sOk;
    QON_TRACE(m_tracer, 500) << "bl\tResource was not found " << uri << ", locale "
                             << m_locale.Text();
    return qon::eNotFound;
  }

  bool TryLocale(std::u16string& uri, std::size_t star, const std::u16string& name) {
    // Works on a copy, so that after a miss the star is still in its place for the next name.
    std::u16string candidate = uri;
    candidate.replace(star, 1, name);
    if (qon::filesystem::CheckExists(candidate) != qon::sOk) return false;
    QON_TRACE(m_tracer, 700) << "bl\tExpand contentUri locale " << uri << " -> " << candidate;
    uri = std::move(candidate);
    return true;
  }

  qon::ITracer* const m_tracer;
  const std::u16string& m_folder;
  const ContentLocale& m_locale;
};

}  // namespace

ExpandContentUriAdaptor::ExpandContentUriAdaptor(qon::IServiceLocator* locator,
                                                 qon::objptr_t<IContentSource> source,
                                                 ContentOrigin origin)
    : m_tracer(qon::TryGetInterface<qon::ITracer>(locator)),
      m_source(std::move(source)),
      m_origin(origin) {}

result_t ExpandContentUriAdaptor::GetContent(qon::SerialId type, const ContentLocale& locale,
                                             qon::anyptr_t& content) {
  LocatedContent item;
  result_t result = m_source->GetContent(type, locale, item.content, item.folder);
  // Covers sFalse, too: without an item the caller's `content` stays untouched.
  if (result != qon::sOk) return result;
  result = Expand(item, locale);
  // Handed over even if the expansion failed; the result tells the caller that an address may be
  // incomplete.
  content = std::move(item.content);
  return result;
}

result_t ExpandContentUriAdaptor::GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                                  std::vector<qon::anyptr_t>& items) {
  std::vector<LocatedContent> found;
  const result_t result = m_source->GetContentArray(type, locale, found);
  if (result != qon::sOk) return result;
  for (LocatedContent& item : found) {
    // The result is not looked at, so an item whose page is missing stays in the list.
    Expand(item, locale);
    items.push_back(std::move(item.content));
  }
  return qon::sOk;
}

result_t ExpandContentUriAdaptor::Expand(LocatedContent& item, const ContentLocale& locale) {
  if (!item.content) return qon::sOk;
  // The source keeps its records for as long as this lives, so that their places name them.
  const std::pair<const void*, ContentLocale> key(item.content.Value(), locale);
  {
    // Held for the lookup only, not during the expansion, which goes to the disk. Two threads may
    // therefore expand the same record at once.
    std::scoped_lock lock(m_lock);
    if (const auto known = m_expanded.find(key); known != m_expanded.end()) {
      item.content = known->second;
      return qon::sOk;
    }
  }
  // The key already holds the place of the source's record; from here on `item` has a copy that
  // may be changed.
  item.content = qon::RecordRef(item.content).Copy();
  const auto change = [&](const ChangeUri& changeUri) {
    return UriWalk(changeUri).Walk(*item.content.Type(), item.content.Value());
  };
  // All of them first: the expansion ends at a page that is missing, and lists have such items,
  // too.
  if (m_origin == ContentOrigin::kDownloaded) change(&DropOuterUri);
  Expansion expansion(m_tracer.Get(), item.folder, locale);
  const result_t result = qon::Guard(m_tracer.Get(), [&] {
    return change([&](std::u16string& uri) { return expansion.ExpandUri(uri); });
  });
  // A page that is missing may come.
  if (!qon::QON_SUCCEEDED(result)) return result;
  std::scoped_lock lock(m_lock);
  // If another thread was faster, its copy stays and this one is dropped, so both callers get the
  // same record.
  item.content = m_expanded.try_emplace(key, item.content).first->second;
  return qon::sOk;
}

}  // namespace bl::ipm
