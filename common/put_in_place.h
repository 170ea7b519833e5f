// Puts new files in the place of old ones. Windows flushes nothing by itself when a file is
// written, copied or moved: a power cut some seconds later would leave the new name with nothing
// behind it, while the old content is gone. Files that are deleted once they were copied elsewhere
// are lost in the same way.
#pragma once

#include <string>

namespace bl {

// Waits until all of a file is on the disk, whoever has written it.
bool FlushFile(const std::u16string& path);

// Moves a file that is whole to its place, which another one may have. Whoever reads, or comes
// after a crash or a power cut, finds the old one or the new one.
bool PutInPlace(const std::u16string& written, const std::u16string& path);

}  // namespace bl
