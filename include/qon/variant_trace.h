// Variants in traces.
#pragma once

#include <concepts>

#include "qon/trace.h"
#include "qon/variant.h"

namespace qon {

// A template, so that nothing else is turned into a variant on its way into a trace.
template <std::same_as<variant_t> Variant>
TraceStream& operator<<(TraceStream& stream, const Variant& variant) {
  // The branch is chosen at compile time for each alternative of the variant, so a new alternative
  // without a branch of its own needs an operator<< that takes it.
  variant.Visit([&stream]<class T>(const T& value) {
    if constexpr (std::is_same_v<T, std::monostate>) {
      stream << "{empty}";
    } else if constexpr (std::is_same_v<T, Null>) {
      stream << "{null}";
    } else if constexpr (std::is_same_v<T, bool>) {
      // As a number, 1 or 0.
      stream << std::uint8_t{value};
    } else if constexpr (std::is_same_v<T, std::uint16_t>) {
      // Traced as a character, unlike the other integers: 65 goes out as u'A'.
      stream << static_cast<char16_t>(value);
    } else if constexpr (std::is_same_v<T, DateValue>) {
      stream << value.value;
    } else if constexpr (std::is_same_v<T, objptr_t<IObject>>) {
      // Only the address is traced; the object itself is not asked for anything.
      stream << static_cast<const void*>(value.Get());
    } else if constexpr (std::is_same_v<T, Blob>) {
      stream << "{blob_t(TBD)}";
    } else if constexpr (std::is_same_v<T, anyptr_t>) {
      stream << "{serializable structure}";
    } else if constexpr (std::is_same_v<T, variant_t::Array>) {
      stream << "{array}";
    } else {
      // What is left are the other integers, doubles and both kinds of text.
      stream << value;
    }
  });
  return stream;
}

}  // namespace qon
