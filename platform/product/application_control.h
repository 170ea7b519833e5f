// What the application control knows of programs beside those that run (process_monitor.h), and
// what the settings of the host intrusion prevention ("HIPS") need of it.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "qon/object.h"

namespace product {

using qon::result_t;

struct IApplicationRegistry : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x163BDB22;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  // The application of a program's file.
  virtual result_t GetApplication(const std::u16string& path, qon::IObject** application) {
    return qon::eNotImplemented;
  }
};

struct ICategory : qon::IObject {
  using Id = std::array<std::uint8_t, 16>;
  virtual result_t GetId(Id& id) { return qon::eNotImplemented; }
  virtual result_t GetName(std::u16string& name) { return qon::eNotImplemented; }
};
struct ICategoryProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x12536E52;
  static constexpr qon::ClassId clsid = 0x4AE30F79;
  // "False" for an application without a category.
  virtual result_t GetCategory(qon::IObject* application, ICategory** category) {
    return qon::eNotImplemented;
  }
};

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
