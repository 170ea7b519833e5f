// Reading and writing the properties of the framework's objects, from both sides.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>

#include "platform/tessel/root.h"

namespace tessel {

inline constexpr std::int32_t kUtf16 = 1200;  // a code page

// For the caller: numbers, and pointers at the width of this machine.
template <class Value>
requires std::is_trivially_copyable_v<Value> result_t SetValue(Object& object, PropertyId id,
                                                               Value value) {
  PropertyAccess access{reinterpret_cast<char*>(&value), sizeof value};
  access.mode = PropertyAccess::kSet;
  return object.AccessProperty(id, access);
}
template <class Value>
requires std::is_trivially_copyable_v<Value> result_t GetValue(Object& object, PropertyId id,
                                                               Value& value) {
  PropertyAccess access{reinterpret_cast<char*>(&value), sizeof value};
  return object.AccessProperty(id, access);
}
inline result_t SetText(Object& object, PropertyId id, std::u16string text) {
  PropertyAccess access{reinterpret_cast<char*>(text.data()),
                        static_cast<std::uint32_t>(2 * text.size())};
  access.codePage = kUtf16;
  access.mode = PropertyAccess::kSet;
  return object.AccessProperty(id, access);
}
inline result_t GetText(Object& object, PropertyId id, std::u16string& text) {
  PropertyAccess size;
  result_t result = object.AccessProperty(id, size);
  if (result < 0) return result;
  std::u16string value(size.total / 2, u'\0');
  PropertyAccess access{reinterpret_cast<char*>(value.data()), size.total};
  if (!value.empty()) result = object.AccessProperty(id, access);
  if (result < 0) return result;
  text = value.c_str();  // without its terminator
  return result;
}

// For the object: copies `size` bytes to the caller, or only counts them when he asks for the size.
inline result_t WriteProperty(PropertyAccess& access, const void* data, std::uint32_t size) {
  access.total += size;
  if (!access.cursor) return qon::sOk;
  if (access.size < access.total) return qon::eBufferTooSmall;
  if (size != 0) std::memcpy(access.cursor, data, size);
  access.cursor += size;
  return qon::sOk;
}

template <class Value>
requires std::is_trivially_copyable_v<Value> result_t AccessValue(Value& value,
                                                                  PropertyAccess& access) {
  if (access.mode == PropertyAccess::kNothing) return qon::sOk;
  if (access.mode == PropertyAccess::kGet) return WriteProperty(access, &value, sizeof value);
  if (!access.cursor) return qon::eInvalidArgument;
  if (access.size < sizeof value) return qon::eBufferTooSmall;
  std::memcpy(&value, access.cursor, sizeof value);
  access.total += sizeof value;
  access.cursor += sizeof value;
  return qon::sOk;
}

// Bytes of another code page than UTF-16 are taken one for each unit.
inline result_t AccessText(std::u16string& text, PropertyAccess& access) {
  switch (access.mode) {
    case PropertyAccess::kGet: {
      // With its terminator; nothing for an empty text.
      const auto size = text.empty() ? 0 : static_cast<std::uint32_t>(2 * text.size() + 2);
      return WriteProperty(access, text.c_str(), size);
    }
    case PropertyAccess::kTextType:
      access.codePage = kUtf16;
      return qon::sOk;
    case PropertyAccess::kNothing:
      return qon::sOk;
    default:
      break;
  }
  if (!access.cursor && access.size != 0) return qon::eInvalidArgument;
  std::u16string value;
  if (access.codePage == kUtf16) {
    value.resize(access.size / 2);
    if (!value.empty()) std::memcpy(value.data(), access.cursor, 2 * value.size());
  } else {
    for (std::uint32_t i = 0; i < access.size; ++i) {
      value += static_cast<unsigned char>(access.cursor[i]);
    }
  }
  if (const auto end = value.find(u'\0'); end != value.npos) value.resize(end);
  text = std::move(value);
  access.total += access.size;
  return qon::sOk;
}

}  // namespace tessel
