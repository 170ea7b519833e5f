// Texts by which a partner changes the user interface for the visitors of its site.
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

struct CustomizedResources {
  std::u16string name;
  std::u16string resource1;
  std::u16string resource2;
  std::u16string resource3;
  std::u16string resource4;
};

struct ICustomizedResources : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x71D7D070;
  virtual qon::result_t GetCustomizedResources(const std::string& domain,
                                               CustomizedResources& resources) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
