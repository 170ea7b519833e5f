// Masks in which "*" stands for any run of characters and "?" for one: "*.msp".
#pragma once

#include <string_view>

namespace bl {

// Goes back to the last "*" when a character does not match, so that no mask costs more than the
// product of both lengths. `same` compares a character of the mask with one of the text.
template <class Same>
bool MatchMask(std::u16string_view text, std::u16string_view mask, const Same& same) {
  std::size_t t = 0, m = 0, star = mask.npos, resume = 0;
  while (t < text.size()) {
    if (m < mask.size() && mask[m] == u'*') {
      star = m++;
      resume = t;
    } else if (m < mask.size() && (mask[m] == u'?' || same(mask[m], text[t]))) {
      ++m, ++t;
    } else if (star != mask.npos) {
      m = star + 1;
      t = ++resume;
    } else {
      return false;
    }
  }
  return mask.find_first_not_of(u'*', m) == mask.npos;
}

// Whether a path or a bare name fits a mask; neither case nor the kind of separator matters. A
// folder in the mask is the one that the file lies in, from its drive on or by its last names;
// without one, the file may lie anywhere. A wildcard in a folder of a full path lets all folders
// below it through.
bool WildcardMatch(std::u16string_view path, std::u16string_view mask);

}  // namespace bl
