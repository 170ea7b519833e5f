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

enum class Task { kFind, kRemove };

template <class Unit>
bool FindOrRemoveInText(const ValueType& type, void* value, Task task) {
  const auto bytes = type.bytes(value);
  const std::basic_string_view<Unit> text(reinterpret_cast<const Unit*>(bytes.data()),
                                          bytes.size() / sizeof(Unit));
  if (!FindCredentials(text)) return false;
  if (task == Task::kRemove) {
    const auto clean = Clean(std::basic_string<Unit>(text));
    type.assign(value,
                {reinterpret_cast<const std::uint8_t*>(clean.data()), clean.size() * sizeof(Unit)});
  }
  return true;
}

template <class Unit>
bool FindOrRemoveInVariant(qon::variant_t& variant, Task task) {
  const auto* const text = variant.GetIf<std::basic_string<Unit>>();
  if (!text || !FindCredentials<Unit>(*text)) return false;
  if (task == Task::kRemove) variant = Clean(*text);
  return true;
}

bool FindOrRemove(qon::RecordRef record, Task task);

// Whether there are any in the value.
bool FindOrRemove(const ValueType& type, void* value, Task task) {
  switch (type.kind) {
    case ValueKind::kText:
      return FindOrRemoveInText<char>(type, value, task);
    case ValueKind::kWideText:
      return FindOrRemoveInText<char16_t>(type, value, task);
    case ValueKind::kVariant: {
      auto& variant = *static_cast<qon::variant_t*>(value);
      return FindOrRemoveInVariant<char>(variant, task) ||
             FindOrRemoveInVariant<char16_t>(variant, task);
    }
    case ValueKind::kAny: {
      auto& any = *static_cast<qon::anyptr_t*>(value);
      const bool isFound = FindOrRemove(any, Task::kFind);
      if (isFound && task == Task::kRemove) {
        any = qon::RecordRef(any).Copy();  // copies of a record share those that it refers to
        FindOrRemove(any, Task::kRemove);
      }
      return isFound;
    }
    case ValueKind::kRecord:
      return FindOrRemove({type.record(), value}, task);
    case ValueKind::kList:
    case ValueKind::kOptional: {
      bool isFound = false;
      const std::size_t count = type.element->kind < ValueKind::kText ? 0 : type.count(value);
      for (std::size_t i = 0; i < count; ++i) {
        isFound |= FindOrRemove(*type.element, type.at(value, i), task);
      }
      return isFound;
    }
    default:
      return false;
  }
}

bool FindOrRemove(qon::RecordRef record, Task task) {
  if (!record) return false;
  bool isFound = false;
  for (const qon::Field& field : record.Type()->fields) {
    const bool isNumber = field.type->kind < ValueKind::kText;  // most are, of thousands of records
    if (!isNumber) isFound |= FindOrRemove(*field.type, field.locate(record.Value()), task);
  }
  return isFound;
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

void RemoveCredentials(qon::RecordRef record) { FindOrRemove(record, Task::kRemove); }

RecordWithoutCredentials::RecordWithoutCredentials(qon::RecordRef record) : m_record(record) {
  if (!FindOrRemove(record, Task::kFind)) return;
  m_copy = record.Copy();
  RemoveCredentials(m_copy);
}

}  // namespace bl
