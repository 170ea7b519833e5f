// The thread's last Win32 error, as the stand-ins for Windows calls leave it.
#pragma once

#include <cstdint>

namespace windows {

// The values are those of the Win32 API, so they must not be renumbered.
inline constexpr std::uint32_t ERROR_SUCCESS = 0;
inline constexpr std::uint32_t ERROR_INVALID_FUNCTION = 1;
inline constexpr std::uint32_t ERROR_FILE_NOT_FOUND = 2;
// A folder on the way is missing, while ERROR_FILE_NOT_FOUND means that only the last name is:
// deleting C:\none\none gives 3, deleting C:\a\none gives 2.
inline constexpr std::uint32_t ERROR_PATH_NOT_FOUND = 3;
inline constexpr std::uint32_t ERROR_TOO_MANY_OPEN_FILES = 4;
inline constexpr std::uint32_t ERROR_ACCESS_DENIED = 5;
inline constexpr std::uint32_t ERROR_INVALID_HANDLE = 6;
inline constexpr std::uint32_t ERROR_NOT_ENOUGH_MEMORY = 8;
inline constexpr std::uint32_t ERROR_INVALID_DATA = 13;
inline constexpr std::uint32_t ERROR_NOT_SAME_DEVICE = 17;
// The normal end of a search, by which FindNext's false is told from a real failure.
inline constexpr std::uint32_t ERROR_NO_MORE_FILES = 18;
inline constexpr std::uint32_t ERROR_WRITE_PROTECT = 19;
inline constexpr std::uint32_t ERROR_GEN_FAILURE = 31;
inline constexpr std::uint32_t ERROR_SHARING_VIOLATION = 32;
inline constexpr std::uint32_t ERROR_NOT_SUPPORTED = 50;
// For CREATE_NEW and for a copy that may not replace. CreateDirectory and MoveFile report
// ERROR_ALREADY_EXISTS in the like case, so the two are not interchangeable.
inline constexpr std::uint32_t ERROR_FILE_EXISTS = 80;
inline constexpr std::uint32_t ERROR_INVALID_PARAMETER = 87;
inline constexpr std::uint32_t ERROR_BROKEN_PIPE = 109;
inline constexpr std::uint32_t ERROR_DISK_FULL = 112;
inline constexpr std::uint32_t ERROR_INSUFFICIENT_BUFFER = 122;
inline constexpr std::uint32_t ERROR_INVALID_NAME = 123;
inline constexpr std::uint32_t ERROR_MOD_NOT_FOUND = 126;
inline constexpr std::uint32_t ERROR_PROC_NOT_FOUND = 127;
inline constexpr std::uint32_t ERROR_DIR_NOT_EMPTY = 145;
inline constexpr std::uint32_t ERROR_ALREADY_EXISTS = 183;
inline constexpr std::uint32_t ERROR_BAD_EXE_FORMAT = 193;
inline constexpr std::uint32_t ERROR_FILENAME_EXCED_RANGE = 206;
// ReadWholeFile answers this when the file is larger than the limit it was given.
inline constexpr std::uint32_t ERROR_MORE_DATA = 234;
inline constexpr std::uint32_t ERROR_NO_MORE_ITEMS = 259;
// Something that is not a folder was used as one, as when RemoveDirectory gets a file.
inline constexpr std::uint32_t ERROR_DIRECTORY = 267;
inline constexpr std::uint32_t ERROR_OPERATION_ABORTED = 995;
inline constexpr std::uint32_t ERROR_NO_TOKEN = 1008;
inline constexpr std::uint32_t ERROR_KEY_DELETED = 1018;
inline constexpr std::uint32_t ERROR_INVALID_OWNER = 1307;
inline constexpr std::uint32_t ERROR_NONE_MAPPED = 1332;
inline constexpr std::uint32_t ERROR_INVALID_SID = 1337;
inline constexpr std::uint32_t ERROR_CANT_ACCESS_FILE = 1920;
inline constexpr std::uint32_t ERROR_RESOURCE_NAME_NOT_FOUND = 1814;

// Meaningful only directly after a call that failed: reading does not clear it, and an earlier
// error can outlast later successes.
std::uint32_t GetLastError();
void SetLastError(std::uint32_t error);

// Leaves the last error that stands for an errno value, and answers false, as a failed call does.
bool FailWithErrno(int error);
// Leaves the error and answers false.
inline bool Fail(std::uint32_t error) {
  // Setting and answering in one call lets a function end with `return Fail(...)` or use it as the
  // last part of a condition.
  SetLastError(error);
  return false;
}

// The same for calls that answer something else.
template <class Answer>
Answer Fail(std::uint32_t error, Answer answer) {
  // The answer is whatever the caller uses for failure, such as an empty text or a null pointer.
  SetLastError(error);
  return answer;
}

}  // namespace windows
