// Updates the databases without being asked.
#pragma once

#include "qon/object.h"

namespace bl {

struct IAutoUpdate : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xC4A7A6E5;
  virtual qon::result_t GetSuccessPeriod(std::uint32_t& minutes) { return qon::eNotImplemented; }
  virtual qon::result_t GetFailPeriod(std::uint32_t& minutes) { return qon::eNotImplemented; }
  // 0 for yes, "false" for no.
  virtual qon::result_t IsIdleUpdateNeeded() { return qon::eNotImplemented; }
  virtual qon::result_t IsUpdateAuto(bool& isAuto) { return qon::eNotImplemented; }
  virtual qon::result_t SetReducedBasesHandling(bool on) { return qon::eNotImplemented; }
};

// The time between two updates, after a successful one and after a failure. The updater has the
// numbers from its servers.
struct IAutoUpdatePeriods : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x0467F56F;
  // A 0 among them changes nothing.
  virtual qon::result_t NotifyUpdateAutoPeroid(std::uint32_t successMinutes,
                                               std::uint32_t failMinutes) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Reserved4() { return qon::sOk; }
};

}  // namespace bl
