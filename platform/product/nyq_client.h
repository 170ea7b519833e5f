// The settings of the client of the cloud reputation network, which is a component of its own.
#pragma once

#include <string>
#include <vector>

#include "qon/record.h"

namespace product {

// Of the service of the same name. What the numbers permit is the client's affair.
struct NyqPermissionSettings {
  static constexpr qon::SerialId serid = 0x973D433C;
  std::vector<std::uint32_t> permissions;
  bool isOn = true;
  QON_FIELDS(NyqPermissionSettings, permissions, isOn)
};

// Of the service "NYQ-client".
struct NyqClientSettings {
  static constexpr qon::SerialId serid = 0x19D93583;
  std::u16string productHotfix;  // 16
  QON_FIELDS(NyqClientSettings, productHotfix)
};

}  // namespace product
