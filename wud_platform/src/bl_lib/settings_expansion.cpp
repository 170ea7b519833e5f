/*
 * Walks a settings record through its type description and rewrites the marked texts in place.
 * ExpandSettingsStrings and ExpandValue call each other for inner records, so the walk goes as
 * deep as the records nest. ExpandText handles a single text, with UTF-16 as the form in which
 * macros are expanded.
 */
#include "settings_expansion.h"

#include "qon/utf.h"
#include "wud_platform/bl/expand_macros.h"

namespace bl {
namespace {

std::u16string Expand(std::u16string text) {
  ExpandMacros(text);
  return text;
}

// Narrow text takes the way through UTF-16 and back. If its bytes are not valid UTF-8, the value
// is left untouched.
void ExpandText(const qon::ValueType& type, void* value) {
  const auto bytes = type.bytes(value);
  if (type.kind == qon::ValueKind::kWideText) {
    const std::u16string text =
        Expand({reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / 2});
    type.assign(value, {reinterpret_cast<const std::uint8_t*>(text.data()), 2 * text.size()});
  } else if (auto wide =
                 qon::TryFromUtf8({reinterpret_cast<const char*>(bytes.data()), bytes.size()})) {
    const std::string text = qon::ToUtf8(Expand(std::move(*wide)));
    type.assign(value, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
  }
}

void ExpandValue(const qon::ValueType& type, void* value, bool isExpanded) {
  switch (type.kind) {
    case qon::ValueKind::kText:
    case qon::ValueKind::kWideText:
      if (isExpanded) ExpandText(type, value);
      break;
    case qon::ValueKind::kRecord:
      // An inner record goes by the marks of its own fields; the mark of the field that holds it
      // is not passed on.
      ExpandSettingsStrings({type.record(), value});
      break;
    case qon::ValueKind::kAny:
      ExpandSettingsStrings(*static_cast<qon::anyptr_t*>(value));
      break;
    case qon::ValueKind::kList:
    case qon::ValueKind::kOptional:
      for (std::size_t i = 0; i < type.count(value); ++i) {
        // Elements have no mark of their own and take that of the field.
        ExpandValue(*type.element, type.at(value, i), isExpanded);
      }
      break;
    default:
      break;
  }
}

}  // namespace

void ExpandSettingsStrings(qon::RecordRef settings) {
  // An empty inner value arrives here too and ends the walk.
  if (!settings) return;
  for (const qon::Field& field : settings.Type()->fields) {
    ExpandValue(*field.type, field.locate(settings.Value()), field.isExpanded);
  }
}

}  // namespace bl
