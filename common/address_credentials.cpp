#include "common/address_credentials.h"

#include <string_view>

namespace bl {
namespace {

using qon::ValueKind;
using qon::ValueType;

struct Range {
  std::size_t begin, end;
  explicit operator bool() const { return begin != end; }
};

// What stands between "://" and the last "@" of the host's part, with that "@". An address may have
// others behind it: "http://proxy.example//https://alice:secret@shop.example". In mail it stands
// between other texts, such as the addresses of people.
template <class Unit>
Range FindCredentials(std::basic_string_view<Unit> text, std::size_t from = 0) {
  constexpr Unit kBeforeHost[] = {':', '/', '/'};
  constexpr Unit kBehindHost[] = {'/', '?', '#', ' ', '\t', '\r', '\n', '<', '>', '"'};
  while ((from = text.find(kBeforeHost, from, std::size(kBeforeHost))) != text.npos) {
    from += std::size(kBeforeHost);
    const std::size_t end = text.find_first_of(kBehindHost, from, std::size(kBehindHost));
    const std::size_t mark = text.substr(from, end - from).rfind('@');
    if (mark != text.npos) return {from, from + mark + 1};
  }
  return {0, 0};
}

template <class Unit>
std::basic_string<Unit> Clean(std::basic_string<Unit> text) {
  std::basic_string<Unit> clean;
  std::size_t copied = 0;
  while (const Range found = FindCredentials<Unit>(text, copied)) {
    clean.append(text, copied, found.begin - copied);
    copied = found.end;
  }
  return copied == 0 ? text : clean.append(text, copied);
}

template <class Unit>
std::basic_string_view<Unit> TextOf(const ValueType& type, const void* value) {
  const auto bytes = type.bytes(value);
  return {reinterpret_cast<const Unit*>(bytes.data()), bytes.size() / sizeof(Unit)};
}

template <class Unit>
void CleanText(const ValueType& type, void* value) {
  const auto text = Clean(std::basic_string<Unit>(TextOf<Unit>(type, value)));
  type.assign(value,
              {reinterpret_cast<const std::uint8_t*>(text.data()), text.size() * sizeof(Unit)});
}

// The values that a record, a list or an optional value consists of, but for lists of numbers.
template <class Visit>
void ForEachPart(const ValueType& type, const void* value, const Visit& visit) {
  if (type.kind == ValueKind::kRecord) {
    for (const qon::Field& field : type.record().fields) visit(*field.type, field.locate(value));
  } else if ((type.kind == ValueKind::kList || type.kind == ValueKind::kOptional) &&
             type.element->kind >= ValueKind::kText) {
    for (std::size_t i = 0; i < type.count(value); ++i) visit(*type.element, type.at(value, i));
  }
}

bool HasCredentials(qon::RecordRef record);

bool HasCredentials(const ValueType& type, const void* value) {
  switch (type.kind) {
    case ValueKind::kText:
      return bool{FindCredentials(TextOf<char>(type, value))};
    case ValueKind::kWideText:
      return bool{FindCredentials(TextOf<char16_t>(type, value))};
    case ValueKind::kVariant: {
      const auto& variant = *static_cast<const qon::variant_t*>(value);
      const auto* narrow = variant.GetIf<std::string>();
      const auto* wide = variant.GetIf<std::u16string>();
      return (narrow && FindCredentials(std::string_view(*narrow))) ||
             (wide && FindCredentials(std::u16string_view(*wide)));
    }
    case ValueKind::kAny:
      return HasCredentials(*static_cast<const qon::anyptr_t*>(value));
    default: {
      bool isFound = false;
      ForEachPart(type, value, [&isFound](const ValueType& part, const void* place) {
        isFound = isFound || HasCredentials(part, place);
      });
      return isFound;
    }
  }
}

bool HasCredentials(qon::RecordRef record) {
  if (!record) return false;
  for (const qon::Field& field : record.Type()->fields) {
    const bool isNumber = field.type->kind < ValueKind::kText;  // most are, of thousands of records
    if (!isNumber && HasCredentials(*field.type, field.locate(record.Value()))) return true;
  }
  return false;
}

void CleanValue(const ValueType& type, void* value) {
  switch (type.kind) {
    case ValueKind::kText:
      return CleanText<char>(type, value);
    case ValueKind::kWideText:
      return CleanText<char16_t>(type, value);
    case ValueKind::kVariant: {
      auto& variant = *static_cast<qon::variant_t*>(value);
      if (const auto* narrow = variant.GetIf<std::string>()) {
        variant = Clean(*narrow);
      } else if (const auto* wide = variant.GetIf<std::u16string>()) {
        variant = Clean(*wide);
      }
      return;
    }
    case ValueKind::kAny: {
      // Copies of a record share those that it refers to.
      auto& any = *static_cast<qon::anyptr_t*>(value);
      if (!HasCredentials(any)) return;
      any = qon::RecordRef(any).Copy();
      return RemoveCredentials(any);
    }
    default:
      ForEachPart(type, value, &CleanValue);
  }
}

}  // namespace

std::u16string WithoutCredentials(std::u16string text) { return Clean(std::move(text)); }

std::u16string AddressWithoutCredentials(std::u16string address) {
  // Nothing else stands beside it, so that a blank in its password doesn't end it.
  const std::size_t scheme = address.find(u"://");
  const std::size_t host = scheme == address.npos ? 0 : scheme + 3;
  const std::size_t mark = address.substr(0, address.find_first_of(u"/?#", host)).rfind('@');
  if (mark != address.npos && mark >= host) address.erase(host, mark + 1 - host);
  return Clean(std::move(address));
}

void RemoveCredentials(qon::RecordRef record) {
  if (!record) return;
  for (const qon::Field& field : record.Type()->fields) {
    CleanValue(*field.type, field.locate(record.Value()));
  }
}

RecordWithoutCredentials::RecordWithoutCredentials(qon::RecordRef record) : m_record(record) {
  if (!HasCredentials(record)) return;
  m_copy = record.Copy();
  RemoveCredentials(m_copy);
}

}  // namespace bl
