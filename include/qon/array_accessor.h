// An array in a record whose type is only known at run time. Every operation checks what it is
// given and answers a result code.
#pragma once

#include "qon/exception.h"
#include "qon/record.h"

namespace qon {

class ArrayAccessor {
 public:
  // `type` is that of a list or a blob.
  explicit ArrayAccessor(const ValueType& type) : m_type(type) {}

  // New elements are empty or zero. A fixed array takes only its own length.
  result_t Resize(void* array, std::size_t count) const {
    if (!array) return eInvalidArgument;
    try {
      return m_type.resize(array, count);
    } catch (...) {
      return ManageException();
    }
  }
  result_t GetCount(const void* array, std::size_t* count) const {
    if (!array || !count) return eInvalidArgument;
    *count = m_type.count(array);
    return sOk;
  }
  result_t GetElement(const void* array, std::size_t index, void** element) const {
    if (!array || !element || index >= m_type.count(array)) return eInvalidArgument;
    *element = m_type.at(array, index);
    return sOk;
  }

  // Only records have a descriptor.
  result_t GetElementDescriptor(const TypeRecord** descriptor) const {
    if (!descriptor) return eInvalidArgument;
    *descriptor = m_type.element->record ? &m_type.element->record() : nullptr;
    return *descriptor ? sOk : eNotFound;
  }
  // As the original declares it: nothing to step through an array with.
  std::uint32_t GetElementSize() const {
    const ValueType& element = *m_type.element;
    return element.record ? element.record().declaredSize : element.size;
  }

 private:
  const ValueType& m_type;
};

}  // namespace qon
