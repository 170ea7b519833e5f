// The databases of the anti-malware engine ("bases").
#pragma once

#include <array>
#include <cstdint>

#include "qon/object.h"

namespace product {

using qon::result_t;

// Whatever is not full is reduced.
enum class BasesType : std::uint32_t { kFull = 0, kReduced = 1 };

// Times are file times.
struct BasesInfo {
  static constexpr std::uint32_t kCorrupted = 2, kDateValid = 4;

  std::uint64_t basesTime = 0;
  std::uint64_t buildTime = 0;
  std::uint32_t state = 0;  // the two bits above
  result_t loadResult = qon::sOk;
  std::uint32_t recordCount = 0;
  std::uint32_t reserved = 0;
};

struct IBasesInfoProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x4CD2341F;
  virtual result_t GetBasesInfo(BasesInfo& info) { return qon::eNotImplemented; }
  virtual result_t GetBasesType(BasesType& type) { return qon::eNotImplemented; }
};

// The same for those who want to know only how old the databases are.
struct DatabasesInfo {
  std::array<std::uint32_t, 3> values1{};
  std::uint64_t releaseTime = 0;
  std::uint64_t time2 = 0;
  std::array<std::uint32_t, 3> values2{};
};
struct IDatabasesInfo : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x867F9489;
  virtual result_t GetInfo(DatabasesInfo& info) { return qon::eNotImplemented; }
};

struct IBasesLoadEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x90B8EE85;
  virtual result_t OnBasesLoaded(const BasesInfo& info, std::uint32_t reason) {
    return qon::eNotImplemented;
  }
  virtual result_t OnBasesRejected() { return qon::eNotImplemented; }
};
struct IBasesLoadEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x6164A689;
  virtual result_t Subscribe(IBasesLoadEvents* sink) { return qon::eNotImplemented; }
  virtual result_t Unsubscribe(IBasesLoadEvents* sink) { return qon::eNotImplemented; }
};

}  // namespace product
