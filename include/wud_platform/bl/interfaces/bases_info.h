// The anti-malware databases ("bases") that the engine has loaded. The questions are answered "not
// ready" until it has.
#pragma once

#include "platform/product/bases.h"
#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct IBasesInfo : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x32450566;
  virtual qon::result_t GetBasesInfo(product::BasesInfo& info) { return qon::eNotImplemented; }
  // May be known a little later than the rest.
  virtual qon::result_t GetBasesType(product::BasesType& type) { return qon::eNotImplemented; }
};

struct IBasesType : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x98A1430D;
  virtual qon::result_t GetBasesType(product::BasesType& type) { return qon::eNotImplemented; }
};

struct BasesDateInfo {
  std::uint64_t date = 0;   // a file time
  std::uint32_t state = 0;  // 1 valid, 2 and 4 corrupted, 0 unknown
};
struct IBasesDateInfo : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x75C8BD75;
  virtual qon::result_t GetBasesInfo(BasesDateInfo& info) { return qon::eNotImplemented; }
};

// The engine loads databases for two reasons of its own.
enum class BasesInfoEventReason : std::uint32_t {
  kLoaded = 0,
  kLoadedForReason0 = 1,
  kLoadedForReason1 = 2,
  kRejected = 3,
};

struct IBasesInfoEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x79BD5D10;
  virtual qon::result_t OnBasesInfoChanged(const product::BasesInfo& info, product::BasesType type,
                                           BasesInfoEventReason reason) {
    return qon::eNotImplemented;
  }
};
struct IBasesInfoEventsSubscription : IEventsSubscription<IBasesInfoEvents> {
  static constexpr qon::InterfaceId iid = 0x23CDB7F3;
};

struct IBasesTypeEvents : qon::IEvents {
  virtual qon::result_t OnBasesType(product::BasesType type) { return qon::eNotImplemented; }
};
struct IBasesTypeEventsSubscription : IEventsSubscription<IBasesTypeEvents> {
  static constexpr qon::InterfaceId iid = 0x43039542;
};

}  // namespace bl
