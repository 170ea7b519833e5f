// Takes apart lists such as "en-US;;de". Empty items don't count.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

namespace bl {

template <class Text, class Char = typename Text::value_type>
std::vector<std::basic_string<Char>> SplitList(const Text& list, Char separator) {
  std::vector<std::basic_string<Char>> items;
  for (std::basic_string_view<Char> rest = list; !rest.empty();) {
    const std::size_t end = std::min(rest.find(separator), rest.size());
    if (end != 0) items.emplace_back(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return items;
}

}  // namespace bl
