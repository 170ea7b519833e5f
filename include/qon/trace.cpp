#include "qon/trace.h"

#include <charconv>
#include <cstdio>
#include <cstring>
#include <limits>

#include "qon/exception.h"
#include "qon/utf.h"

namespace qon {

char* TraceStream::MakeRoom(std::size_t size) {
  if (!m_buffer || size > std::numeric_limits<std::uint32_t>::max() - m_length) return nullptr;
  const auto need = static_cast<std::uint32_t>(m_length + size);
  if (need > m_capacity) {
    const std::uint32_t doubled = m_capacity > need / 2 ? 2 * m_capacity : need;
    const std::uint32_t capacity = std::max(doubled, need);
    if (m_tracer->GetRecordMemory(ITracer::kGrowLevel, &m_buffer, capacity) != sOk) {
      m_length = m_capacity = 0;
      return nullptr;
    }
    m_capacity = capacity;
  }
  char* room = m_buffer + m_length;
  m_length = need;
  return room;
}

void TraceStream::Append(std::string_view text) {
  if (text.empty()) return;
  if (char* room = MakeRoom(text.size())) std::memcpy(room, text.data(), text.size());
}

void TraceStream::Fill(std::size_t count) {
  if (count == 0) return;
  if (char* room = MakeRoom(count)) std::memset(room, m_fill, count);
}

void TraceStream::WritePadded(std::string_view prefix, std::string_view text) {
  const std::size_t length = prefix.size() + text.size();
  const std::size_t padding = m_width > length ? m_width - length : 0;
  m_width = 0;
  const std::uint32_t adjustment = m_flags & kAdjustField;
  if (adjustment != kLeft && adjustment != kInternal) Fill(padding);
  Append(prefix);
  if (adjustment == kInternal) Fill(padding);
  Append(text);
  if (adjustment == kLeft) Fill(padding);
}

TraceStream& TraceStream::operator<<(std::string_view text) {
  WritePadded({}, text);
  return *this;
}

TraceStream& TraceStream::operator<<(const char* text) {
  return *this << std::string_view(text ? text : "(null)");
}

TraceStream& TraceStream::operator<<(const char16_t* text) {
  return text ? *this << std::u16string_view(text) : *this << "(null)";
}

TraceStream& TraceStream::operator<<(std::u16string_view text) {
  const std::size_t padding = m_width > text.size() ? m_width - text.size() : 0;
  m_width = 0;
  const bool left = (m_flags & kAdjustField) == kLeft;
  if (!left) Fill(padding);
  if (char* room = text.empty() ? nullptr : MakeRoom(Utf8Length(text))) {
    text::EncodeUtf8(text, room);
  }
  if (left) Fill(padding);
  return *this;
}

TraceStream& TraceStream::WriteInteger(std::uint64_t bits, std::uint64_t magnitude, bool negative) {
  const std::uint32_t field = m_flags & kBaseField;
  const int base = field == kOctal ? 8 : field == kHexadecimal ? 16 : 10;
  char digits[24];
  const auto end = std::to_chars(digits, std::end(digits), base == 10 ? magnitude : bits, base).ptr;
  std::string_view prefix;
  if (base == 10) {
    prefix = negative ? "-" : "";
  } else if (m_flags & kShowBase) {
    prefix = base == 16 ? "0x" : "0";
  }
  const std::string_view text(digits, end - digits);
  // The common number has no width: it is one append.
  if (m_width == 0 && prefix.empty()) {
    Append(text);
  } else {
    WritePadded(prefix, text);
  }
  return *this;
}

TraceStream& TraceStream::operator<<(const void* pointer) {
  char digits[16];
  const auto end =
      std::to_chars(digits, std::end(digits), reinterpret_cast<std::uintptr_t>(pointer), 16).ptr;
  WritePadded("0x", {digits, static_cast<std::size_t>(end - digits)});
  return *this;
}

TraceStream& TraceStream::operator<<(double value) {
  const int width = static_cast<int>(std::exchange(m_width, 0));
  const bool scientific = (m_flags & (kScientific | kFixed)) == kScientific;
  char text[128];
  const int length = std::snprintf(text, sizeof text, scientific ? "%*.*e" : "%*.*f", width,
                                   static_cast<int>(m_precision), value);
  if (length > 0) Append({text, std::min<std::size_t>(length, sizeof text - 1)});
  return *this;
}

TraceStream& TraceStream::operator<<(Hex value) {
  char text[10] = {'0', 'x'};
  for (int i = 0; i < 8; ++i) text[9 - i] = "0123456789abcdef"[value.value >> (4 * i) & 15];
  WritePadded({}, {text, sizeof text});
  return *this;
}

TraceStream& TraceStream::operator<<(ResultText code) {
  return *this << Hex{code.code} << " (" << ResultCodeToText(code.code) << ")";
}

TraceStream& TraceStream::operator<<(const std::exception& exception) {
  if (const auto* framework = dynamic_cast<const Exception*>(&exception)) {
    return *this << DisplayChain(*framework);
  }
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
      {std::fixed, kScientific | kFixed, kFixed},
      {std::scientific, kScientific | kFixed, kScientific},
  };
  for (const Effect& effect : kEffects) {
    if (effect.manipulator == manipulator) m_flags = (m_flags & ~effect.clear) | effect.set;
  }
  return *this;
}

void TraceStream::Close() {
  if (m_tracer && m_buffer) m_tracer->Commit(m_buffer, m_length);
  m_buffer = nullptr;
}

namespace {

class PrefixedTracer final : public Object<ITracer> {
 public:
  PrefixedTracer(objptr_t<ITracer> inner, std::string_view prefix)
      : m_inner(std::move(inner)), m_prefix(std::string(prefix) + '\t') {}

  result_t GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) override {
    const auto prefix = static_cast<std::uint32_t>(m_prefix.size());
    if (size > std::numeric_limits<std::uint32_t>::max() - prefix) return eOutOfMemory;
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

TracedComponentBase::TracedComponentBase(objptr_t<IServiceLocator> locator,
                                         objptr_t<ITracer> tracer, const char* prefix)
    : m_locator(std::move(locator)),
      m_tracer(prefix ? CreatePrefixedTracer(m_locator.Get(), prefix) : std::move(tracer)) {}

}  // namespace qon
