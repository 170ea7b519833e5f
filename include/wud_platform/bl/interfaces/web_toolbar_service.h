// What the product's toolbar in the browsers asks of its user interface.
#pragma once

#include <cstdint>

#include "qon/object.h"

namespace bl {

struct IWebToolbar : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDC26F0E8;
  virtual qon::result_t AskToolbarAction(std::int32_t parameter) { return qon::eNotImplemented; }
};

// The same operation under a second id.
struct IWebToolbarService : IWebToolbar {
  using Base = IWebToolbar;
  static constexpr qon::InterfaceId iid = 0x7F2632D3;
};

}  // namespace bl
