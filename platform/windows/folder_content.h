// What is in a folder, as one thing.
#pragma once

#include <string_view>

namespace windows {

// Removes all that can be removed. False only when the folder itself cannot be read. Links are
// removed, never followed, and nobody can lead the removal out of the folder by putting a link in
// the place of a folder below it meanwhile.
bool RemoveFolderContent(std::u16string_view path);

}  // namespace windows
