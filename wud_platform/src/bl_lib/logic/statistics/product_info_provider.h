// What statistics say of the machine and the product.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <string>

#include "os_info.h"
#include "qon/sync.h"
#include "qon/variant.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl {

struct ProductInfo {
  std::u16string localization;
  std::u16string productVersion;
  std::uint64_t installDate = 0;  // the value of a qon::DateTime
  std::array<std::uint8_t, 16> machineId{};
  std::uint32_t wodkId = 0;
  std::uint32_t isInteractive = 0;  // whether the user is asked; may change at any time
};

class ProductInfoProvider {
 public:
  explicit ProductInfoProvider(LogicEnvironment& environment) : m_environment(&environment) {}

  // What cannot be had stays empty.
  void Refresh();
  void UpdateDynamicInfo();

  OsInfo GetOsInfo() const { return qon::CopyUnder(m_lock, m_osInfo); }
  ProductInfo GetProductInfo() const { return qon::CopyUnder(m_lock, m_productInfo); }

 private:
  void FindMachineId();
  bool ReadSetting(std::uint32_t& isInteractive) const;

  const qon::objptr_t<LogicEnvironment> m_environment;
  mutable std::mutex m_lock;  // guards the members below
  OsInfo m_osInfo;
  ProductInfo m_productInfo;
};

}  // namespace bl
