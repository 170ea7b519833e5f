/*
 * Looks up the names in an object directory in the machine's state.
 */
#include "platform/windows/object_directory.h"

#include "platform/testing/object_directory.h"
#include "platform/windows/machine_state.h"

namespace windows {

std::uint32_t QueryDirectoryObjects(std::u16string_view directory,
                                    std::vector<std::u16string>& names) {
  constexpr std::uint32_t kNameNotFound = 0xC0000034;
  LockedMachine machine;
  const auto& directories = machine->Part<fake::ObjectDirectories>().names;
  const auto found = directories.find(std::u16string(directory));
  // For an unknown directory the caller's names stay untouched; a known but empty one clears them
  // and answers 0.
  if (found == directories.end()) return kNameNotFound;
  names = found->second;
  return 0;
}

}  // namespace windows
