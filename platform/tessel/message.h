// A message of the older framework: a class, an id and a typed buffer, delivered in the sender's
// thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <variant>

#include "qon/record.h"

namespace tessel {

using qon::result_t;

struct Object;

// What a message carries: nothing, a record, a text that receivers may replace, a number that they
// may set, an object of the framework, or plain bytes.
using MessageBuffer = std::variant<std::monostate, qon::RecordRef, std::u16string*, std::uint32_t*,
                                   Object*, std::span<std::uint8_t>>;

struct Message {
  std::uint32_t messageClass = 0;
  std::uint32_t messageId = 0;
  MessageBuffer buffer = {};
  Object* sender = nullptr;
  void* context = nullptr;
  Object* receivePoint = nullptr;

  // The record that came with the message; empty for anything else.
  qon::RecordRef Record() const {
    const auto* record = std::get_if<qon::RecordRef>(&buffer);
    return record ? *record : qon::RecordRef();
  }
  // The record as `T` or a type based on it; null when it is of another type or missing.
  template <class T>
  T* As() const {
    return Record().As<T>();
  }
};

}  // namespace tessel
