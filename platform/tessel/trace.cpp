#include "platform/tessel/trace.h"

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "qon/utf.h"

namespace tessel {
namespace {

// Some callers put these bytes in front of their format. They are not part of the line.
constexpr std::string_view kMark = "\x01\xD8\xAD\xFE\x9F\xDA\xC9\xBF";

constexpr char kResultCode = 1;  // stands for "terr" among the conversion letters

struct Directive {
  std::string flags;
  int width = 0;
  int precision = -1;
  int bits = 32;
  bool wide = false;
  char conversion = 0;
};

// A va_list may be an array, which cannot be passed by reference.
struct Arguments {
  va_list list;
};

bool Skip(const char*& at, std::string_view word) {
  if (std::strncmp(at, word.data(), word.size()) != 0) return false;
  at += word.size();
  return true;
}

int ReadNumber(const char*& at, Arguments& arguments) {
  if (Skip(at, "*")) return va_arg(arguments.list, int);
  int number = 0;
  while (*at >= '0' && *at <= '9' && number < 10000) number = 10 * number + (*at++ - '0');
  return number;
}

Directive ReadDirective(const char*& at, Arguments& arguments) {
  Directive directive;
  while (*at && std::strchr("-+ #0", *at)) directive.flags += *at++;
  directive.width = ReadNumber(at, arguments);
  if (Skip(at, ".")) directive.precision = ReadNumber(at, arguments);
  if (Skip(at, "terr")) {
    directive.conversion = kResultCode;
    return directive;
  }
  if (Skip(at, "I64") || Skip(at, "ll") || Skip(at, "z") || Skip(at, "j")) {
    directive.bits = 64;
  } else if (Skip(at, "l") || Skip(at, "w")) {
    directive.wide = true;
  } else if (Skip(at, "hh")) {
    directive.bits = 8;
  } else if (Skip(at, "h")) {
    directive.bits = 16;
  }
  if (*at) directive.conversion = *at++;
  return directive;
}

template <class Value>
void AppendNumber(std::string& line, const Directive& directive, const char* conversion,
                  Value value) {
  const std::string format = '%' + directive.flags + "*.*" + conversion;
  char buffer[512];
  const int length = std::snprintf(buffer, sizeof buffer, format.c_str(), directive.width,
                                   directive.precision, value);
  if (length > 0) line.append(buffer, std::min<std::size_t>(length, sizeof buffer - 1));
}

void AppendInteger(std::string& line, const Directive& directive, Arguments& arguments) {
  const std::uint64_t value = directive.bits == 64 ? va_arg(arguments.list, std::uint64_t)
                                                   : va_arg(arguments.list, std::uint32_t);
  const int unused = 64 - directive.bits;
  const char conversion[] = {'l', directive.conversion, 0};
  if (directive.conversion == 'd' || directive.conversion == 'i') {
    const auto number = static_cast<std::int64_t>(value << unused) >> unused;
    AppendNumber(line, directive, conversion, number);
  } else {
    AppendNumber(line, directive, conversion, value << unused >> unused);
  }
}

// At most as many units as the precision allows: the text may have no end of its own then.
template <class Unit>
std::basic_string_view<Unit> ReadText(const Directive& directive, Arguments& arguments) {
  const Unit* text = va_arg(arguments.list, const Unit*);
  std::size_t length = 0;
  const auto limit = static_cast<std::size_t>(directive.precision);
  while (text && length != limit && text[length]) ++length;
  return {text, length};
}

void AppendText(std::string& line, const Directive& directive, Arguments& arguments) {
  const bool wide = directive.wide || directive.conversion == 'S';
  const std::string text = wide ? qon::ToUtf8(ReadText<char16_t>(directive, arguments))
                                : std::string(ReadText<char>(directive, arguments));
  const std::size_t width = std::abs(directive.width);
  const std::size_t padding = width > text.size() ? width - text.size() : 0;
  const bool left = directive.width < 0 || directive.flags.find('-') != std::string::npos;
  if (!left) line.append(padding, ' ');
  line += text;
  if (left) line.append(padding, ' ');
}

void AppendValue(std::string& line, const Directive& directive, Arguments& arguments) {
  switch (directive.conversion) {
    case kResultCode:
      line += "0x";
      AppendNumber(line, {.flags = "0", .width = 8}, "x", va_arg(arguments.list, std::uint32_t));
      break;
    case 's':
    case 'S':
      AppendText(line, directive, arguments);
      break;
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'o':
      AppendInteger(line, directive, arguments);
      break;
    case 'e':
    case 'f':
    case 'g': {
      const char conversion[] = {directive.conversion, 0};
      AppendNumber(line, directive, conversion, va_arg(arguments.list, double));
      break;
    }
    case 'c':
      line += static_cast<char>(va_arg(arguments.list, int));
      break;
    case 'p':
      AppendNumber(line, {.flags = "#"}, "lx", va_arg(arguments.list, std::uint64_t));
      break;
    default:
      line += directive.conversion;  // "%%"
  }
}

}  // namespace

std::string FormatTrace(const char* format, va_list list) {
  Arguments arguments;
  va_copy(arguments.list, list);
  Skip(format, kMark);
  std::string line;
  while (*format) {
    const std::size_t plain = std::strcspn(format, "%");
    line.append(format, plain);
    format += plain;
    if (!Skip(format, "%")) continue;
    const Directive directive = ReadDirective(format, arguments);
    if (directive.conversion) AppendValue(line, directive, arguments);
  }
  va_end(arguments.list);
  return line;
}

}  // namespace tessel
