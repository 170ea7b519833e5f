// Verifies signatures of files for the older framework's objects.
#pragma once

#include "platform/tessel/root.h"
#include "qon/record.h"

namespace tessel {

struct FileSignatureCheckTarget {
  static constexpr qon::SerialId serid = 0xE2C50300;
  std::u16string path;
  std::uint32_t value = 0;
  QON_FIELDS(FileSignatureCheckTarget, path, value)
};
struct FileSignatureCheckRequest {
  static constexpr qon::SerialId serid = 0xE2C50400;
  std::uint32_t value = 0;
  FileSignatureCheckTarget target;
  QON_FIELDS(FileSignatureCheckRequest, value, target)
};
struct FileSignatureCheckResult {
  static constexpr qon::SerialId serid = 0xE2C50500;
  std::uint32_t value = 0;
  std::uint32_t trust = 0;  // 0 for a valid signature
  QON_FIELDS(FileSignatureCheckResult, value, trust)
};

// What the task manager hands out as task_service::kCryptoHelper.
struct ICryptoHelper : Object {
  virtual result_t CheckFileSignature(const FileSignatureCheckRequest& request,
                                      FileSignatureCheckResult& result) {
    return qon::eNotImplemented;
  }
};

}  // namespace tessel
