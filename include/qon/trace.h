// Trace records: one line of text at a numeric level. A disabled level costs one call to the
// tracer:
//
//   QON_TRACE(Tracer(), 700) << "Task " << name << " started, err = " << result;
//
// Nothing to the right of QON_TRACE is evaluated while the level is off.
#pragma once

#include <cstdint>
#include <exception>
#include <ios>
#include <string>
#include <string_view>
#include <type_traits>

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

// The memory of one record; empty while the level is disabled.
class TraceRecord {
 public:
  static constexpr std::uint32_t kInitialSize = 512;

  TraceRecord(ITracer* tracer, std::uint32_t level) : m_tracer(tracer) {
    if (tracer && tracer->GetRecordMemory(level, &m_buffer, kInitialSize) != sOk)
      m_buffer = nullptr;
  }
  template <class I>
  TraceRecord(const objptr_t<I>& tracer, std::uint32_t level) : TraceRecord(tracer.Get(), level) {}

  explicit operator bool() const { return m_buffer != nullptr; }

 private:
  friend class TraceStream;
  ITracer* m_tracer;
  char* m_buffer = nullptr;
};

// Formats into a record and commits it when it is destroyed. It keeps the flags of a standard
// stream and takes the standard manipulators, but looks at no locale.
class TraceStream {
 public:
  explicit TraceStream(TraceRecord& record) : m_tracer(record.m_tracer), m_buffer(record.m_buffer) {
    record.m_buffer = nullptr;
  }
  ~TraceStream() { Close(); }
  TraceStream(const TraceStream&) = delete;
  TraceStream& operator=(const TraceStream&) = delete;

  TraceStream& operator<<(std::string_view text);
  TraceStream& operator<<(const char* text);
  TraceStream& operator<<(const std::string& text) { return *this << std::string_view(text); }
  // The width of wide text counts its UTF-16 units.
  TraceStream& operator<<(std::u16string_view text);
  TraceStream& operator<<(const char16_t* text);
  TraceStream& operator<<(const std::u16string& text) { return *this << std::u16string_view(text); }
  TraceStream& operator<<(const void* pointer);
  TraceStream& operator<<(double value);
  TraceStream& operator<<(ResultText code);
  TraceStream& operator<<(Hex value);
  TraceStream& operator<<(const std::exception& exception);
  TraceStream& operator<<(std::ios_base& (*manipulator)(std::ios_base&));
  template <class Number>
  requires std::is_integral_v<Number> || std::is_enum_v<Number> TraceStream& operator<<(
      Number value) {
    if constexpr (std::is_enum_v<Number>) {
      return *this << static_cast<std::underlying_type_t<Number>>(value);
    } else if constexpr (std::is_signed_v<Number>) {
      const std::uint64_t magnitude = value < 0 ? 0 - static_cast<std::uint64_t>(value) : value;
      return WriteInteger(static_cast<std::make_unsigned_t<Number>>(value), magnitude, value < 0);
    } else {
      return WriteInteger(value, value, false);
    }
  }

  TraceStream& SetWidth(std::uint32_t width) { return m_width = width, *this; }
  TraceStream& SetPrecision(std::uint32_t precision) { return m_precision = precision, *this; }
  TraceStream& SetFill(char fill) { return m_fill = fill, *this; }

  template <class... Values>
  TraceStream& Write(const Values&... values) {
    return (*this << ... << values);
  }

  void Close();

 private:
  enum Flags : std::uint32_t {
    kDecimal = 0x200,
    kOctal = 0x400,
    kHexadecimal = 0x800,
    kBaseField = 0xE00,
    kShowBase = 0x8,
    kLeft = 0x40,
    kRight = 0x80,
    kInternal = 0x100,
    kAdjustField = 0x1C0,
    kScientific = 0x1000,
    kFixed = 0x2000,
  };

  // Null when the record cannot grow; only this write is lost then.
  char* MakeRoom(std::size_t size);
  void Append(std::string_view text);
  void Fill(std::size_t count);
  void WritePadded(std::string_view prefix, std::string_view text);
  TraceStream& WriteInteger(std::uint64_t bits, std::uint64_t magnitude, bool negative);

  ITracer* m_tracer;
  char* m_buffer;
  std::uint32_t m_capacity = TraceRecord::kInitialSize;
  std::uint32_t m_length = 0;
  std::uint32_t m_flags = 0x201;
  std::uint32_t m_precision = 6;
  std::uint32_t m_width = 0;
  char m_fill = ' ';
};

// std::setw and std::setprecision have unnamed types; these stand in their place.
struct Width {
  std::uint32_t value;
};
struct Precision {
  std::uint32_t value;
};
struct FillWith {
  char value;
};
inline TraceStream& operator<<(TraceStream& s, Width w) { return s.SetWidth(w.value); }
inline TraceStream& operator<<(TraceStream& s, Precision p) { return s.SetPrecision(p.value); }
inline TraceStream& operator<<(TraceStream& s, FillWith f) { return s.SetFill(f.value); }

// A loop that runs once at most: the stream takes the record's memory.
#define QON_TRACE(tracer, level)                                          \
  for (::qon::TraceRecord traceRecord_{(tracer), (level)}; traceRecord_;) \
  ::qon::TraceStream(traceRecord_)

// Puts "prefix<TAB>" in front of every record of another tracer.
objptr_t<ITracer> CreatePrefixedTracer(objptr_t<ITracer> inner, std::string_view prefix);
objptr_t<ITracer> CreatePrefixedTracer(IServiceLocator* locator, std::string_view prefix);

// The base of objects other than logics that trace under a tag of their own.
class TracedComponentBase {
 public:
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
