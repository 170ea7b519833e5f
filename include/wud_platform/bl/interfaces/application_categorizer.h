// To which category of applications a program belongs.
#pragma once

#include <array>
#include <string>

#include "qon/object.h"

namespace bl {

struct IApplicationCategorizer : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xB9A0D7BB;
  using CategoryId = std::array<std::uint8_t, 16>;
  static constexpr CategoryId kUncategorized{0xEA, 0xC0, 0x01, 0x00};
  virtual qon::result_t GetApplicationCategory(const std::u16string& path, CategoryId& category) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
