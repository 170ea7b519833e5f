// What the product's command line can do. The commands of the second interface need the password
// that guards them: whatever its check answers besides 0 is the command's answer, and nothing is
// done.
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

struct IShellService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x099D32E9;
  virtual qon::result_t StopTask(const std::string& taskName) { return qon::eNotImplemented; }
  // Settings from a file.
  virtual qon::result_t Import(const std::u16string& path) { return qon::eNotImplemented; }
  // "Locked" while the product must not be left.
  virtual qon::result_t Exit() { return qon::eNotImplemented; }
};

struct ISecureShellService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x067D55AC;
  virtual qon::result_t CheckPassword(const std::u16string& password, const std::string& area) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Stop(const std::string& taskName, const std::u16string& password) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Import(const std::u16string& path, const std::u16string& password) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SecureExit(const std::u16string& password) { return qon::eNotImplemented; }
};

}  // namespace bl
