// The codes for what may go wrong with the storages' files and keys.
#pragma once

#include "platform/windows/last_error.h"
#include "qon/result.h"

namespace fake {

inline qon::result_t Win32Result(std::uint32_t error) {
  switch (error) {
    case windows::ERROR_SUCCESS:
      return qon::sOk;
    case windows::ERROR_FILE_NOT_FOUND:
      return qon::eFileNotFound;
    case windows::ERROR_PATH_NOT_FOUND:
      return qon::ePathNotFound;
    case windows::ERROR_ACCESS_DENIED:
      return qon::eAccessDenied;
    case windows::ERROR_SHARING_VIOLATION:
      return qon::eSharingViolation;
    case windows::ERROR_DISK_FULL:
      return qon::eOutOfSpace;
    case windows::ERROR_INVALID_NAME:
      return qon::eInvalidPathName;
    default:
      return qon::ePlatform;
  }
}

}  // namespace fake
