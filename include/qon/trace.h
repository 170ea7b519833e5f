// Trace records: one line of text at a numeric level. A disabled level costs one call to the
// tracer:
//
//   QON_TRACE(Tracer(), 700) << "Task " << name << " started, err = " << ResultText{result};
//
// Nothing to the right of QON_TRACE is evaluated while the level is off.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <exception>
#include <iomanip>
#include <string_view>
#include <type_traits>
#include <utility>

#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "qon/object.h"

namespace qon {

// A result code in its trace form: "0x80000046 (Invalid argument)".
struct ResultText {
  result_t code;
};

// "0x" and eight digits.
struct Hex {
  explicit constexpr Hex(std::uint32_t v) : value(v) {}
  explicit constexpr Hex(std::int32_t v) : value(static_cast<std::uint32_t>(v)) {}
  std::uint32_t value;
};

template <class T>
concept TraceNumber = std::is_integral_v<T> || std::is_enum_v<T>;

// The memory of one record; empty while the level is disabled.
class TraceRecord {
 public:
  static constexpr std::uint32_t kInitialSize = 512;

  TraceRecord(ITracer* tracer, std::uint32_t level) {
    if (!tracer || tracer->GetRecordMemory(level, &m_buffer, kInitialSize) != sOk) {
      m_buffer = nullptr;
    } else {
      m_tracer = tracer;
    }
  }
  template <class I>
  TraceRecord(const objptr_t<I>& tracer, std::uint32_t level) : TraceRecord(tracer.Get(), level) {}

  explicit operator bool() const { return m_buffer != nullptr; }

 private:
  friend class TraceStream;
  objptr_t<ITracer> m_tracer;
  char* m_buffer = nullptr;
};

// Formats into a record, and commits it when it is destroyed. It takes the standard manipulators
// and keeps their flags as a standard stream does, but looks at no locale.
class TraceStream {
 public:
  explicit TraceStream(TraceRecord& record)
      : m_tracer(record.m_tracer.Get()),
        m_buffer(std::exchange(record.m_buffer, nullptr)),
        m_capacity(m_buffer ? TraceRecord::kInitialSize : 0) {}
  ~TraceStream() {
    if (m_buffer) m_tracer->Commit(m_buffer, m_length);
  }
  TraceStream(const TraceStream&) = delete;
  TraceStream& operator=(const TraceStream&) = delete;

  TraceStream& operator<<(std::string_view text) {
    if (m_width == 0) {
      Append(text);
    } else {
      WritePadded({}, text);
    }
    return *this;
  }
  TraceStream& operator<<(const char* text) {
    return *this << std::string_view(text ? text : "(null)");
  }
  // The width of wide text counts its UTF-16 units.
  TraceStream& operator<<(std::u16string_view text);
  TraceStream& operator<<(const char16_t* text) {
    return *this << std::u16string_view(text ? text : u"(null)");
  }
  TraceStream& operator<<(const void* pointer);
  TraceStream& operator<<(double value);
  TraceStream& operator<<(ResultText code);
  TraceStream& operator<<(Hex value);
  TraceStream& operator<<(const std::exception& exception);
  // Characters are written as such, other numbers of 8 and 16 bits as numbers.
  TraceStream& operator<<(char character) { return *this << std::string_view(&character, 1); }
  TraceStream& operator<<(char16_t unit) { return *this << std::u16string_view(&unit, 1); }
  TraceStream& operator<<(bool value) { return *this << (value ? "true" : "false"); }
  template <TraceNumber Number>
  TraceStream& operator<<(Number value) {
    if constexpr (std::is_enum_v<Number>) {
      return *this << static_cast<std::underlying_type_t<Number>>(value);
    } else if constexpr (std::is_signed_v<Number>) {
      const std::uint64_t magnitude = value < 0 ? 0 - static_cast<std::uint64_t>(value) : value;
      return WriteInteger(static_cast<std::make_unsigned_t<Number>>(value), magnitude, value < 0);
    } else {
      return WriteInteger(value, value, false);
    }
  }

  TraceStream& operator<<(std::ios_base& (*manipulator)(std::ios_base&));
  TraceStream& operator<<(decltype(std::setw(0)) width) {
    m_width = std::max(width._M_n, 0);
    return *this;
  }
  TraceStream& operator<<(decltype(std::setprecision(0)) precision) {
    m_precision = precision._M_n;
    return *this;
  }
  TraceStream& operator<<(decltype(std::setfill(' ')) fill) {
    m_fill = fill._M_c;
    return *this;
  }

  template <class... Values>
  TraceStream& Write(const Values&... values) {
    return (*this << ... << values);
  }

 private:
  enum Flags : std::uint32_t {
    kShowBase = 0x8,
    kLeft = 0x40,
    kRight = 0x80,
    kInternal = 0x100,
    kAdjustField = 0x1C0,
    kDecimal = 0x200,
    kOctal = 0x400,
    kHexadecimal = 0x800,
    kBaseField = 0xE00,
    kScientific = 0x1000,
    kFixed = 0x2000,
    kFloatField = 0x3000,
  };

  // Null when the record cannot grow. What it held is lost then, but later writes may succeed.
  char* MakeRoom(std::size_t size) {
    if (size > m_capacity - m_length && !Grow(size)) return nullptr;
    char* const room = m_buffer + m_length;
    m_length += static_cast<std::uint32_t>(size);
    return room;
  }
  bool Grow(std::size_t size);
  void Append(std::string_view text) {
    if (char* room = MakeRoom(text.size())) text.copy(room, text.size());
  }
  void Fill(std::size_t count) {
    if (char* room = MakeRoom(count)) std::memset(room, m_fill, count);
  }
  // Puts the fill characters around or within what the two functions write, `length` units in all.
  template <class WritePrefix, class WriteText>
  void Pad(std::size_t length, const WritePrefix& writePrefix, const WriteText& writeText);
  void WritePadded(std::string_view prefix, std::string_view text);
  TraceStream& WriteInteger(std::uint64_t bits, std::uint64_t magnitude, bool negative);

  ITracer* const m_tracer;
  char* m_buffer;
  std::uint32_t m_capacity;
  std::uint32_t m_length = 0;
  std::uint32_t m_flags = kDecimal;
  std::int32_t m_precision = 6;
  std::uint32_t m_width = 0;
  char m_fill = ' ';
};

// A loop that runs once at most: the stream takes the record's memory. The empty Write lets
// operators of other types, which take a reference, come first.
#define QON_TRACE(tracer, level)                                          \
  for (::qon::TraceRecord traceRecord_{(tracer), (level)}; traceRecord_;) \
  ::qon::TraceStream(traceRecord_).Write()

// Puts "prefix<TAB>" in front of every record of another tracer.
objptr_t<ITracer> CreatePrefixedTracer(objptr_t<ITracer> inner, std::string_view prefix);
objptr_t<ITracer> CreatePrefixedTracer(IServiceLocator* locator, std::string_view prefix);

// The tracer of the host that the module is attached to, behind a prefix if there is one. While
// there is no host, traces go nowhere.
class TracerHolder {
 public:
  explicit TracerHolder(const char* prefix = nullptr);
  operator ITracer*() const { return m_tracer.Get(); }

 private:
  objptr_t<ITracer> m_tracer;
};

// The base of objects other than logics that trace under a tag of their own.
class TracedComponentBase {
 public:
  // With a prefix the tracer is the locator's, else the given one.
  TracedComponentBase(objptr_t<IServiceLocator> locator, objptr_t<ITracer> tracer,
                      const char* prefix);
  virtual ~TracedComponentBase() = default;

 protected:
  IServiceLocator* Locator() const { return m_locator.Get(); }
  ITracer* Tracer() const { return m_tracer.Get(); }

 private:
  objptr_t<IServiceLocator> m_locator;
  objptr_t<ITracer> m_tracer;
};

}  // namespace qon
