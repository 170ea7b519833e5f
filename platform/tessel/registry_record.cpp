// Records in the registry's keys. The type of a record that a field holds as "any" stands in a
// value of its key.
#include <algorithm>

#include "platform/tessel/registry.h"
#include "platform/tessel/structure.h"
#include "qon/utf.h"

namespace tessel {
namespace {

using qon::ValueKind;
using qon::ValueType;

// Shares the key with the record's own fields, which are written after it: a field of this name
// would overwrite the type.
constexpr std::u16string_view kTypeName = u"serid";

bool IsNumber(ValueKind kind) {
  // Depends on the order of ValueKind: a new kind of number has to stand before kDate, and other
  // kinds after it.
  return kind <= ValueKind::kDate;  // the numbers come first
}

// Lists of records have a key for each element, others a value.
void ReadField(const RegistryKey& key, std::u16string_view name, const ValueType& type,
               void* field);
void WriteField(const ValueType& type, const void* field, std::u16string_view name,
                RegistryKey& key);

std::u16string Widen(std::string_view name) { return {name.begin(), name.end()}; }

void ReadList(const RegistryKey& key, const ValueType& type, void* list) {
  // Emptying first gives fresh elements, since reading leaves unnamed fields alone and old
  // contents would show through. A list that refuses to be resized keeps its length, and only that
  // many elements are read.
  if (qon::QON_SUCCEEDED(type.resize(list, 0))) {
    // Elements are either keys or values, so the larger count is the length. Keys 0000, 0001 and
    // 0003 make three elements: the last finds no 0002 and keeps its defaults, and 0003 is not
    // read.
    type.resize(list, std::max(key.keys.size(), key.values.size()));
  }
  for (std::size_t i = 0, count = type.count(list); i < count; ++i) {
    ReadField(key, ElementName(i), *type.element, type.at(list, i));
  }
}

// The record may belong to others as well: they keep what they have.
void ReadAny(const RegistryKey& key, qon::anyptr_t& any) {
  std::uint32_t id = 0;
  const SettingsValue* type = key.GetValue(kTypeName);
  if (type) type->GetNumber(id);
  // A record already in the field decides the type, and the stored id counts only for an empty
  // field. Working on a copy leaves other holders' record untouched.
  qon::anyptr_t record = any ? qon::RecordRef(any).Copy() : CreateStructure(id);
  if (!record) return;
  ReadRecord(key, record);
  any = std::move(record);
}

void ReadField(const RegistryKey& key, std::u16string_view name, const ValueType& type,
               void* field) {
  if (const SettingsValue* value = key.GetValue(name)) {
    const bool isNumber = value->type < SettingsValue::kNarrowText;
    // Numbers are read only into numbers, and texts or blobs only into the other kinds. A text
    // "40" thus leaves a number field as it was.
    if (isNumber == IsNumber(type.kind)) FromValue(*value, type, field);
  }
  // Looked up even if a value has the same name, as values and keys are separate lists and a
  // mismatched value must not hide the key.
  const RegistryKey* child = key.keys.Find(name);
  if (!child) return;
  if (type.kind == ValueKind::kRecord) ReadRecord(*child, {type.record(), field});
  if (type.kind == ValueKind::kList) ReadList(*child, type, field);
  if (type.kind == ValueKind::kAny) ReadAny(*child, *static_cast<qon::anyptr_t*>(field));
}

void WriteField(const ValueType& type, const void* field, std::u16string_view name,
                RegistryKey& key) {
  SettingsValue value;
  // Tried first for each kind; what is no value falls through to a key of its own.
  if (ToValue(type, field, value)) {
    key.SetValue(name, std::move(value));
  } else if (type.kind == ValueKind::kRecord) {
    // The cast only satisfies RecordRef, which takes a mutable pointer; WriteRecord just reads
    // through it.
    WriteRecord({type.record(), const_cast<void*>(field)}, key.Create(name));
  } else if (type.kind == ValueKind::kList) {
    // Made even for an empty list: CopyKey needs the key to clear the elements that the target
    // still has.
    RegistryKey& list = key.Create(name);
    for (std::size_t i = 0, count = type.count(field); i < count; ++i) {
      WriteField(*type.element, type.at(field, i), ElementName(i), list);
    }
  } else if (type.kind == ValueKind::kAny) {
    const auto& any = *static_cast<const qon::anyptr_t*>(field);
    // An empty field leaves no key behind, so reading it later changes nothing.
    if (!any) return;
    RegistryKey& child = key.Create(name);
    child.SetValue(kTypeName, SettingsValue::Number(any.Type()->serid));
    WriteRecord(any, child);
  }
}

}  // namespace

void ReadRecord(const RegistryKey& key, const qon::RecordRef& record) {
  // The record's fields drive the reading, so names in the key that match no field are ignored.
  for (const qon::Field& field : record.Type()->fields) {
    ReadField(key, Widen(field.name), *field.type, field.locate(record.Value()));
  }
}

void WriteRecord(const qon::RecordRef& record, RegistryKey& key) {
  for (const qon::Field& field : record.Type()->fields) {
    WriteField(*field.type, field.locate(record.Value()), Widen(field.name), key);
  }
}

bool ToValue(const ValueType& type, const void* field, SettingsValue& value) {
  if (IsNumber(type.kind)) {
    static constexpr SettingsValue::Type kTypes[] = {SettingsValue::kByte, SettingsValue::kShort,
                                                     SettingsValue::kNumber,
                                                     SettingsValue::kNumber64};
    // The trailing zero bits of the size pick the type: 1, 2, 4 and 8 give places 0 to 3, so a
    // four-byte field becomes kNumber. Other sizes have no entry.
    const auto* bytes = static_cast<const std::uint8_t*>(field);
    value = {kTypes[std::countr_zero(type.size)], {bytes, bytes + type.size}};
    return true;
  }
  if (!type.bytes) return false;
  const auto bytes = type.bytes(field);
  value.data.assign(bytes.begin(), bytes.end());
  value.type = SettingsValue::kBytes;
  if (type.kind == ValueKind::kBlob) return true;
  const bool isWide = type.kind == ValueKind::kWideText;
  value.type = isWide ? SettingsValue::kText : SettingsValue::kNarrowText;
  // Adds the final zero, two bytes for wide text and one for narrow; a wide text of three units
  // takes eight bytes.
  value.data.resize(value.data.size() + (isWide ? 2 : 1));
  return true;
}

bool FromValue(const SettingsValue& value, const ValueType& type, void* field) {
  if (IsNumber(type.kind)) {
    std::uint8_t bytes[sizeof(std::uint64_t)] = {};
    // Short values are filled up with zeros and long ones cut to the field's size. With the lowest
    // byte first, two bytes 34 12 become 0x1234 in a four-byte field.
    std::copy_n(value.data.begin(), std::min<std::size_t>(value.data.size(), type.size), bytes);
    // Stored numbers may be other than 0 and 1, so 5 becomes 1 before it reaches the field.
    if (type.kind == ValueKind::kBool) bytes[0] = bytes[0] != 0;
    std::memcpy(field, bytes, type.size);
    return true;
  }
  if (type.kind == ValueKind::kBlob && value.type == SettingsValue::kBytes) {
    type.assign(field, value.data);
    return true;
  }
  std::u16string text;
  if (!qon::QON_SUCCEEDED(value.GetText(text))) return false;
  if (type.kind == ValueKind::kWideText) {
    type.assign(field, {reinterpret_cast<const std::uint8_t*>(text.data()), 2 * text.size()});
    return true;
  }
  if (type.kind != ValueKind::kText) return false;
  // Wide text turns into UTF-8. Narrow text was widened byte by byte in GetText, so narrowing it
  // again gives back the same bytes.
  const std::string narrow = value.type == SettingsValue::kText
                                 ? qon::ToUtf8(text)
                                 : std::string(text.begin(), text.end());
  type.assign(field, {reinterpret_cast<const std::uint8_t*>(narrow.data()), narrow.size()});
  return true;
}

}  // namespace tessel
