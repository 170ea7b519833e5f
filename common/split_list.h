// Lists in one text, such as "en-US;;de".
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

namespace bl {

// Empty items don't count.
template <class Text, class Char = typename Text::value_type>
std::vector<std::basic_string<Char>> SplitList(const Text& list, Char separator) {
  std::vector<std::basic_string<Char>> items;
  for (std::basic_string_view<Char> rest = list; !rest.empty();) {
    // Without a further separator find gives npos, which min cuts to the length of the rest. For
    // "en-US;;de" end is 5, then 0, then 2.
    const std::size_t end = std::min(rest.find(separator), rest.size());
    if (end != 0) items.emplace_back(rest.substr(0, end));
    // After the last item end + 1 lies past the text, which remove_prefix doesn't allow.
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return items;
}

template <class Items, class Text = typename Items::value_type>
Text JoinList(const Items& items, std::basic_string_view<typename Text::value_type> separator) {
  Text list;
  for (const Text& item : items) {
    // Compares addresses, so a later item equal to the first still gets its separator.
    if (&item != &*items.begin()) list += separator;
    list += item;
  }
  return list;
}

}  // namespace bl
