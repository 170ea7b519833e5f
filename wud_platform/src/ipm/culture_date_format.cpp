/*
 * Writes a file time as text after a picture such as "dd.MM.yyyy". The picture is read in runs of
 * one repeated letter: the letter selects a part of the time, the length of the run its width, and
 * what is no such letter is copied. A table supplies the picture for a culture number.
 */
#include "culture_date_format.h"

#include <algorithm>

#include "qon/datetime.h"
#include "qon/number_text.h"

namespace bl::ipm {
namespace {

constexpr CultureDateFormat kUnknown{0, "", u"MM/dd/yy HH:mm:ss"};
// Searched from front to back by number, so the order of the rows doesn't matter.
constexpr CultureDateFormat kFormats[] = {
    {3, "cht", u"yyyy/M/d HH:mm:ss"},          {4, "chs", u"yyyy/M/d H:mm:ss"},
    {5, "csy", u"dd.MM.yyyy H:mm:ss"},         {6, "dan", u"dd-MM-yyyy HH:mm:ss"},
    {7, "dutch", u"d-M-yyyy HH:mm:ss"},        {8, "english", u"M/d/yyyy h:mm:ss tt"},
    {11, "fin", u"d.M.yyyy H.mm.ss"},          {12, "fra", u"dd/MM/yyyy HH:mm:ss"},
    {13, "deu", u"dd.MM.yyyy HH:mm:ss"},       {14, "ell", u"d/M/yyyy HH:mm:ss"},
    {15, "hun", u"yyyy.MM.dd. H:mm:ss"},       {18, "ita", u"dd/MM/yyyy HH:mm:ss"},
    {19, "jpn", u"yyyy/MM/dd H:mm:ss"},        {21, "kor", u"yyyy-MM-dd HH:mm:ss"},
    {25, "norwegian", u"dd.MM.yyyy HH:mm:ss"}, {26, "portuguese", u"dd/MM/yyyy HH:mm:ss"},
    {27, "plk", u"dd.MM.yyyy HH:mm:ss"},       {28, "rus", u"dd.MM.yyyy H:mm:ss"},
    {30, "esp", u"dd/MM/yyyy H:mm:ss"},        {34, "sve", u"yyyy-MM-dd HH:mm:ss"},
    {35, "trk", u"dd.MM.yyyy HH:mm:ss"},
};

// Null means that the letter names no number; the caller then takes it for the AM/PM mark or for
// plain text.
const std::uint16_t* FindField(const qon::SystemTime& time, char16_t letter) {
  switch (letter) {
    case u'y':
      return &time.year;
    case u'M':
      return &time.month;
    case u'd':
      return &time.day;
    case u'H':
    case u'h':
      return &time.hour;
    case u'm':
      return &time.minute;
    case u's':
      return &time.second;
    default:
      return nullptr;
  }
}

// On the twelve-hour clock 0 and 12 both become 12, and 15 becomes 3. A year of two digits keeps
// its last two: 2024 gives 24.
std::uint32_t ValueOf(std::uint16_t field, char16_t letter, std::uint32_t width) {
  if (letter == u'h') return field % 12 == 0 ? 12 : field % 12;
  return letter == u'y' && width == 2 ? field % 100 : field;
}

}  // namespace

const CultureDateFormat& GetCultureDateFormat(std::uint32_t culture) {
  const auto found =
      std::find_if(std::begin(kFormats), std::end(kFormats),
                   [culture](const auto& format) { return format.culture == culture; });
  return found == std::end(kFormats) ? kUnknown : *found;
}

std::u16string FormatDate(std::uint64_t fileTime, const CultureDateFormat& format) {
  const qon::SystemTime time = qon::datetime::detail::FileTimeToSystemTime(fileTime);
  std::u16string text;
  for (std::u16string_view rest = format.picture; !rest.empty();) {
    const char16_t letter = rest.front();
    // A run that reaches the end of the picture yields npos, which the minimum cuts down to the
    // length that is left.
    const auto width =
        static_cast<std::uint32_t>(std::min(rest.find_first_not_of(letter), rest.size()));
    if (const std::uint16_t* const field = FindField(time, letter)) {
      qon::AppendNumber(text, ValueOf(*field, letter, width), {.width = width, .fill = u'0'});
    } else if (letter == u't') {
      text += time.hour < 12 ? u"AM" : u"PM";
    } else {
      text.append(width, letter);
    }
    // The width is at least 1, as the run starts with its own letter, so the loop comes to an end.
    rest.remove_prefix(width);
  }
  return text;
}

}  // namespace bl::ipm
