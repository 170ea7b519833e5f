// Which components the updater is to bring.
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

// Whose components are asked for. Other numbers stand for all profiles, too.
enum WhichProfiles : std::uint32_t { kAllProfiles = 0, kEnabledProfiles = 1 };

struct IUpdaterFilters : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD42B8CFC;
  virtual qon::result_t GetTaskFilters(std::uint32_t whichProfiles, std::u16string& filters) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetServiceFilters(std::u16string& filters) { return qon::eNotImplemented; }
};

}  // namespace bl
