#include "common/put_in_place.h"

#include "common/system_owned.h"

namespace bl {

bool FlushFile(const std::u16string& path) {
  constexpr std::uint32_t kShareAll =
      windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;
  windows::File file;
  return OpenItself(path, windows::GENERIC_WRITE, kShareAll, file) && file.Flush();
}

bool PutInPlace(const std::u16string& written, const std::u16string& path) {
  return FlushFile(written) && windows::MoveFile(written, path, /*replace=*/true);
}

}  // namespace bl
