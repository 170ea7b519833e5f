// The application control as the settings of the host intrusion prevention ("HIPS") need it.
#pragma once

#include <cstdint>
#include <string>

#include "qon/object.h"

namespace product {

using qon::result_t;

struct IHipsServiceStateController : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x8B6B23EA;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  virtual result_t Reserved5() { return qon::eNotImplemented; }
  // Whether the user is asked.
  virtual result_t SetInteractiveMode(bool on) { return qon::eNotImplemented; }
  virtual result_t Reserved7() { return qon::eNotImplemented; }
  virtual result_t SetOfflineControl(bool on) { return qon::eNotImplemented; }
};

// Gives programs the ids by which the settings know them.
struct IApplicationManager : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBBCD45AA;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  virtual result_t Reserved5() { return qon::eNotImplemented; }
  virtual result_t GetApplicationId(const std::u16string& name, std::uint32_t& id) {
    return qon::eNotImplemented;
  }
  virtual result_t Reserved7() { return qon::eNotImplemented; }
  // Forgets what it knows of programs.
  virtual result_t RemoveApplications() { return qon::eNotImplemented; }
};

// Remembers whether those ids and the settings have been brought together.
struct IProcessMonitorStorage : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xEF9425BB;
  // 0 for yes, "false" for no.
  virtual result_t IsInitialized() { return qon::eNotImplemented; }
  virtual result_t SetInitialized() { return qon::eNotImplemented; }
};

}  // namespace product
