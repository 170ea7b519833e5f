// The object that comes as the context of a message about a detection. It may lie in others, such
// as archives, and knows under what circumstances it was found.
#pragma once

#include <cstdint>

#include "platform/tessel/property.h"

namespace tessel {

namespace detected_object {
inline constexpr PropertyId kParent = 0x20C00046;  // an Object; not there for the outermost one
// The user context, an Object, is in a property that has its id from its name.
inline constexpr const char* kUserContext = "npUserContext";
}  // namespace detected_object

// Of the user context.
namespace user_context {
inline constexpr PropertyId kMimeFileName = 0x976F5C34;
inline constexpr PropertyId kReferer = 0xB9F99CDD;
inline constexpr PropertyId kHostAddress = 0x812DB970;
inline constexpr PropertyId kIsInMemory = 0x2110D3A7;  // a byte
}  // namespace user_context

inline constexpr std::uint32_t kObjectProperty = 0x08C00000;  // a type

// Exported as (1, 0x3C95E80A). The same name always has the same id.
using RegisterPropertyFunction = result_t (*)(const char* name, std::uint32_t type, PropertyId* id);
inline constexpr std::uint32_t kRegisterProperty = 0x3C95E80A;

// Null when there is none.
inline Object* GetObject(Object& object, PropertyId id) {
  Object* value = nullptr;
  return GetValue(object, id, value) >= 0 ? value : nullptr;
}

}  // namespace tessel
