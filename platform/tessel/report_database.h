// The older framework's store of reports and cached objects, an object of a plug-in's class. It has
// parts, known by their ids, and keeps each within its limits.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "platform/tessel/root.h"

namespace tessel {

enum class ReportLimit : std::uint32_t {
  kSize = 1,
  kAge = 2,  // in seconds
  kRecords = 3,
  kSize2 = 4,
  kAge2 = 5,
  kWholeSize = 7,  // of all parts together
};

struct IReportDatabase : Object {
  static constexpr std::uint32_t kClassId = 0xBF8C;
  static constexpr std::uint32_t kAllParts = 255;

  // Both are of one byte.
  static constexpr PropertyId kChecksRecords = 0x30600001;
  static constexpr PropertyId kIsCorrupted = 0x30600003;

  virtual result_t FindObject(std::uint32_t part, std::span<const std::uint8_t> key, bool create,
                              std::uint64_t& objectId) {
    return qon::eNotImplemented;
  }
  virtual result_t GetObjectData(std::uint64_t objectId, std::span<std::uint8_t> buffer,
                                 std::uint32_t& size, std::uint32_t kind) {
    return qon::eNotImplemented;
  }
  virtual result_t SetObjectData(std::uint64_t objectId, std::span<const std::uint8_t> data,
                                 std::uint32_t kind) {
    return qon::eNotImplemented;
  }
  virtual result_t GetObjectCount(std::uint32_t part, std::uint32_t& count) {
    return qon::eNotImplemented;
  }
  virtual result_t SetTableLimit(std::uint32_t part, ReportLimit limit, std::uint64_t value) {
    return qon::eNotImplemented;
  }
  virtual result_t OpenPart(std::uint32_t part, std::uint32_t parameter) {
    return qon::eNotImplemented;
  }
  virtual result_t CreatePart(const std::string& name, std::uint32_t parameter,
                              std::uint32_t& part) {
    return qon::eNotImplemented;
  }
};

}  // namespace tessel
