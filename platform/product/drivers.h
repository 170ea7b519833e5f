// What the product's drivers offer beside self-defence.
#pragma once

#include <cstdint>

#include "qon/object.h"

namespace product {

using qon::result_t;

// The driver that intercepts the access to files.
struct IFileMonitor : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x87CD83BD;
  enum State : std::uint32_t { kRunning = 1, kStopped = 4 };
  virtual result_t SetState(std::uint32_t state) { return qon::eNotImplemented; }
  virtual result_t GetState(std::uint32_t& state) { return qon::eNotImplemented; }
};

// These two work for as long as somebody holds them.
struct IAntimalwareLogicHolder : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x3CF43878;
};
struct ITrafficInterception : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD18D0419;
};

// Protects browsers by the processor's virtualisation.
struct IHypervisor : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xACD7B9D3;
  enum Mode : std::uint32_t { kHvmOff = 0, kHvmOn = 1 };
  static constexpr std::uint32_t kSupported = 0;
  virtual result_t SetHvmMode(std::uint32_t mode) { return qon::eNotImplemented; }
  virtual result_t SupportState(std::uint32_t& state) { return qon::eNotImplemented; }
};

// The certificates by which the product's drivers and interceptors are trusted.
struct ICertificatesReinstaller : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE21EA640;
  virtual result_t Reinstall() { return qon::eNotImplemented; }
};

}  // namespace product
