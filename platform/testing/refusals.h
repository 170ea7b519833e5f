// Stands between the module and the host, and lets one call of one operation fail:
//
//   fake::Refusals refusals;  // outlives the host: others may keep what it has handed out
//   TestProduct product;
//   refusals.StandBefore(product);
//   product.Load();
//   refusals.FailOnce({qon::ITimer::iid, 3}, 1, fake::Refusals::Failure::kException);
//
// It covers what the root locator hands out, thread pools, the task manager and the scheduler. All
// operations are known by their places in the table of virtual functions alone, so that services
// need nothing written for them. Every other call goes on to the real object, with whatever
// arguments it has.
#pragma once

#include <compare>
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "qon/object.h"

namespace fake {

class ProductHost;

class Refusals {
 public:
  enum class Failure { kRefusal, kException };
  struct Operation {
    qon::InterfaceId service;  // or one of the two below
    std::uint32_t slot;        // in its table, with what it inherits; kFind: to get the service
    auto operator<=>(const Operation&) const = default;
  };
  static constexpr qon::InterfaceId kTaskManager = 1;
  static constexpr qon::InterfaceId kScheduler = 2;
  static constexpr std::uint32_t kFind = 2;

  Refusals();
  ~Refusals();
  Refusals(const Refusals&) = delete;

  // Before the module is loaded.
  void StandBefore(ProductHost& host);

  // The call of that number from now on, counted from 1, fails. There is one at a time.
  void FailOnce(Operation operation, int call, Failure failure);
  // Every call of these services fails; they are found as ever.
  void FailAlways(std::set<qon::InterfaceId> services, Failure failure);

  // What was called since the last time.
  std::map<Operation, int> TakeCalls();

 private:
  struct StandIn;

  StandIn* Replace(void* object, qon::InterfaceId id);
  // Null when the call goes on to the real object.
  const void* ChooseOwnFunction(const StandIn& called, std::uint32_t slot);
  const void* Count(Operation operation);

  mutable std::mutex m_lock;
  std::map<std::pair<void*, qon::InterfaceId>, std::unique_ptr<StandIn>> m_standIns;
  std::map<Operation, int> m_calls;
  Operation m_failing{};
  int m_callsToFailure = 0;
  Failure m_failure = Failure::kRefusal;  // of either kind
  std::set<qon::InterfaceId> m_broken;
};

}  // namespace fake
