// How an object of the module answers the older framework's reads and writes of its properties, and
// how the module sets those of other objects.
#pragma once

#include <cstring>
#include <string>
#include <type_traits>

#include "platform/tessel/root.h"

namespace bl {

// Copies `size` bytes to the caller, or only counts them when he asks for the size.
qon::result_t WriteProperty(tessel::PropertyAccess& access, const void* data, std::uint32_t size);

// Numbers and pointers. Pointers have the width of this machine.
template <class Value>
requires std::is_trivially_copyable_v<Value> qon::result_t AccessValue(
    Value& value, tessel::PropertyAccess& access) {
  using tessel::PropertyAccess;
  if (access.mode == PropertyAccess::kNothing) return qon::sOk;
  if (access.mode == PropertyAccess::kGet) return WriteProperty(access, &value, sizeof value);
  if (!access.cursor) return qon::eInvalidArgument;
  if (access.size < sizeof value) return qon::eBufferTooSmall;
  std::memcpy(&value, access.cursor, sizeof value);
  access.total += sizeof value;
  access.cursor += sizeof value;
  return qon::sOk;
}

qon::result_t AccessText(std::u16string& text, tessel::PropertyAccess& access);

template <class Value>
requires std::is_trivially_copyable_v<Value> qon::result_t SetValue(tessel::Object& object,
                                                                    tessel::PropertyId id,
                                                                    Value value) {
  tessel::PropertyAccess access;
  access.cursor = reinterpret_cast<char*>(&value);
  access.size = sizeof value;
  access.mode = tessel::PropertyAccess::kSet;
  return object.AccessProperty(id, access);
}

qon::result_t SetText(tessel::Object& object, tessel::PropertyId id, std::u16string text);

}  // namespace bl
