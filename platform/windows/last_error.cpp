/*
 * Keeps one last error for each thread and translates errno values into Win32 codes on the way in.
 * Several errno values share a code, so the original cannot be recovered.
 */
#include "platform/windows/last_error.h"

#include <cerrno>

namespace windows {
namespace {

thread_local std::uint32_t t_lastError = 0;

std::uint32_t FromErrno(int error) {
  switch (error) {
    case ENOENT:
      // ENOENT does not tell whether the file or a folder before it is missing. A caller that must
      // answer ERROR_PATH_NOT_FOUND has to find that out itself.
      return ERROR_FILE_NOT_FOUND;
    case ENOTDIR:
      return ERROR_PATH_NOT_FOUND;
    case EMFILE:
    case ENFILE:
      return ERROR_TOO_MANY_OPEN_FILES;
    case EACCES:
    case EPERM:
    case EISDIR:
      return ERROR_ACCESS_DENIED;
    // As for a pipe, a device or a link that stands in a file's place.
    case ENXIO:
    case ELOOP:
      return ERROR_CANT_ACCESS_FILE;
    case EBADF:
      return ERROR_INVALID_HANDLE;
    case ENOMEM:
      return ERROR_NOT_ENOUGH_MEMORY;
    case EXDEV:
      return ERROR_NOT_SAME_DEVICE;
    case EROFS:
      return ERROR_WRITE_PROTECT;
    case EBUSY:
    case ETXTBSY:
    case EWOULDBLOCK:
      return ERROR_SHARING_VIOLATION;
    case EINVAL:
      return ERROR_INVALID_PARAMETER;
    case ENOSPC:
    case EDQUOT:
      return ERROR_DISK_FULL;
    case ENOTEMPTY:
      return ERROR_DIR_NOT_EMPTY;
    case EEXIST:
      return ERROR_ALREADY_EXISTS;
    case ENAMETOOLONG:
      return ERROR_FILENAME_EXCED_RANGE;
    // Anything unlisted still becomes an error, never ERROR_SUCCESS.
    default:
      return ERROR_GEN_FAILURE;
  }
}

}  // namespace

std::uint32_t GetLastError() { return t_lastError; }
void SetLastError(std::uint32_t error) { t_lastError = error; }
bool FailWithErrno(int error) { return Fail(FromErrno(error)); }

}  // namespace windows
