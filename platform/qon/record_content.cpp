#include "platform/qon/record_content.h"

#include "platform/qon/document.h"
#include "platform/qon/value_bytes.h"
#include "qon/utf.h"

namespace fake {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;
using qon::StorageContent;
using qon::TypeRecord;
using qon::ValueKind;
using qon::ValueType;
using qon::variant_t;
using Member = StorageContent::Member;

// Remembers where in the record the work is, for the error's text.
struct Place {
  const TypeRecord* type = nullptr;
  const char* field = nullptr;
  std::optional<std::size_t> index;

  std::string Text() const {
    std::string text = "Object name: " + std::string(type ? type->name : "");
    if (field) text += ", Field name: " + std::string(field);
    if (index) text += ", Index: " + std::to_string(*index);
    return text;
  }
};

class Level {
 public:
  explicit Level(int& depth) : m_depth(++depth) {}
  ~Level() { --m_depth; }
  bool IsTooDeep() const { return m_depth > kMaximumDepth; }

 private:
  int& m_depth;
};

double ReadReal(const ValueType& type, const void* value) {
  return type.size == sizeof(float) ? *static_cast<const float*>(value)
                                    : *static_cast<const double*>(value);
}

void WriteReal(const ValueType& type, void* value, double number) {
  if (type.size == sizeof(float)) {
    *static_cast<float*>(value) = static_cast<float>(number);
  } else {
    *static_cast<double*>(value) = number;
  }
}

template <class Text>
Text BytesAs(std::span<const std::uint8_t> bytes) {
  Text text(bytes.size() / sizeof(typename Text::value_type), 0);
  if (!text.empty()) std::memcpy(text.data(), bytes.data(), bytes.size());
  return text;
}

template <class Text>
std::span<const std::uint8_t> AsBytes(const Text& text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()),
          text.size() * sizeof(typename Text::value_type)};
}

variant_t ReadNumber(const ValueType& type, const void* value) {
  const bool isSigned = type.kind == ValueKind::kSigned;
  const std::uint64_t number = ReadUnsigned(type, value);
  switch (type.size) {
    case 1:
      return isSigned ? variant_t(std::int8_t(number)) : variant_t(std::uint8_t(number));
    case 2:
      return isSigned ? variant_t(std::int16_t(number)) : variant_t(std::uint16_t(number));
    case 4:
      return isSigned ? variant_t(std::int32_t(number)) : variant_t(std::uint32_t(number));
    default:
      return isSigned ? variant_t(std::int64_t(number)) : variant_t(number);
  }
}

class Writer {
 public:
  result_t WriteRecord(const TypeRecord& type, const void* record, StorageContent& content) {
    const Level level(m_depth);
    if (level.IsTooDeep()) return qon::eInvalidSize;
    for (const qon::Field& field : type.fields) {
      if (field.type->kind == ValueKind::kObject) continue;
      place = {&type, field.name, {}};
      Member& member = content.members.emplace_back(field.name);
      const result_t result = WriteValue(*field.type, field.locate(record), member);
      if (!QON_SUCCEEDED(result)) return result;
    }
    return qon::sOk;
  }

  Place place;

 private:
  // What isn't there is written as "null", so that reading it back takes away what is there.
  result_t WriteValue(const ValueType& type, const void* value, Member& member) {
    switch (type.kind) {
      case ValueKind::kBool:
        member.value = *static_cast<const bool*>(value);
        break;
      case ValueKind::kSigned:
      case ValueKind::kUnsigned:
        member.value = ReadNumber(type, value);
        break;
      case ValueKind::kReal:
        member.value = ReadReal(type, value);
        break;
      case ValueKind::kDate:
        member.value = *static_cast<const qon::DateValue*>(value);
        break;
      case ValueKind::kText:
        member.value = BytesAs<std::string>(type.bytes(value));
        break;
      case ValueKind::kWideText:
        member.value = BytesAs<std::u16string>(type.bytes(value));
        break;
      case ValueKind::kBlob:
        member.value = BytesAs<qon::Blob>(type.bytes(value));
        break;
      case ValueKind::kRecord:
        return WriteRecord(type.record(), value, AddNode(member));
      case ValueKind::kList:
        return WriteList(type, value, AddNode(member));
      case ValueKind::kOptional:
        if (type.count(value)) return WriteValue(*type.element, type.at(value, 0), member);
        member.value = qon::Null();
        break;
      case ValueKind::kVariant:
        return WriteVariant(*static_cast<const variant_t*>(value), member);
      case ValueKind::kAny:
        return WriteAny(*static_cast<const qon::anyptr_t*>(value), member);
      case ValueKind::kObject:
        member.value = qon::Null();
        break;
    }
    return qon::sOk;
  }

  static StorageContent& AddNode(Member& member) {
    member.node = std::make_shared<StorageContent>();
    return *member.node;
  }

  result_t WriteList(const ValueType& type, const void* list, StorageContent& content) {
    const Level level(m_depth);
    if (level.IsTooDeep()) return qon::eInvalidSize;
    const Place listPlace = place;
    content.isList = true;
    for (std::size_t i = 0, count = type.count(list); i < count; ++i) {
      place = listPlace;
      place.index = i;
      const result_t result =
          WriteValue(*type.element, type.at(list, i), content.members.emplace_back());
      if (!QON_SUCCEEDED(result)) return result;
    }
    return qon::sOk;
  }

  result_t WriteAny(const qon::anyptr_t& any, Member& member) {
    if (!any) {
      member.value = qon::Null();
      return qon::sOk;
    }
    StorageContent& content = AddNode(member);
    content.type = any.Type()->serid;
    return WriteRecord(*any.Type(), any.Value(), content);
  }

  result_t WriteVariant(const variant_t& value, Member& member) {
    if (const auto* any = value.GetIf<qon::anyptr_t>()) return WriteAny(*any, member);
    if (value.GetType() == variant_t::kObject) return qon::eNotSupported;
    const auto* array = value.GetIf<variant_t::Array>();
    if (!array) {
      member.value = value;
      return qon::sOk;
    }
    return WriteList(qon::detail::TypeOf<variant_t::Array>(), array, AddNode(member));
  }

  int m_depth = 0;
};

class Reader {
 public:
  result_t ReadRecord(const TypeRecord& type, void* record, const StorageContent& content) {
    const Level level(m_depth);
    if (level.IsTooDeep()) return qon::eInvalidSize;
    for (const Member& member : content.members) {
      const qon::Field* field = type.Find(member.name);
      if (!field) continue;
      place = {&type, field->name, {}};
      const result_t result = ReadValue(*field->type, field->locate(record), member);
      if (!QON_SUCCEEDED(result)) return result;
    }
    return qon::sOk;
  }

  result_t ReadAny(const StorageContent& content, qon::anyptr_t& any) {
    const TypeRecord* type = qon::FindType(content.type);
    if (!type) return qon::eMetaInformationNotFound;
    qon::anyptr_t record(*type, type->create());
    const result_t result = ReadRecord(*type, record.Value(), content);
    if (QON_SUCCEEDED(result)) any = std::move(record);
    return result;
  }

  Place place;

 private:
  result_t ReadValue(const ValueType& type, void* value, const Member& member) {
    const bool isNull = !member.node && member.value.GetType() == variant_t::kNull;
    switch (type.kind) {
      case ValueKind::kObject:
        return qon::sOk;
      case ValueKind::kOptional:
        type.resize(value, 0);
        if (isNull) return qon::sOk;
        type.resize(value, 1);
        return ReadValue(*type.element, type.at(value, 0), member);
      case ValueKind::kVariant:
        return ReadVariant(*static_cast<variant_t*>(value), member);
      case ValueKind::kAny: {
        auto& any = *static_cast<qon::anyptr_t*>(value);
        any = {};
        return isNull ? qon::sOk : member.node ? ReadAny(*member.node, any) : qon::eInvalidType;
      }
      case ValueKind::kRecord:
        if (!member.node || member.node->isList) return qon::eInvalidType;
        return ReadRecord(type.record(), value, *member.node);
      case ValueKind::kList:
        if (!member.node || !member.node->isList) return qon::eInvalidType;
        return ReadList(type, value, *member.node);
      default:
        if (member.node) return qon::eInvalidType;
        return ReadPlain(type, value, member.value) ? qon::sOk : qon::eInvalidType;
    }
  }

  static bool ReadPlain(const ValueType& type, void* value, const variant_t& source) {
    const auto* text = source.GetIf<std::string>();
    const auto* wideText = source.GetIf<std::u16string>();
    switch (type.kind) {
      case ValueKind::kReal:
        if (const auto* real = source.GetIf<double>()) return WriteReal(type, value, *real), true;
        if (std::int64_t number = 0; source.ToNumber(number)) {
          return WriteReal(type, value, static_cast<double>(number)), true;
        }
        return false;
      case ValueKind::kDate:
        return source.ToNumber(static_cast<qon::DateValue*>(value)->value);
      case ValueKind::kText:
        if (wideText) type.assign(value, AsBytes(qon::ToUtf8(*wideText)));
        if (text) type.assign(value, AsBytes(*text));
        return text || wideText;
      case ValueKind::kWideText: {
        if (wideText) return type.assign(value, AsBytes(*wideText)), true;
        const auto converted = text ? qon::TryFromUtf8(*text) : std::nullopt;
        if (converted) type.assign(value, AsBytes(*converted));
        return converted.has_value();
      }
      case ValueKind::kBlob: {
        if (const auto* blob = source.GetIf<qon::Blob>()) return type.assign(value, *blob), true;
        // Some documents have texts only.
        const auto bytes = wideText ? FromHex(qon::ToUtf8(*wideText)) : std::nullopt;
        if (bytes) type.assign(value, AsBytes(*bytes));
        return bytes.has_value();
      }
      default: {
        std::int64_t number = 0;
        std::uint64_t unsignedNumber = 0;
        if (source.ToNumber(number)) return WriteSigned(type, value, number);
        return source.ToNumber(unsignedNumber) && WriteUnsigned(type, value, unsignedNumber);
      }
    }
  }

  result_t ReadList(const ValueType& type, void* list, const StorageContent& content) {
    const Level level(m_depth);
    if (level.IsTooDeep()) return qon::eInvalidSize;
    const Place listPlace = place;
    // Elements start anew. A fixed array keeps its own and takes no other length.
    type.resize(list, 0);
    result_t result = type.resize(list, content.members.size());
    for (std::size_t i = 0; QON_SUCCEEDED(result) && i < content.members.size(); ++i) {
      place = listPlace;
      place.index = i;
      result = ReadValue(*type.element, type.at(list, i), content.members[i]);
    }
    return result;
  }

  result_t ReadVariant(variant_t& value, const Member& member) {
    if (!member.node) {
      value = member.value;
      return qon::sOk;
    }
    if (member.node->isList) {
      variant_t::Array array;
      const result_t result =
          ReadList(qon::detail::TypeOf<variant_t::Array>(), &array, *member.node);
      value = std::move(array);
      return result;
    }
    qon::anyptr_t any;
    const result_t result = ReadAny(*member.node, any);
    value = std::move(any);
    return result;
  }

  int m_depth = 0;
};

// Tells where the work stopped.
result_t Finish(result_t result, const Place& place, std::string* error) {
  if (!QON_SUCCEEDED(result) && error) *error = place.Text();
  return result;
}

}  // namespace

result_t ToContent(const qon::RecordRef& record, StorageContent& content, std::string* error) {
  content = {};
  if (!record) return qon::eInvalidArgument;
  content.type = record.Type()->serid;
  Writer writer;
  return Finish(writer.WriteRecord(*record.Type(), record.Value(), content), writer.place, error);
}

result_t FromContent(const StorageContent& content, const qon::RecordRef& record,
                     std::string* error) {
  if (!record) return qon::eInvalidArgument;
  const TypeRecord& type = *record.Type();
  const std::shared_ptr<void> copy = type.copy(record.Value());
  Reader reader;
  const result_t result = reader.ReadRecord(type, copy.get(), content);
  if (QON_SUCCEEDED(result)) type.assign(record.Value(), copy.get());
  return Finish(result, reader.place, error);
}

result_t FromContent(const StorageContent& content, qon::anyptr_t& record, std::string* error) {
  Reader reader;
  return Finish(reader.ReadAny(content, record), reader.place, error);
}

}  // namespace fake
