// Values by number: what goes with a threat beside its record.
#pragma once

#include <cstdint>

#include "qon/object.h"
#include "qon/variant.h"

namespace bl {

struct IPropertyBagEnumerator : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD7D72096;
  virtual qon::result_t Reset() { return qon::eNotImplemented; }
  // In ascending order of the ids. Either pointer may be null.
  virtual qon::result_t Next(std::uint32_t* id, qon::variant_t* value) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Skip(std::uint32_t count) { return qon::eNotImplemented; }
};

struct IPropertyBag : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x3A4E9AE4;
  virtual qon::result_t Get(std::uint32_t id, qon::variant_t& value) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Put(std::uint32_t id, const qon::variant_t& value) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetEnumerator(IPropertyBagEnumerator** enumerator) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetCount(std::uint32_t& count) { return qon::eNotImplemented; }
};

// An empty one.
qon::objptr_t<IPropertyBag> CreatePropertyBag();

}  // namespace bl
