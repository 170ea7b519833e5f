#include "common/serialize_to_string.h"

#include <charconv>

#include "platform/qon/storage.h"
#include "platform/tessel/root.h"
#include "qon/exception.h"
#include "qon/memory_stream.h"
#include "qon/utf.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

using qon::ValueKind;
using qon::ValueType;

constexpr const char* kSource = "common\\serialize_to_string";
constexpr int kMaximumDepth = 100;
constexpr std::size_t kExpectedSize = 1024;

class StructureTextWriter {
 public:
  explicit StructureTextWriter(bool writeAll) : m_writeAll(writeAll) {
    m_text.reserve(kExpectedSize);
  }

  void WriteRecord(const qon::TypeRecord& type, const void* record, int depth = 0) {
    if (depth > kMaximumDepth) return;
    for (const qon::Field& field : type.fields) {
      WriteValue(*field.type, field.locate(record), {field.name}, depth);
    }
  }

  std::string Finish() {
    if (!m_writeAll) {
      if (!m_text.empty()) m_text += "\n\tand ";
      AppendUnsigned(m_emptyCount, /*isCount=*/true);
      m_text += " empty or null value(s)";
    }
    return std::move(m_text);
  }

 private:
  // What stands to the left of a value.
  struct Label {
    std::string_view name;
    std::optional<std::size_t> index = {};
  };

  void WriteValue(const ValueType& type, const void* value, const Label& label, int depth) {
    switch (type.kind) {
      case ValueKind::kBool: {
        const bool isSet = *static_cast<const bool*>(value);
        if (BeginLine(label, !isSet)) m_text += isSet ? "true" : "false";
        break;
      }
      case ValueKind::kUnsigned: {
        const std::uint64_t number = qon::ReadUnsigned(type, value);
        if (BeginLine(label, number == 0)) AppendUnsigned(number);
        break;
      }
      case ValueKind::kSigned: {
        const std::int64_t number = qon::ReadSigned(type, value);
        if (BeginLine(label, number == 0)) AppendSigned(number);
        break;
      }
      case ValueKind::kText:
      case ValueKind::kWideText:
        WriteText(type, value, label);
        break;
      case ValueKind::kRecord:
        WriteRecord(type.record(), value, depth + 1);
        break;
      case ValueKind::kAny: {
        const auto& any = *static_cast<const qon::anyptr_t*>(value);
        if (any) WriteRecord(*any.Type(), any.Value(), depth + 1);
        break;
      }
      case ValueKind::kOptional:
        if (type.count(value)) WriteValue(*type.element, type.at(value, 0), label, depth);
        break;
      case ValueKind::kList:
        for (std::size_t i = 0, count = type.count(value); i < count; ++i) {
          const std::string_view name = label.index ? std::string_view("<>") : label.name;
          WriteValue(*type.element, type.at(value, i), {name, i}, depth);
        }
        break;
      default:
        break;  // other values have no text and are not counted
    }
  }

  void WriteText(const ValueType& type, const void* value, const Label& label) {
    const auto bytes = type.bytes(value);
    if (!BeginLine(label, bytes.empty())) return;
    m_text += '"';
    if (type.kind == ValueKind::kText) {
      m_text.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    } else {
      const std::u16string_view text(reinterpret_cast<const char16_t*>(bytes.data()),
                                     bytes.size() / 2);
      const std::size_t size = m_text.size();
      m_text.resize(size + qon::Utf8Length(text));
      qon::text::EncodeUtf8(text, m_text.data() + size);
    }
    m_text += '"';
  }

  // False for a value that is left out.
  bool BeginLine(const Label& label, bool isEmpty) {
    if (isEmpty && !m_writeAll) {
      ++m_emptyCount;
      return false;
    }
    if (!m_text.empty()) m_text += "\n\t";
    m_text += label.name;
    if (label.index) {
      m_text += '[';
      AppendUnsigned(*label.index, /*isCount=*/true);
      m_text += ']';
    }
    m_text += " = ";
    return true;
  }

  template <class Number>
  void Append(Number number, int base = 10) {
    char digits[24];
    const auto end = std::to_chars(digits, std::end(digits), number, base).ptr;
    m_text.append(digits, end);
  }

  void AppendHex(std::uint64_t number) {
    m_text += "0x";
    Append(number, 16);
  }

  // Bit patterns read best in hexadecimal; other numbers show both forms unless they are counts.
  // Zero counts as a pattern, so a count of nothing reads "0x0".
  void AppendUnsigned(std::uint64_t number, bool isCount = false) {
    const bool isPattern = (number & 0xFFFFFFFF) == 0xFFFFFFFF || (number & 0xFFFF) == 0;
    if (!isCount && number < 10) {
      Append(number);
    } else if (isPattern) {
      AppendHex(number);
    } else {
      Append(number);
      if (!isCount) AppendInParentheses(number);
    }
  }

  void AppendSigned(std::int64_t number) {
    Append(number);
    if (number < -9 || number > 9) AppendInParentheses(static_cast<std::uint64_t>(number));
  }

  void AppendInParentheses(std::uint64_t number) {
    m_text += " (";
    AppendHex(number);
    m_text += ')';
  }

  const bool m_writeAll;
  std::string m_text;
  std::uint64_t m_emptyCount = 0;
};

void WriteJson(qon::RecordRef record, qon::IStorage& writer) {
  const auto factory = qon::GetInterface<qon::ISerializerFactory>(ts_qon::GetSL());
  qon::objptr_t<qon::IStorageSerializer> serializer;
  qon::CheckResult(factory->CreateSerializer(serializer.Ref()), kSource, 418);
  qon::CheckResult(serializer->Serialize(&writer, record), kSource, 422);
  qon::CheckResult(writer.Flush(), kSource, 422);
}

}  // namespace

std::string SerializeToString(qon::RecordRef record, bool skipEmpty) {
  if (!record) return "(null)";
  StructureTextWriter writer(!skipEmpty);
  writer.WriteRecord(*record.Type(), record.Value());
  return writer.Finish();
}

std::string SerializeToJson(qon::RecordRef record) {
  std::string json;
  qon::objptr_t<qon::IStream> stream;
  qon::CheckResult(qon::CreateMemoryStream(json, stream.Ref()), kSource, 434);
  qon::objptr_t<qon::IStorage> writer;
  const auto factory = qon::GetInterface<qon::IJsonWriterFactory>(ts_qon::GetSL());
  qon::CheckResult(factory->CreateWriter(stream.Get(), writer.Ref()), kSource, 441);
  try {
    WriteJson(record, *writer);
    return json;
  } catch (...) {
    qon::ManageException(ModuleTracer().Get(), 300, "");
    return "<failed to serialize to json>";
  }
}

}  // namespace bl
