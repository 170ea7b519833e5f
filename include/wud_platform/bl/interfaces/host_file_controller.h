// Finds and removes lines of the Windows hosts file that send the product's own requests elsewhere.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"

namespace bl {

// The questions add to their lists.
struct IHostFileController : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBE13BEB4;
  virtual qon::result_t GetProtectedHosts(std::vector<std::u16string>& hosts) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t CheckHostsFile(std::vector<std::u16string>& badLines) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t CureHostsFile() { return qon::eNotImplemented; }
};

}  // namespace bl
