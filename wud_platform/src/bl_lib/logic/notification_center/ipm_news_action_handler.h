// A service that user interfaces may ask for. There is nothing for it to do in this product.
#pragma once

#include "wud_platform/bl/logic_base.h"

namespace bl::notification_center {

struct IIpmNewsActionHandler : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x81DDDB3B;
  virtual qon::result_t Reserved3() { return qon::eNotImplemented; }
  virtual qon::result_t Reserved4() { return qon::eNotImplemented; }
};

class IpmNewsActionHandler final : public Logic<IIpmNewsActionHandler> {
 public:
  explicit IpmNewsActionHandler(LogicEnvironment& environment) : Logic(environment, nullptr) {}

  result_t Reserved3() override { return qon::sOk; }
  result_t Reserved4() override { return qon::sOk; }
};

}  // namespace bl::notification_center
