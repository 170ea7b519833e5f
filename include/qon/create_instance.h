// Makes objects for those who cannot take an exception:
//
//   result_t result = qon::CreateInstance<PropertyBag>(locator, bag.Ref());
#pragma once

#include "qon/exception.h"
#include "qon/object.h"

namespace qon {

// Objects that want the locator get it before the other arguments. What their construction throws
// is traced and becomes the result; the pointer is null then.
template <class Class, class Interface, class... Arguments>
result_t CreateInstance(IServiceLocator* locator, Interface** out, Arguments&&... arguments) {
  *out = nullptr;
  try {
    if constexpr (std::is_constructible_v<Class, IServiceLocator*, Arguments...>) {
      *out = MakeObject<Class>(locator, std::forward<Arguments>(arguments)...).Detach();
    } else {
      *out = MakeObject<Class>(std::forward<Arguments>(arguments)...).Detach();
    }
    return sOk;
  } catch (...) {
    return ManageException(locator, "Exception during object construction: ");
  }
}

}  // namespace qon
