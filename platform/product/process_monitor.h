// The application control's view of the running programs.
#pragma once

#include <string>

#include "qon/object.h"

namespace product {

using qon::result_t;

struct IImage : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5553FB2F;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t GetPath(std::u16string& path) { return qon::eNotImplemented; }
};
struct IProcess : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5553FB2D;
  virtual result_t GetProcessId(std::uint32_t& id) { return qon::eNotImplemented; }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  virtual result_t GetImage(IImage** image) { return qon::eNotImplemented; }
};
struct IProcessEnumerator : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5553FB2C;
  virtual result_t Restart() { return qon::eNotImplemented; }
  // Other than 0 after the last one.
  virtual result_t Next(IProcess** process) { return qon::eNotImplemented; }
};
struct IProcessMonitor : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5553FB2B;
  virtual result_t EnumerateProcesses(IProcessEnumerator** out) { return qon::eNotImplemented; }
};
struct IApplicationControlAssembler : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x79DDA126;
};

}  // namespace product
