// How the languages of the product write dates and times. The pictures are those of Windows: "d" is
// the day, "dd" the day with two digits; "h" has twelve hours and goes with "tt".
#pragma once

#include <cstdint>
#include <string>

namespace bl::ipm {

struct CultureDateFormat {
  std::uint32_t culture;
  const char* locale;
  const char16_t* picture;
};

// A neutral form for a culture that nobody knows.
const CultureDateFormat& GetCultureDateFormat(std::uint32_t culture);

// Throws for a time beyond the calendar.
std::u16string FormatDate(std::uint64_t fileTime, const CultureDateFormat& format);

}  // namespace bl::ipm
