// The names of this product's drivers.
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

struct IDriverNamesSetter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDE1F10CE;
  virtual qon::result_t SetDriverNames(const std::u16string& first, const std::u16string& second) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
