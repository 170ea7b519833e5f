// What the module can make the host do: restart, notify, carry settings over.
#pragma once

#include <cstdint>
#include <string>

#include "qon/object.h"

namespace qon {

struct IProductRestartControl : IObject {
  static constexpr InterfaceId iid = 0x6316B7DB;
  virtual result_t RestartProduct() { return eNotImplemented; }
  virtual result_t Reserved4() { return eNotImplemented; }
  virtual result_t RebootComputer() { return eNotImplemented; }
  virtual result_t PrepareRestart(bool on) { return eNotImplemented; }
};

// The user's settings as a file.
struct ISettingsTransfer : IObject {
  static constexpr InterfaceId iid = 0x6D2743C3;
  virtual result_t Export(const std::u16string& path, const std::string& password) {
    return eNotImplemented;
  }
  virtual result_t Import(const std::u16string& path) { return eNotImplemented; }
};

// Tells the client of the cloud network that the way to its servers may have changed.
struct INyqNotification : IObject {
  static constexpr InterfaceId iid = 0xB93A0707;
  virtual result_t Notify() { return eNotImplemented; }
};

// Whether other processes may call the product's services.
struct IRemoteCallsControl : IObject {
  static constexpr InterfaceId iid = 0x039BB90A;
  virtual result_t SetState(bool on) { return eNotImplemented; }
};

struct IDiagnosticsControl : IObject {
  static constexpr InterfaceId iid = 0x8B83EFC2;
  virtual result_t Reserved3() { return eNotImplemented; }
  virtual result_t Reserved4() { return eNotImplemented; }
  // Both 0 switch the checks of the memory off.
  virtual result_t SetPageHeapMode(std::uint32_t until, std::uint32_t probability) {
    return eNotImplemented;
  }
  virtual result_t SetFlag(std::uint32_t value) { return eNotImplemented; }
};

// Lets failed checks of the drivers stop the machine.
struct IBsodAssertConfig : IObject {
  static constexpr InterfaceId iid = 0x9E541D6C;
  virtual result_t EnableAsserts() { return eNotImplemented; }
};

}  // namespace qon
