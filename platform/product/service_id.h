// Who the user is to the maker's services on the network. Not every product has it.
#pragma once

#include <string>

#include "qon/object.h"

namespace product {

struct IServiceIdProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xB6D76B21;
  virtual qon::result_t GetServiceId(std::u16string& id) { return qon::eNotImplemented; }
};

}  // namespace product
