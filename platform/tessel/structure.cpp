/*
 * Compares structures through their type descriptions, without knowing their C++ types. The two
 * IsEqual functions and the helpers call one another, so nested records, lists and references are
 * followed down to plain bytes, and the first difference ends the comparison.
 */
#include "platform/tessel/structure.h"

#include <algorithm>
#include <cstring>

namespace tessel {
namespace {

bool AreFieldsEqual(const qon::TypeRecord& type, const void* a, const void* b) {
  return std::all_of(type.fields.begin(), type.fields.end(), [=](const qon::Field& field) {
    return IsEqual(*field.type, field.locate(a), field.locate(b));
  });
}

// Lengths come first: lists of two and three elements differ before any element is read. Optionals
// take the same path.
bool AreElementsEqual(const qon::ValueType& type, const void* a, const void* b) {
  const std::size_t count = type.count(a);
  if (count != type.count(b)) return false;
  for (std::size_t i = 0; i < count; ++i) {
    if (!IsEqual(*type.element, type.at(a, i), type.at(b, i))) return false;
  }
  return true;
}

}  // namespace

bool IsEqual(qon::RecordRef a, qon::RecordRef b) {
  // Two empty references are equal, an empty and a filled one are not. The type may be asked for
  // only after this.
  if (!a || !b) return !a && !b;
  return a.Type()->serid == b.Type()->serid && AreFieldsEqual(*a.Type(), a.Value(), b.Value());
}

bool IsEqual(const qon::ValueType& type, const void* a, const void* b) {
  switch (type.kind) {
    case qon::ValueKind::kText:
    case qon::ValueKind::kWideText:
    case qon::ValueKind::kBlob:
      return std::ranges::equal(type.bytes(a), type.bytes(b));
    case qon::ValueKind::kRecord:
      return AreFieldsEqual(type.record(), a, b);
    case qon::ValueKind::kList:
    case qon::ValueKind::kOptional:
      return AreElementsEqual(type, a, b);
    case qon::ValueKind::kVariant:
      return *static_cast<const qon::variant_t*>(a) == *static_cast<const qon::variant_t*>(b);
    case qon::ValueKind::kAny:
      return IsEqual(*static_cast<const qon::anyptr_t*>(a), *static_cast<const qon::anyptr_t*>(b));
    // Objects are equal only when both fields hold the same pointer; their contents are not
    // compared.
    case qon::ValueKind::kObject:
      return std::memcmp(a, b, sizeof(void*)) == 0;
    default:
      return std::memcmp(a, b, type.size) == 0;
  }
}

}  // namespace tessel
