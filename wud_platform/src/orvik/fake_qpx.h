// Stands for the connection to the user's portal, which this edition of the product does not have:
// whoever asks finds it, and hears that there is nothing to do.
#pragma once

#include "wud_platform/bl/interfaces/qpx_status.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

// Nobody in the product asks for these two.
struct IQpxRequest : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF6AC6B63;
  virtual qon::result_t Request() { return qon::eNotImplemented; }
};
struct IQpxOption : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xC3335057;
  virtual qon::result_t SetOption(std::uint32_t value) { return qon::eNotImplemented; }
};

class FakeQpx final : public Logic<IQpxStatus, IQpxRequest, IQpxOption> {
 public:
  explicit FakeQpx(LogicEnvironment& environment) : Logic(environment, "FakeQpx") {}

  result_t GetStatus(std::uint32_t& status) override { return status = 0, qon::sOk; }
  result_t Request() override { return qon::sOk; }
  result_t SetOption(std::uint32_t) override { return qon::sOk; }
};

}  // namespace bl
