// What the user gave a custom scan to look at.
#pragma once

#include <string>
#include <vector>

#include "qon/record.h"

namespace bl {

enum class CustomScanObjectType : std::uint32_t {
  Disk = 0,
  RemovableDisk = 1,
  Folder = 2,
  File = 3,
  Packed = 4,
};

struct CustomScanObject {
  static constexpr qon::SerialId serid = 0xA0EBB8BF;
  std::u16string name;
  CustomScanObjectType type = CustomScanObjectType::Disk;
  QON_FIELDS(CustomScanObject, name, type)
};

struct IScanTaskCustomObjects : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xA2DCF1DE;
  virtual qon::result_t GetCustomScanObjects(std::uint32_t taskId,
                                             std::vector<CustomScanObject>& objects) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
