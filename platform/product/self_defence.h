// The driver that guards the product's own files, keys and processes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace product {

// It also answers qon::IStoppable.
struct ISelfDefenceControl : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x72E05CCB;
  // Not negative when the driver is there.
  virtual qon::result_t CheckAvailable() { return qon::eNotImplemented; }
  virtual qon::result_t IsSelfDefenceEnabled(bool& enabled) { return qon::eNotImplemented; }
  virtual qon::result_t SetSelfDefenceEnabled(bool enabled) { return qon::eNotImplemented; }
  virtual qon::result_t SetProcessesProtection(const std::vector<std::uint32_t>& processIds,
                                               bool enabled) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetFileProtection(const std::u16string& path, bool enabled) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t RegisterInvisibleProcess(std::uint32_t processId) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t NotifyUiDisconnected(std::uint32_t reserved) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t StartEventProcessor() { return qon::eNotImplemented; }
  virtual qon::result_t SetProcessFsSync(std::uint32_t processId, bool enabled) {
    return qon::eNotImplemented;
  }
};

// Deals with what the driver has blocked for as long as it lives.
struct ISelfDefenceEventProcessor : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x3FB32A51;
  static constexpr qon::ClassId clsid = 0x6C7DF438;
};

struct IBsodAssert : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x7AA0425C;
  virtual qon::result_t Enable() { return qon::eNotImplemented; }
};

}  // namespace product
