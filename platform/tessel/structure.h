// What the older framework's root object does with structures it knows only by their serial ids.
#pragma once

#include "qon/record.h"
#include "qon/result.h"

namespace tessel {

// A new structure with its default values; empty when the type is unknown.
inline qon::anyptr_t CreateStructure(qon::SerialId id) {
  const qon::TypeRecord* type = qon::FindType(id);
  return type ? qon::anyptr_t(*type, type->create()) : qon::anyptr_t();
}

// Copies the fields of the nearest type that both structures are based on. A strict assignment
// needs a source that is based on the target's own type.
inline qon::result_t Assign(qon::RecordRef target, qon::RecordRef source, bool strict = false) {
  if (!target || !source) return qon::eInvalidArgument;
  for (const qon::TypeRecord* type = target.Type(); type; type = type->base) {
    if (source.IsBasedOn(type->serid)) {
      type->assign(target.Value(), source.Value());
      return qon::sOk;
    }
    if (strict) return qon::Code(0x800000C0);
  }
  return qon::eInvalidType;
}

// Whether two structures have the same type and hold the same.
bool IsEqual(qon::RecordRef a, qon::RecordRef b);
// The same for two values of a field's type.
bool IsEqual(const qon::ValueType& type, const void* a, const void* b);

}  // namespace tessel
