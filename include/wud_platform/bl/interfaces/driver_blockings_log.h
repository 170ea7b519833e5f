// What self-defence has kept others from doing to the product lately.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"

namespace bl {

struct BlockingRecord {
  std::uint32_t reserved = 0;
  std::uint32_t kind = 0;
  std::uint64_t time = 0;  // a file time
  std::u16string imagePath;
  std::u16string object;
  std::uint32_t detail = 0;
  std::uint64_t processId = 0;
};

struct IDriverBlockingsLog : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x6B4CDDA2;
  // The oldest first.
  virtual qon::result_t GetBlockings(std::vector<BlockingRecord>& blockings) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
