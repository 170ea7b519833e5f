#include "qon/result.h"

#include <algorithm>
#include <iterator>

namespace qon {
namespace {

struct CodeText {
  std::uint32_t code;
  const char16_t* text;
};

// Both tables ascend by code.
constexpr CodeText kGeneralTexts[] = {
    {0x00000000, u"No error"},
    {0x00000001, u"False"},
    {0x80000001, u"Interface not supported"},
    {0x80000040, u"Unexpected"},
    {0x80000041, u"Out of memory"},
    {0x80000042, u"Not supported"},
    {0x80000043, u"Not implemented"},
    {0x80000044, u"Buffer too small"},
    {0x80000045, u"Access denied"},
    {0x80000046, u"Invalid argument"},
    {0x8000004A, u"Not matched"},
    {0x8000004B, u"Unspecified error"},
    {0x8000004C, u"Not found"},
    {0x8000004D, u"Found"},
    {0x8000004F, u"Locked"},
    {0x80000050, u"Not locked"},
    {0x80000051, u"Operation cancelled"},
    {0x80000057, u"Method not found"},
    {0x80000058, u"Stack is empty"},
    {0x80000059, u"Media error"},
    {0x8000005A, u"Invalid signature"},
    {0x8000005B, u"Invalid version"},
    {0x8000005C, u"Invalid size"},
    {0x8000005D, u"Invalid type"},
    {0x8000005E, u"Invalid index"},
    {0x80000062, u"Out of space"},
    {0x80000063, u"Not ready"},
    {0x80000064, u"Less than"},
    {0x80000065, u"More than"},
    {0x80000066, u"Prohibited"},
    {0x80000067, u"Already done"},
    {0x80000068, u"Need reboot"},
    {0x80000069, u"Bases corrupted"},
    {0x8000006A, u"Invalid state"},
    {0x8000006B, u"Not initialized"},
    {0x8000006C, u"Insufficient resources"},
    {0x80000071, u"Invalid result"},
    {0x80000072, u"Unknown exception"},
    {0x80000076, u"Meta information not found"},
    {0x80000180, u"Property not found"},
    {0x80000221, u"Operation timeout"},
};

constexpr CodeText kPlatformTexts[] = {
    {0x80010100, u"Unspecified platform error"},
    {0x80010101, u"Invalid handle"},
    {0x80010102, u"File not found"},
    {0x80010103, u"Path not found"},
    {0x80010104, u"Sharing violation"},
    {0x80010105, u"Already exists"},
    {0x80010106, u"Wait abandoned"},
    {0x80010107, u"Symbol not found"},
    {0x80010108, u"Sxs is incorrect"},
    {0x80010109, u"Invalid path name"},
    {0x80010110, u"Cannot open an anonymous level security token"},
    {0x80010111, u"Password is invalid"},
    {0x80010112, u"Module not found"},
};

struct ErrorCode {
  std::uint32_t error;
  std::uint32_t code;
};

constexpr ErrorCode kWin32Errors[] = {
    {0, 0},               // ERROR_SUCCESS
    {1, 0x80000042},      // ERROR_INVALID_FUNCTION
    {2, 0x80010102},      // ERROR_FILE_NOT_FOUND
    {3, 0x80010103},      // ERROR_PATH_NOT_FOUND
    {5, 0x80000045},      // ERROR_ACCESS_DENIED
    {6, 0x80010101},      // ERROR_INVALID_HANDLE
    {8, 0x80000041},      // ERROR_NOT_ENOUGH_MEMORY
    {24, 0x8000005C},     // ERROR_BAD_LENGTH
    {31, 0x8000004B},     // ERROR_GEN_FAILURE
    {32, 0x80010104},     // ERROR_SHARING_VIOLATION
    {33, 0x80010104},     // ERROR_LOCK_VIOLATION
    {50, 0x80000042},     // ERROR_NOT_SUPPORTED
    {80, 0x80010105},     // ERROR_FILE_EXISTS
    {87, 0x80000046},     // ERROR_INVALID_PARAMETER
    {111, 0x80000044},    // ERROR_BUFFER_OVERFLOW
    {112, 0x80000062},    // ERROR_DISK_FULL
    {122, 0x80000044},    // ERROR_INSUFFICIENT_BUFFER
    {123, 0x80010109},    // ERROR_INVALID_NAME
    {126, 0x80010112},    // ERROR_MOD_NOT_FOUND
    {127, 0x80010107},    // ERROR_PROC_NOT_FOUND
    {160, 0x80000046},    // ERROR_BAD_ARGUMENTS
    {183, 0x80010105},    // ERROR_ALREADY_EXISTS
    {234, 0x80000044},    // ERROR_MORE_DATA
    {267, 0x80010103},    // ERROR_DIRECTORY
    {1168, 0x8000004C},   // ERROR_NOT_FOUND
    {1347, 0x80010110},   // ERROR_CANT_OPEN_ANONYMOUS
    {1413, 0x8000005E},   // ERROR_INVALID_INDEX
    {1450, 0x8000006C},   // ERROR_NO_SYSTEM_RESOURCES
    {1460, 0x80000221},   // ERROR_TIMEOUT
    {14001, 0x80010108},  // ERROR_SXS_CANT_GEN_ACTCTX
};

template <std::size_t size>
const char16_t* FindText(const CodeText (&table)[size], std::uint32_t code,
                         const char16_t* unknown) {
  const auto found =
      std::lower_bound(std::begin(table), std::end(table), code,
                       [](const CodeText& row, std::uint32_t c) { return row.code < c; });
  return found != std::end(table) && found->code == code ? found->text : unknown;
}

}  // namespace

const char16_t* ResultCodeToText(result_t result) {
  const auto code = static_cast<std::uint32_t>(result);
  if ((code & 0x7FFF0000) == 0x00010000) {
    return FindText(kPlatformTexts, code, u"Unknown platform result code");
  }
  return FindText(kGeneralTexts, code, u"Unknown result code");
}

result_t Win32ErrorToResult(std::uint32_t error) {
  const auto found =
      std::lower_bound(std::begin(kWin32Errors), std::end(kWin32Errors), error,
                       [](const ErrorCode& row, std::uint32_t e) { return row.error < e; });
  return found != std::end(kWin32Errors) && found->error == error ? Code(found->code) : ePlatform;
}

}  // namespace qon
