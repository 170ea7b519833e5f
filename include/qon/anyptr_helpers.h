// Records of any type, made and read by the type ids that the host knows.
#pragma once

#include "platform/qon/service_locator.h"
#include "qon/exception.h"
#include "qon/record.h"

namespace qon {

// The host's description of a record type. It throws when there is no host or it knows no such
// type.
const TypeRecord& GetStructDescriptor(IServiceLocator* locator, SerialId id);

// A new record of the type.
anyptr_t CreateAnyPtr(IServiceLocator* locator, SerialId id);

// A copy of a record whose type the host knows.
template <class Record>
anyptr_t MakeTypedPointer(IServiceLocator* locator, Record&& record) {
  GetStructDescriptor(locator, std::remove_cvref_t<Record>::serid);
  return anyptr_t(std::forward<Record>(record));
}

// The held record, which must be of this very type: one that is based on it will not do.
template <class Record>
Record& GetRecord(const anyptr_t& any) {
  if (!any || any.Type()->serid != Record::serid) {
    throw InvalidArgumentException("include\\qon/util/rtl_impl/anyptr_helpers", 60,
                                   eInvalidArgument,
                                   u"Containted serializable doesn`t match the requested one");
  }
  return *static_cast<Record*>(any.Value());
}

// Copies between two records of the same type.
void AssignRecord(RecordRef target, RecordRef source);

}  // namespace qon
