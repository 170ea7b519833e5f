// Enumerations whose values traces and reports show by name:
//
//   QON_ENUM(UpdateStage, std::uint32_t, Idle = 0, Downloading = 1, Installing = 2)
//   QON_TRACE(Tracer(), 700) << "Stage " << qon::NameOf(stage);
//
// A value that is not written out is one more than the former.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

namespace qon {

struct EnumItem {
  std::string_view name;
  std::int64_t value = -1;
};
// Takes the first item off a list "Idle, Downloading = 0x10", given the former item. False at its
// end.
bool NextEnumItem(std::string_view& list, EnumItem& item);

// Empty for a value that is not declared.
std::string_view GetEnumName(std::string_view list, std::int64_t value);
// The number stands in for the name of a value that is not declared.
std::string FindEnumName(std::string_view list, std::int64_t value);

template <class Enum>
requires requires(Enum e) { EnumItems(e); }
std::string NameOf(Enum value) {
  return FindEnumName(EnumItems(value), static_cast<std::int64_t>(value));
}

}  // namespace qon

#define QON_ENUM(Name, Number, ...)         \
  enum class Name : Number { __VA_ARGS__ }; \
  constexpr const char* EnumItems(Name) { return #__VA_ARGS__; }
// The same for an enumeration whose values are used as numbers and without its name.
#define QON_PLAIN_ENUM(Name, Number, ...) \
  enum Name : Number { __VA_ARGS__ };     \
  constexpr const char* EnumItems(Name) { return #__VA_ARGS__; }
