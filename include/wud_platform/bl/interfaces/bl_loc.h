// The language of the product and its texts in that language.
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

struct IBlLoc : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xB89061A1;
  // An id without a text is its own text; "$ProductName" gives the product's full name.
  virtual qon::result_t GetString(const std::string& id, std::u16string& text) {
    return qon::eNotImplemented;
  }
  virtual std::u16string Reserved4() { return {}; }
  virtual std::u16string Reserved5() { return {}; }
  virtual std::u16string Reserved6() { return {}; }
  virtual bool Reserved7() { return false; }
  // "en", "pt-br"
  virtual qon::result_t GetLocalization(std::string& name) { return qon::eNotImplemented; }
};

}  // namespace bl
