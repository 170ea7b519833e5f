// The requests that other components make of the product's user interface through the module.
#pragma once

#include <string>
#include <utility>

#include "qon/object.h"

namespace bl {

class BlCore;

struct IUserInterfaceService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF59ACDC2;
  virtual qon::result_t ActivateUserInterface() { return qon::eNotImplemented; }
  virtual qon::result_t Request(const std::u16string& text, std::uint32_t value,
                                std::pair<std::uint32_t, std::uint32_t> values) {
    return qon::eNotImplemented;
  }
  // "False" when the answer is no.
  virtual qon::result_t Ask() { return qon::eNotImplemented; }
  virtual qon::result_t ShowById(std::uint32_t id, const std::u16string& text) {
    return qon::eNotImplemented;
  }
};

qon::objptr_t<IUserInterfaceService> CreateUserInterfaceService(BlCore& core);

}  // namespace bl
