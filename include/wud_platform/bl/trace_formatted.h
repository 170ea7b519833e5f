// Printf-style trace lines, which the older framework formats and writes:
//
//   TraceFormatted(nullptr, 300, "UPGR\tRule failed, err: %terr, file: %s", result, name.c_str());
//
// Its directives are the usual ones for numbers of 32 bits ("%lld" and "%I64d" for 64), "%s" for
// narrow text, "%S" and "%ls" for UTF-16, and "%terr" for a result code. The compiler checks them
// against the arguments.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <type_traits>

#include "platform/tessel/root.h"

namespace bl {

// Begins the formats of the business logic's own lines. The framework knows them by the eight bytes
// in front of the tag and leaves those out.
#define BL_TRACE_TAG                 \
  "\x01\xD8\xAD\xFE\x9F\xDA\xC9\xBF" \
  "bl\t"

namespace detail {

enum class TraceArgument { kWord, kNumber64, kReal, kText, kWideText, kPointer, kInvalid };

template <class T>
constexpr TraceArgument KindOfArgument() {
  using Pointee = std::remove_cv_t<std::remove_pointer_t<T>>;
  if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
    return sizeof(T) <= 4 ? TraceArgument::kWord : TraceArgument::kNumber64;
  } else if constexpr (std::is_floating_point_v<T>) {
    return TraceArgument::kReal;
  } else if constexpr (!std::is_pointer_v<T>) {
    return TraceArgument::kInvalid;
  } else if constexpr (std::is_same_v<Pointee, char>) {
    return TraceArgument::kText;
  } else {
    return std::is_same_v<Pointee, char16_t> ? TraceArgument::kWideText : TraceArgument::kPointer;
  }
}

// Takes the next directive off the format and tells what it prints: invalid for an unknown one.
constexpr TraceArgument TakeDirective(std::string_view& format) {
  const auto skip = [&format](std::string_view word) {
    if (!format.starts_with(word)) return false;
    format.remove_prefix(word.size());
    return true;
  };
  format.remove_prefix(std::min(format.find_first_not_of("-+ #0123456789."), format.size()));
  if (skip("terr")) return TraceArgument::kWord;
  const bool wide = skip("ll") || skip("I64");
  const bool isLong = !wide && skip("l");
  if (format.empty()) return TraceArgument::kInvalid;
  const char conversion = format.front();
  format.remove_prefix(1);
  if (std::string_view("diuxXo").find(conversion) != std::string_view::npos) {
    return wide ? TraceArgument::kNumber64 : TraceArgument::kWord;
  }
  if (wide) return TraceArgument::kInvalid;
  if (conversion == 's') return isLong ? TraceArgument::kWideText : TraceArgument::kText;
  if (isLong) return TraceArgument::kInvalid;
  if (conversion == 'S') return TraceArgument::kWideText;
  if (conversion == 'f') return TraceArgument::kReal;
  return conversion == 'p' ? TraceArgument::kPointer : TraceArgument::kInvalid;
}

constexpr bool FormatTakes(std::string_view format,
                           std::initializer_list<TraceArgument> arguments) {
  auto argument = arguments.begin();
  for (;;) {
    const std::size_t directive = format.find('%');
    if (directive == format.npos) return argument == arguments.end();
    format.remove_prefix(directive + 1);
    if (format.starts_with('%')) {
      format.remove_prefix(1);
    } else if (argument == arguments.end() || *argument == TraceArgument::kInvalid ||
               TakeDirective(format) != *argument++) {
      return false;
    }
  }
}

qon::result_t WriteFormattedTrace(tessel::Object* object, std::uint32_t level, const char* format,
                                  ...);

}  // namespace detail

template <class... Arguments>
class TraceFormat {
 public:
  consteval TraceFormat(const char* text) : m_text(text) {
    if (!detail::FormatTakes(text, {detail::KindOfArgument<Arguments>()...})) {
      throw "the directives do not fit the arguments";
    }
  }
  const char* Text() const { return m_text; }

 private:
  const char* m_text;
};

// On behalf of an object of the framework, if any. "Unexpected" while the framework is not there;
// callers ignore the result.
template <class... Arguments>
qon::result_t TraceFormatted(tessel::Object* object, std::uint32_t level,
                             TraceFormat<std::type_identity_t<Arguments>...> format,
                             Arguments... arguments) {
  return detail::WriteFormattedTrace(object, level, format.Text(), arguments...);
}

}  // namespace bl
