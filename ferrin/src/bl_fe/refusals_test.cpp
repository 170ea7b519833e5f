// Each call of the host's services, of its task manager and of its scheduler fails once: in the
// first steps after an installation, on an ordinary day, over a sleep and a standby. The next day
// is like that of a machine on which nothing has failed. At the stop a failure ends nobody early.
//
// Each life is a process of its own, which tells how it has gone line by line. With EVERY_REFUSAL=1
// there is one for each of the calls, without it for some.
#include <gmock/gmock.h>

#include <algorithm>
#include <set>

#include "ferrin/src/bl_fe/testing/life_apart.h"
#include "ferrin/src/bl_fe/testing/life_record.h"
#include "platform/qon/storage.h"
#include "platform/testing/refusals.h"

namespace bl {
namespace {

using fake::Refusals;

constexpr int kShares = 16;
constexpr int kStop = 5;
const std::string kAtTheStop = "at the stop ";

std::string TextOf(const Refusals::Operation& operation) {
  std::ostringstream text;
  text << "service 0x" << std::hex << operation.service << std::dec << " slot " << operation.slot;
  return text.str();
}

struct Fault {
  int day = 0;  // 0 is the start, kStop the end
  Refusals::Operation operation{};
  int call = 0;
  Refusals::Failure failure{};
  bool isForGood = false;  // all calls of the service
};

void Live(const Fault& fault, const Tell& tell) {
  Refusals refusals;
  MachineLife life(MachineLife::FiveDays());
  refusals.StandBefore(life.product);
  life.ForgetOldVersion();

  const auto begin = [&](int day) {
    if (fault.isForGood) return refusals.FailAlways({fault.operation.service}, fault.failure);
    if (day == fault.day) refusals.FailOnce(fault.operation, fault.call, fault.failure);
  };
  const auto end = [&](int day) {
    const auto called = refusals.TakeCalls();
    for (const auto& [operation, calls] : called) {
      std::ostringstream line;
      line << kNoted << day << ' ' << operation.service << ' ' << operation.slot << ' ' << calls;
      if (fault.call == 0 && !fault.isForGood) tell(line.str());
    }
    return called;
  };
  begin(0);
  life.Start();
  end(0);
  LiveFourDays(life, begin, end);
  TellOfOneMoreDay(life, tell);
  refusals.TakeCalls();
  begin(kStop);
  life.Stop();
  const auto called = end(kStop);
  tell("objects left " + std::to_string(qon::g_objectCount));  // they keep the module in memory
  if (fault.day == kStop) return;
  // Those who tell the product events are left as often as they were subscribed to. Timers and
  // threads may still have this or that to do.
  for (const auto& [operation, calls] : called) {
    if (operation.service == qon::ITimer::iid) continue;
    if (operation.service == qon::IFrameworkThreadPool::iid) continue;
    tell(kAtTheStop + TextOf(operation) + " called " + std::to_string(calls));
  }
}

Lines LiveWith(const Fault& fault) {
  return LiveApart([&](const Tell& tell) { Live(fault, tell); });
}

// Each call of an operation on a day; of the later ones, which are alike, fewer and fewer.
std::vector<Fault> ListFaults(const Lines& healthy) {
  std::vector<Fault> faults;
  for (const std::string& line : healthy) {
    if (!line.starts_with(kNoted)) continue;
    std::istringstream text(line.substr(kNoted.size()));
    Fault fault;
    int calls = 0;
    text >> fault.day >> fault.operation.service >> fault.operation.slot >> calls;
    for (fault.call = 1; fault.call <= calls; fault.call += 1 + fault.call / 2) {
      for (const auto failure : {Refusals::Failure::kRefusal, Refusals::Failure::kException}) {
        fault.failure = failure;
        faults.push_back(fault);
      }
    }
  }
  return faults;
}

// The lives are spread over as many processes as ctest runs side by side.
class Refusing : public ::testing::TestWithParam<int> {
 protected:
  // Visits all cases of this share, or a few of all.
  template <class Case, class Visit>
  static void ForEach(const std::vector<Case>& cases, std::size_t few, Visit visit) {
    const std::size_t step = std::getenv("EVERY_REFUSAL") ? 1 : cases.size() / few;
    for (std::size_t i = GetParam() * step; i < cases.size(); i += kShares * step) visit(cases[i]);
  }
};

TEST_P(Refusing, OnceIsForgottenTheNextDay) {
  const Lines healthy = LiveWith({});
  const std::vector<Fault> faults = ListFaults(healthy);
  ASSERT_GT(faults.size(), 1000u);
  Lines beforeTheStop = healthy;
  std::erase_if(beforeTheStop, [](const auto& line) { return line.starts_with(kAtTheStop); });
  ForEach(faults, 32, [&](const Fault& fault) {
    EXPECT_THAT(Compare(fault.day == kStop ? beforeTheStop : healthy, LiveWith(fault)),
                ::testing::IsEmpty())
        << "Day " << fault.day << ", " << TextOf(fault.operation) << ", call " << fault.call
        << (fault.failure == Refusals::Failure::kRefusal ? " refused" : " threw");
  });
}

// Without these no component can do its work.
bool IsFoundation(qon::InterfaceId service) {
  constexpr qon::InterfaceId kFoundation[] = {
      Refusals::kTaskManager,         qon::ITimer::iid,
      qon::IServiceRegistration::iid, qon::IServiceLocatorRegistrar::iid,
      qon::IServiceRegistry::iid,     qon::ISettingsHookRegistrar::iid,
      qon::IFrameworkThreadPool::iid, qon::IRegistryStorageFactory::iid};
  return std::ranges::count(kFoundation, service) != 0;
}

TEST_P(Refusing, ByAnExceptionIsNoWorseThanByAResult) {
  std::set<qon::InterfaceId> services;
  for (const Fault& fault : ListFaults(LiveWith({}))) services.insert(fault.operation.service);
  std::erase_if(services, IsFoundation);
  ForEach(std::vector(services.begin(), services.end()), 4, [](qon::InterfaceId service) {
    const auto liveWithout = [service](Refusals::Failure failure) {
      return LiveWith({.operation = {service}, .failure = failure, .isForGood = true});
    };
    EXPECT_THAT(Compare(liveWithout(Refusals::Failure::kRefusal),
                        liveWithout(Refusals::Failure::kException)),
                ::testing::IsEmpty())
        << TextOf({service});
  });
}

INSTANTIATE_TEST_SUITE_P(Host, Refusing, ::testing::Range(0, kShares));

}  // namespace
}  // namespace bl
