#include "qon/trace.h"

#include <charconv>
#include <cstdio>
#include <limits>

#include "platform/tessel/root.h"
#include "qon/exception.h"
#include "qon/utf.h"

namespace qon {
namespace {

constexpr std::uint64_t kMaxSize = std::numeric_limits<std::uint32_t>::max();
constexpr std::size_t kMaxDigits = 22;  // of 64 bits in base 8

}  // namespace

bool TraceStream::Grow(std::size_t size) {
  if (!m_buffer || size > kMaxSize - m_length) return false;
  const std::uint64_t doubled = std::min(2 * std::uint64_t{m_capacity}, kMaxSize);
  const auto capacity =
      static_cast<std::uint32_t>(std::max<std::uint64_t>(doubled, m_length + size));
  if (m_tracer->GetRecordMemory(ITracer::kGrowLevel, &m_buffer, capacity) != sOk) {
    m_length = m_capacity = 0;
    return false;
  }
  m_capacity = capacity;
  return true;
}

template <class WritePrefix, class WriteText>
void TraceStream::Pad(std::size_t length, const WritePrefix& writePrefix,
                      const WriteText& writeText) {
  const std::size_t padding = m_width > length ? m_width - length : 0;
  m_width = 0;
  const std::uint32_t adjustment = m_flags & kAdjustField;
  if (adjustment != kLeft && adjustment != kInternal) Fill(padding);
  writePrefix();
  if (adjustment == kInternal) Fill(padding);
  writeText();
  if (adjustment == kLeft) Fill(padding);
}

void TraceStream::WritePadded(std::string_view prefix, std::string_view text) {
  Pad(
      prefix.size() + text.size(), [&] { Append(prefix); }, [&] { Append(text); });
}

TraceStream& TraceStream::operator<<(std::u16string_view text) {
  const auto write = [&] {
    if (char* room = MakeRoom(Utf8Length(text))) text::EncodeUtf8(text, room);
  };
  Pad(
      text.size(), [] {}, write);
  return *this;
}

TraceStream& TraceStream::WriteInteger(std::uint64_t bits, std::uint64_t magnitude, bool negative) {
  const std::uint32_t field = m_flags & kBaseField;
  const int base = field == kOctal ? 8 : field == kHexadecimal ? 16 : 10;
  if (base == 10 && m_width == 0 && m_capacity - m_length > kMaxDigits) {
    char* at = m_buffer + m_length;
    if (negative) *at++ = '-';
    m_length =
        static_cast<std::uint32_t>(std::to_chars(at, at + kMaxDigits, magnitude).ptr - m_buffer);
    return *this;
  }
  char digits[kMaxDigits];
  const char* const end =
      std::to_chars(digits, std::end(digits), base == 10 ? magnitude : bits, base).ptr;
  std::string_view prefix;
  if (base == 10) {
    prefix = negative ? "-" : "";
  } else if (m_flags & kShowBase) {
    prefix = base == 16 ? "0x" : "0";
  }
  WritePadded(prefix, {digits, end});
  return *this;
}

TraceStream& TraceStream::operator<<(const void* pointer) {
  char digits[16];
  const auto address = reinterpret_cast<std::uintptr_t>(pointer);
  WritePadded("0x", {digits, std::to_chars(digits, std::end(digits), address, 16).ptr});
  return *this;
}

TraceStream& TraceStream::operator<<(double value) {
  const int width = static_cast<int>(std::exchange(m_width, 0));
  const char* const format = (m_flags & kFloatField) == kScientific ? "%*.*e" : "%*.*f";
  char text[128];
  const int length = std::snprintf(text, sizeof text, format, width, m_precision, value);
  if (length > 0) Append({text, std::min<std::size_t>(length, sizeof text - 1)});
  return *this;
}

TraceStream& TraceStream::operator<<(Hex value) {
  char text[10] = {'0', 'x'};
  for (int i = 0; i < 8; ++i) text[9 - i] = "0123456789abcdef"[value.value >> (4 * i) & 15];
  return *this << std::string_view(text, sizeof text);
}

TraceStream& TraceStream::operator<<(ResultText code) {
  return *this << Hex{code.code} << " (" << ResultCodeToText(code.code) << ")";
}

TraceStream& TraceStream::operator<<(const std::exception& exception) {
  return *this << exception.what();
}

TraceStream& TraceStream::operator<<(std::ios_base& (*manipulator)(std::ios_base&)) {
  struct Effect {
    std::ios_base& (*manipulator)(std::ios_base&);
    std::uint32_t clear, set;
  };
  static constexpr Effect kEffects[] = {
      {std::hex, kBaseField, kHexadecimal},
      {std::oct, kBaseField, kOctal},
      {std::dec, kBaseField, kDecimal},
      {std::showbase, 0, kShowBase},
      {std::left, kAdjustField, kLeft},
      {std::right, kAdjustField, kRight},
      {std::internal, kAdjustField, kInternal},
      {std::fixed, kFloatField, kFixed},
      {std::scientific, kFloatField, kScientific},
  };
  for (const Effect& effect : kEffects) {
    if (effect.manipulator == manipulator) m_flags = (m_flags & ~effect.clear) | effect.set;
  }
  return *this;
}

namespace {

class PrefixedTracer final : public Object<ITracer> {
 public:
  PrefixedTracer(objptr_t<ITracer> inner, std::string_view prefix)
      : m_inner(std::move(inner)), m_prefix(std::string(prefix) + '\t') {}

  result_t GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) override {
    const auto prefix = static_cast<std::uint32_t>(m_prefix.size());
    if (size > kMaxSize - prefix) return eOutOfMemory;
    char* record = *buffer ? *buffer - prefix : nullptr;
    const result_t result = m_inner->GetRecordMemory(level, &record, size + prefix);
    // After a refusal the caller keeps the record as it was, and may still commit it.
    if (result == sOk && record) *buffer = record + prefix;
    return result;
  }

  void Commit(char* buffer, std::uint32_t length) override {
    const auto prefix = static_cast<std::uint32_t>(m_prefix.size());
    std::memcpy(buffer - prefix, m_prefix.data(), prefix);
    m_inner->Commit(buffer - prefix, length + prefix);
  }

 private:
  const objptr_t<ITracer> m_inner;
  const std::string m_prefix;
};

}  // namespace

objptr_t<ITracer> CreatePrefixedTracer(objptr_t<ITracer> inner, std::string_view prefix) {
  return MakeObject<PrefixedTracer>(std::move(inner), prefix);
}

objptr_t<ITracer> CreatePrefixedTracer(IServiceLocator* locator, std::string_view prefix) {
  return CreatePrefixedTracer(GetInterface<ITracer>(locator), prefix);
}

TracerHolder::TracerHolder(const char* prefix)
    : m_tracer(TryGetInterface<ITracer>(ts_qon::GetSL())) {
  if (prefix && m_tracer) m_tracer = CreatePrefixedTracer(m_tracer, prefix);
}

TracedComponentBase::TracedComponentBase(objptr_t<IServiceLocator> locator,
                                         objptr_t<ITracer> tracer, const char* prefix)
    : m_locator(std::move(locator)),
      m_tracer(prefix ? CreatePrefixedTracer(m_locator.Get(), prefix) : std::move(tracer)) {}

}  // namespace qon
