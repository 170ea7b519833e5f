// Carries over the settings from a file that another version of the product has left.
#pragma once

#include <cstdint>
#include <string>

#include "qon/object.h"

namespace bl {

// Makes a file readable that is not, for as long as it is read.
struct ISourceFilePreparer : qon::IObject {
  virtual qon::result_t Prepare() { return qon::eNotImplemented; }
  // Only after Prepare has succeeded, and once.
  virtual qon::result_t Finish() { return qon::eNotImplemented; }
};

// Mode 0 is that of a new version which starts for the first time. Mode 2 takes over all that the
// file has, and tasks start and stop as it says; the portal agent's data is left out.
struct IProductSettingsUpgrader : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x078D9945;
  virtual qon::result_t Upgrade(const std::u16string& path, std::uint32_t mode) {
    return qon::eNotImplemented;
  }
  // The preparer may be null.
  virtual qon::result_t UpgradePrepared(ISourceFilePreparer* preparer, const std::u16string& path,
                                        std::uint32_t mode) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
