// What the module asks of the product's components that talk to the cloud.
#pragma once

#include "qon/object.h"

namespace product {

struct INyqKeysState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x7F220B51;
  // 0 when the keys of the reputation network are overdue, "false" when they are not.
  virtual qon::result_t AreKeysOverdue() { return qon::eNotImplemented; }
};

struct IWebConsoleEvents : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x63E613C2;
  virtual qon::result_t PublishUpdateSucceeded() { return qon::eNotImplemented; }
};

}  // namespace product
