// Upper and lower case as Windows compares file names, registry names and environment names: unit
// by unit, whatever the language of the user.
#pragma once

#include <string>
#include <string_view>

namespace windows {

char16_t ToUpper(char16_t unit);
char16_t ToLower(char16_t unit);
std::u16string ToUpper(std::u16string_view text);
std::u16string ToLowerCopy(std::u16string_view text);
bool EqualNoCase(std::u16string_view a, std::u16string_view b);

// Orders texts for maps whose keys ignore case.
struct LessNoCase {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const;
};

}  // namespace windows
