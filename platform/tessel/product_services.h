// What the task manager hands out as task_service::kProductServices: the way to the product's
// installer. The module provides it itself.
#pragma once

#include <memory>

#include "platform/tessel/records/requests.h"
#include "platform/tessel/root.h"

namespace tessel {

// A session with the installer.
struct IProductService : Object {
  // The product waits for its first steps with the user from here on, as after an installation.
  virtual result_t SetInitMode() { return qon::eNotImplemented; }
  // The list may be null.
  virtual result_t GetTextList(std::uint32_t mode, cTextList* texts) {
    return qon::eNotImplemented;
  }
  virtual result_t GetTextList2(std::uint32_t mode, cTextList* texts) {
    return qon::eNotImplemented;
  }
};

struct IProductServices : Object {
  // `out` is empty after a failure.
  virtual result_t CreateSession(const char16_t* name, std::unique_ptr<IProductService>* out) {
    return qon::eNotImplemented;
  }
};

}  // namespace tessel
