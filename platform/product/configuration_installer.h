// Installs configurations for the product that were made elsewhere, each in a folder of its own.
#pragma once

#include <cstdint>
#include <string>

#include "qon/object.h"

namespace product {

struct IConfigurationInstaller : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2CED17C6;
  // A configuration that will never be accepted.
  static constexpr qon::result_t eRejected = qon::Code(0xA0010001);
  virtual qon::result_t Install(const std::u16string& folder, std::uint32_t mode) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
