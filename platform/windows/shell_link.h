// Shortcuts: the ".lnk" files on a desktop.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace windows {

struct ShellLink {
  std::u16string path;
  std::u16string arguments;
  std::u16string workingFolder;
  std::u16string icon;
  std::int32_t iconIndex = 0;

  friend bool operator==(const ShellLink&, const ShellLink&) = default;
};

// Replaces an existing one. False with the last error set.
bool SaveShellLink(std::u16string_view file, const ShellLink& link);
// Only what SaveShellLink has written.
bool LoadShellLink(std::u16string_view file, ShellLink& link);

}  // namespace windows
