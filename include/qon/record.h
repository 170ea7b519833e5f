// Records: plain structures with a serial id and named fields. One declaration
//
//   struct ScanStarted {
//     static constexpr qon::SerialId serid = 0x51DFDE54;
//     std::uint32_t taskId = 0;
//     std::u16string taskName;
//     QON_FIELDS(ScanStarted, taskId, taskName)
//   };
//
// and one line in the .cpp beside it, outside of any namespace,
//
//   QON_RECORD(bl::ScanStarted)
//
// give the type record, from which the serialisers, the registry, the traces and everything else
// that handles records without knowing them take what they need.
//
// A record with a base derives from it and says `using Base = ...`: the base's fields come first.
// The base says `using Extended = ` and its own name: whoever holds a constant reference to it
// cannot know which record is behind, so that no RecordRef is made of such a reference. Functions
// that pass a record on take the RecordRef.
//
// Fields may be numbers, enumerations, bool, texts, blobs, other records, std::vector, std::array
// and std::optional of these, variant_t, anyptr_t and objects. The layout of the original (32-bit
// sizes, byte positions) is data for those who ask for it, never used to allocate or to address.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "qon/object.h"
#include "qon/result.h"
#include "qon/variant.h"

namespace qon {

struct TypeRecord;

enum class ValueKind : std::uint8_t {
  kBool,
  kSigned,
  kUnsigned,
  kReal,
  kDate,
  kText,      // narrow
  kWideText,  // UTF-16
  kBlob,
  kRecord,
  kList,
  kOptional,
  kVariant,
  kAny,     // anyptr_t
  kObject,  // a reference; never written
};

// What one C++ type is as a field. `code` is the number that the framework gives the type.
struct ValueType {
  ValueKind kind;
  std::uint16_t code;
  std::uint32_t size;  // of a number or a text, as the original declares it
  const TypeRecord& (*record)() = nullptr;
  // Texts and blobs, as their bytes (two a unit for wide text).
  std::span<const std::uint8_t> (*bytes)(const void*) = nullptr;
  void (*assign)(void*, std::span<const std::uint8_t>) = nullptr;
  // Lists, blobs and optionals. A fixed array refuses any length but its own with "unexpected".
  const ValueType* element = nullptr;
  std::size_t (*count)(const void*) = nullptr;
  void* (*at)(const void*, std::size_t) = nullptr;
  result_t (*resize)(void*, std::size_t) = nullptr;
};

struct Field {
  const char* name;
  const ValueType* type;
  std::size_t place;  // in the structure as it is compiled here
  // A text in which "%ProductRoot%" and its like are replaced before a task gets it: the record
  // names such fields in `static constexpr const char* expanded[]`.
  bool isExpanded = false;

  void* locate(const void* record) const {
    return static_cast<char*>(const_cast<void*>(record)) + place;
  }
  template <class T>
  T& In(const void* record) const {
    return *static_cast<T*>(locate(record));
  }
};

struct TypeRecord {
  SerialId serid;
  const char* name;
  const TypeRecord* base;     // may be null
  std::vector<Field> fields;  // the base's first
  std::unique_ptr<char[]> ownNames;
  std::size_t size;
  std::uint32_t declaredSize;  // of the original's 32-bit layout; 0 when nobody asks for it
  std::shared_ptr<void> (*create)();
  std::shared_ptr<void> (*copy)(const void*);
  void (*assign)(void* target, const void* source);

  // Whether records of this type can stand for `id`: itself, a base, or any (all ones).
  bool IsBasedOn(SerialId id) const {
    if (id == ~SerialId{0}) return true;
    for (const TypeRecord* type = this; type; type = type->base) {
      if (type->serid == id) return true;
    }
    return false;
  }
  const Field* Find(std::string_view fieldName) const {
    for (const Field& field : fields) {
      if (fieldName == field.name) return &field;
    }
    return nullptr;
  }
};

// Numbers as the widest type of their kind; bool and dates are unsigned here.
std::int64_t ReadSigned(const ValueType& type, const void* value);
std::uint64_t ReadUnsigned(const ValueType& type, const void* value);
// False when the number does not fit; the value is unchanged then.
bool WriteSigned(const ValueType& type, void* value, std::int64_t number);
bool WriteUnsigned(const ValueType& type, void* value, std::uint64_t number);

// Every declared record type of the process, found by its serial id. The newest declaration wins,
// and goes with the library that made it.
class TypeRegistration {
 public:
  explicit TypeRegistration(const TypeRecord& (*type)());
  ~TypeRegistration();
  TypeRegistration(const TypeRegistration&) = delete;

 private:
  const TypeRecord& (*m_type)();
};
const TypeRecord* FindType(SerialId id);

// Whether a reference to the record, as the argument is, can hide a record that stands on it.
template <class Record>
inline constexpr bool mayBeAnother = false;
template <class Record>
requires requires { typename Record::Extended; }
inline constexpr bool mayBeAnother<const Record> =
    std::is_same_v<typename Record::Extended, Record>;

template <class Record>
concept DeclaredRecord = requires {
  Record::Type();
};

template <class Reference>
const TypeRecord& TypeBehind() {
  static_assert(!mayBeAnother<std::remove_reference_t<Reference>>,
                "the record's type would be lost: take the RecordRef that it came as");
  return std::remove_cvref_t<Reference>::Type();
}

// A record of any type that somebody else holds. What crosses an interface as "a structure" is one
// of these; anyptr_t keeps a copy.
class RecordRef {
 public:
  RecordRef() = default;
  RecordRef(const TypeRecord& type, void* value) : m_type(&type), m_value(value) {}
  RecordRef(const anyptr_t& any) : m_type(any.Type()), m_value(any.Value()) {}
  template <class Record>
  requires DeclaredRecord<std::remove_cvref_t<Record>> RecordRef(Record&& record)
      : m_type(&TypeBehind<Record>()), m_value(const_cast<std::remove_cvref_t<Record>*>(&record)) {}

  explicit operator bool() const { return m_value != nullptr; }
  const TypeRecord* Type() const { return m_type; }
  void* Value() const { return m_value; }
  bool IsBasedOn(SerialId id) const { return m_value && m_type->IsBasedOn(id); }
  template <class Record>
  Record* As() const {
    return IsBasedOn(Record::serid) ? static_cast<Record*>(m_value) : nullptr;
  }
  anyptr_t Copy() const { return m_value ? anyptr_t(*m_type, m_type->copy(m_value)) : anyptr_t(); }

 private:
  const TypeRecord* m_type = nullptr;
  void* m_value = nullptr;
};

namespace detail {

template <class T>
struct IsVector : std::false_type {};
template <class T>
struct IsVector<std::vector<T>> : std::true_type {};
template <class T>
struct IsArray : std::false_type {};
template <class T, std::size_t size>
struct IsArray<std::array<T, size>> : std::true_type {};
template <class T>
struct IsOptional : std::false_type {};
template <class T>
struct IsOptional<std::optional<T>> : std::true_type {};
template <class T>
struct IsObject : std::false_type {};
template <class T>
struct IsObject<objptr_t<T>> : std::true_type {};

// Any contiguous container of plain units: both standard strings, both framework strings, bytes.
template <class T>
constexpr ValueType Units(ValueKind kind, std::uint16_t code) {
  ValueType type{kind, code, 32};
  type.bytes = [](const void* value) {
    const auto& text = *static_cast<const T*>(value);
    return std::span(reinterpret_cast<const std::uint8_t*>(text.data()),
                     text.size() * sizeof(*text.data()));
  };
  type.assign = [](void* value, std::span<const std::uint8_t> bytes) {
    using Unit = std::remove_cvref_t<decltype(*std::declval<T&>().data())>;
    T text;
    text.resize(bytes.size() / sizeof(Unit));
    if (text.size()) std::memcpy(text.data(), bytes.data(), text.size() * sizeof(Unit));
    *static_cast<T*>(value) = std::move(text);
  };
  return type;
}

template <class T>
const ValueType& TypeOf();

template <class T>
void AddElements(ValueType& type) {
  type.element = &TypeOf<typename T::value_type>();
  type.count = [](const void* value) { return static_cast<const T*>(value)->size(); };
  type.at = [](const void* value, std::size_t index) -> void* {
    return &(*static_cast<T*>(const_cast<void*>(value)))[index];
  };
  type.resize = [](void* value, std::size_t count) -> result_t {
    auto& list = *static_cast<T*>(value);
    if constexpr (IsArray<T>::value) {
      return count == list.size() ? sOk : eUnexpected;
    } else {
      list.resize(count);
      return sOk;
    }
  };
}

template <class T>
ValueType MakeValueType() {
  using Kind = ValueKind;
  if constexpr (std::is_same_v<T, bool>) {
    return {Kind::kBool, 0x26, sizeof(T)};
  } else if constexpr (std::is_same_v<T, DateValue>) {
    return {Kind::kDate, 0x27, sizeof(T)};
  } else if constexpr (std::is_enum_v<T>) {
    return MakeValueType<std::underlying_type_t<T>>();
  } else if constexpr (std::is_integral_v<T>) {
    constexpr std::uint16_t codes[] = {0, 0x0F, 0x11, 0, 0x12, 0, 0, 0, 0x13};
    return {std::is_signed_v<T> ? Kind::kSigned : Kind::kUnsigned, codes[sizeof(T)], sizeof(T)};
  } else if constexpr (std::is_floating_point_v<T>) {
    return {Kind::kReal, 0x14, sizeof(T)};
  } else if constexpr (std::is_same_v<T, Blob>) {
    ValueType type = Units<T>(Kind::kBlob, 0x200F);
    AddElements<T>(type);
    return type;
  } else if constexpr (std::is_same_v<T, variant_t>) {
    return {Kind::kVariant, 0x28, 0};
  } else if constexpr (std::is_same_v<T, anyptr_t>) {
    return {Kind::kAny, 0x29, 0};
  } else if constexpr (IsObject<T>::value) {
    return {Kind::kObject, 0x2A, 0};
  } else if constexpr (requires { T::Type(); }) {
    ValueType type{Kind::kRecord, 0x42, 0};
    type.record = &T::Type;
    return type;
  } else if constexpr (IsOptional<T>::value) {
    using Element = typename T::value_type;
    ValueType type{Kind::kOptional, TypeOf<Element>().code, 0};
    type.element = &TypeOf<Element>();
    type.count = [](const void* value) -> std::size_t {
      return static_cast<const T*>(value)->has_value();
    };
    type.at = [](const void* value, std::size_t) -> void* {
      return &**static_cast<T*>(const_cast<void*>(value));
    };
    type.resize = [](void* value, std::size_t count) {
      auto& optional = *static_cast<T*>(value);
      if (count == 0) optional.reset();
      if (count == 1 && !optional) optional.emplace();
      return count <= 1 ? sOk : eUnexpected;
    };
    return type;
  } else if constexpr (IsVector<T>::value || IsArray<T>::value) {
    static_assert(!std::is_same_v<T, std::vector<bool>>, "a bit has no address");
    const std::uint16_t elementCode = TypeOf<typename T::value_type>().code;
    ValueType type{Kind::kList, static_cast<std::uint16_t>(0x2000 + elementCode), 0};
    AddElements<T>(type);
    return type;
  } else if constexpr (sizeof(*std::declval<T&>().data()) == 2) {
    return Units<T>(Kind::kWideText, 0x40);
  } else {
    return Units<T>(Kind::kText, 0x21);
  }
}

template <class T>
const ValueType& TypeOf() {
  static const ValueType type = MakeValueType<T>();
  return type;
}

// Adds a record's own fields to its type. Their names come as one text, separated by commas.
class FieldCollector {
 public:
  FieldCollector(TypeRecord& type, const void* record, const char* names);
  template <class... Members>
  void operator()(Members&... members) {
    (Add(&members, TypeOf<Members>()), ...);
  }

 private:
  void Add(const void* member, const ValueType& type);

  TypeRecord& m_type;
  const char* m_record;
  const char* m_name;
};

template <class Record>
TypeRecord MakeTypeRecord() {
  TypeRecord type{};
  type.serid = Record::serid;
  type.name = Record::RecordName();
  if constexpr (requires { typename Record::Base; }) {
    static_assert(std::is_same_v<typename Record::Base::Extended, typename Record::Base>,
                  "the base says `using Extended = ` and its own name");
    // A base begins where the record begins, so its fields are found through the record's address.
    type.base = &Record::Base::Type();
    type.fields = type.base->fields;
  }
  const auto sample = std::make_unique<Record>();
  sample->VisitOwnFields(FieldCollector(type, sample.get(), Record::OwnFieldNames()));
  if constexpr (requires { Record::expanded; }) {
    for (const char* field : Record::expanded) {
      for (Field& own : type.fields) own.isExpanded |= std::strcmp(own.name, field) == 0;
    }
  }
  type.size = sizeof(Record);
  if constexpr (requires { Record::declaredSize; }) type.declaredSize = Record::declaredSize;
  type.create = []() -> std::shared_ptr<void> { return std::make_shared<Record>(); };
  type.copy = [](const void* source) -> std::shared_ptr<void> {
    return std::make_shared<Record>(*static_cast<const Record*>(source));
  };
  type.assign = [](void* target, const void* source) {
    *static_cast<Record*>(target) = *static_cast<const Record*>(source);
  };
  return type;
}

}  // namespace detail

template <class Record>
requires requires { std::remove_cvref_t<Record>::Type(); }
anyptr_t::anyptr_t(Record&& record)
    : m_type(&TypeBehind<Record>()),
      m_value(std::make_shared<std::remove_cvref_t<Record>>(std::forward<Record>(record))) {}

template <class Record>
Record* anyptr_t::As() const {
  return m_type && m_type->IsBasedOn(Record::serid) ? static_cast<Record*>(m_value.get()) : nullptr;
}

}  // namespace qon

#define QON_FIELDS(Record, ...)                               \
  static const ::qon::TypeRecord& Type();                     \
  static const char* RecordName() { return #Record; }         \
  static const char* OwnFieldNames() { return #__VA_ARGS__; } \
  template <class Visitor>                                    \
  void VisitOwnFields(Visitor&& visit) {                      \
    visit(__VA_ARGS__);                                       \
  }

// Compiles the record's type record, in one place, and makes it known to FindType.
#define QON_RECORD(Record)                                                         \
  const ::qon::TypeRecord& Record::Type() {                                        \
    static const ::qon::TypeRecord type = ::qon::detail::MakeTypeRecord<Record>(); \
    return type;                                                                   \
  }                                                                                \
  static const ::qon::TypeRegistration QON_UNIQUE(qonRegistration){&Record::Type};
#define QON_UNIQUE(name) QON_JOIN(name, __COUNTER__)
#define QON_JOIN(a, b) QON_JOIN_NOW(a, b)
#define QON_JOIN_NOW(a, b) a##b
