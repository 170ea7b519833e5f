// Tells the provider of scan states what this product's scans are.
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

struct IScanTaskStateProviderSetup : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x175EC48E;
  virtual qon::result_t AddScanTaskProfileName(const std::string& name) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SuppressBalloonClass(std::uint32_t balloonClass) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
