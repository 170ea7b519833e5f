// The framework's tagged value.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "qon/object.h"

namespace qon {

struct TypeRecord;

// A 64-bit date value (type 12); a plain 64-bit number is another type.
struct DateValue {
  std::uint64_t value = 0;
  friend bool operator==(DateValue, DateValue) = default;
};

// A record of any type: a copy of its own, with its type. Empty by default.
class anyptr_t {
 public:
  anyptr_t() = default;
  // Copies the record; defined in record.h for every declared type.
  template <class Record>
  requires requires { std::remove_cvref_t<Record>::Type(); }
  explicit anyptr_t(Record&& record);
  anyptr_t(const TypeRecord& type, std::shared_ptr<void> value)
      : m_type(&type), m_value(std::move(value)) {}

  const TypeRecord* Type() const { return m_type; }
  void* Value() const { return m_value.get(); }
  explicit operator bool() const { return m_value != nullptr; }
  // The record as `Record`, or as a base of its type; null when it is of another type.
  template <class Record>
  Record* As() const;

 private:
  const TypeRecord* m_type = nullptr;
  std::shared_ptr<void> m_value;
};

using Blob = std::vector<std::uint8_t>;
struct Null {
  friend bool operator==(Null, Null) { return true; }
};

class variant_t {
 public:
  // The order is that of the alternatives below.
  enum Type : std::uint16_t {
    kEmpty = 0,
    kNull = 1,
    kBool = 2,
    kInt8 = 3,
    kInt16 = 4,
    kInt32 = 5,
    kInt64 = 6,
    kUInt8 = 7,
    kUInt16 = 8,
    kUInt32 = 9,
    kUInt64 = 10,
    kDouble = 11,
    kDate = 12,
    kObject = 13,
    kText = 14,
    kWideText = 15,
    kBlobRange = 16,
    kRecord = 17,
    kBlob = 0x1007,
    kArray = 0x4000,
  };
  using Array = std::vector<variant_t>;

  variant_t() = default;
  template <class T>
  requires(!std::is_same_v<std::decay_t<T>, variant_t> && !std::is_enum_v<std::decay_t<T>>)
      variant_t(T&& value)
      : m_value(std::forward<T>(value)) {}
  variant_t(const char* text) : m_value(std::string(text)) {}
  variant_t(const char16_t* text) : m_value(std::u16string(text)) {}

  Type GetType() const {
    static constexpr Type kTypes[] = {kEmpty, kNull,     kBool,   kInt8,   kInt16,  kInt32, kInt64,
                                      kUInt8, kUInt16,   kUInt32, kUInt64, kDouble, kDate,  kObject,
                                      kText,  kWideText, kBlob,   kRecord, kArray};
    return kTypes[m_value.index()];
  }
  bool IsEmpty() const { return m_value.index() == 0; }

  // The value when it has exactly this type.
  template <class T>
  const T* GetIf() const {
    return std::get_if<T>(&m_value);
  }

  // Any number (a date, too) as `T`, when it fits.
  template <class T>
  bool ToNumber(T& out) const {
    return std::visit(
        [&out]<class V>(const V& value) {
          if constexpr (std::is_same_v<V, DateValue>) {
            if (!std::in_range<T>(value.value)) return false;
            out = static_cast<T>(value.value);
            return true;
          } else if constexpr (std::is_same_v<V, bool>) {
            out = static_cast<T>(value);
            return true;
          } else if constexpr (std::is_integral_v<V>) {
            if (!std::in_range<T>(value)) return false;
            out = static_cast<T>(value);
            return true;
          } else {
            return false;
          }
        },
        m_value);
  }

  // Numbers are equal across their types when they stand for the same value (true for 1);
  // everything else only equals its own type.
  friend bool operator==(const variant_t& a, const variant_t& b);

  template <class Visitor>
  decltype(auto) Visit(Visitor&& visitor) const {
    return std::visit(std::forward<Visitor>(visitor), m_value);
  }

 private:
  std::variant<std::monostate, Null, bool, std::int8_t, std::int16_t, std::int32_t, std::int64_t,
               std::uint8_t, std::uint16_t, std::uint32_t, std::uint64_t, double, DateValue,
               objptr_t<IObject>, std::string, std::u16string, Blob, anyptr_t, Array>
      m_value;
};

}  // namespace qon
