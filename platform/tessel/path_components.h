// The names in a path of keys, one after the other.
#pragma once

#include <algorithm>
#include <string_view>

namespace tessel {

class PathComponents {
 public:
  explicit PathComponents(std::u16string_view path, std::u16string_view separators = u",/\\")
      : m_path(path), m_separators(separators) {}

  // Empty at the end of the path, and for a name that is missing: what follows doesn't count.
  std::u16string_view Next() {
    const std::u16string_view rest = m_path.substr(m_position);
    const std::size_t length = std::min(rest.find_first_of(m_separators), rest.size());
    m_position = std::min(m_position + length + 1, m_path.size());
    return rest.substr(0, length);
  }
  void Reset() { m_position = 0; }

 private:
  std::u16string_view m_path;
  std::u16string_view m_separators;
  std::size_t m_position = 0;
};

}  // namespace tessel
