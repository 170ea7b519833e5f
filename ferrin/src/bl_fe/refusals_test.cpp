// Each call of the host's services, of its task manager and of its scheduler fails once: in the
// first steps after an installation, on an ordinary day, over a sleep and a standby. The next day
// is like that of a machine on which nothing has failed. At the stop a failure ends nobody early.
//
// Each life is a process of its own, which tells how it has gone line by line. With EVERY_REFUSAL=1
// there is one for each of the calls, without it for some.
#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <set>

#include "ferrin/src/bl_fe/testing/life_apart.h"
#include "ferrin/src/bl_fe/testing/machine_life.h"
#include "platform/qon/document.h"
#include "platform/qon/record_content.h"
#include "platform/testing/refusals.h"
#include "platform/testing/self_defence.h"
#include "platform/testing/settings.h"
#include "platform/windows/file.h"

namespace bl {
namespace {

using fake::Refusals;
using Lines = std::vector<std::string>;

constexpr int kShares = 16;
constexpr int kStop = 5;
const std::string kCalled = "called ", kAtTheStop = "at the stop ";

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

// What differs from life to life: times by which something was late, and what is encrypted or only
// marks a change.
bool IsOfThisLifeOnly(const std::string& member) {
  return member == "stateTime" || member == "flags" || member == "ProxyPassword";
}

std::string NameOf(const qon::StorageContent& record) {
  for (const auto& member : record.members) {
    const auto* const name = member.name == "name" ? member.value.GetIf<std::u16string>() : nullptr;
    if (name) return '/' + qon::ToUtf8(*name);
  }
  return {};
}

std::string DescribeValue(const qon::variant_t& value) {
  return fake::ToJson({.isList = true, .members = {{"", value, nullptr}}});
}

// A line for each value: "/profiles/0/Updater/state = [160]".
void Describe(const qon::StorageContent& content, const std::string& path, Lines& lines) {
  int number = 0;
  for (const auto& member : content.members) {
    const std::string inner =
        path + '/' + (content.isList ? std::to_string(number++) : member.name);
    if (member.node) {
      Describe(*member.node, inner + NameOf(*member.node), lines);
    } else if (member.name == "due" || member.name == "firstRunTime") {
      // A start that the host has put off by a second puts off what follows from it. The leading
      // digits count quarters of an hour.
      lines.push_back(inner + " = " + DescribeValue(member.value).substr(0, 9));
    } else if (!IsOfThisLifeOnly(member.name)) {
      lines.push_back(inner + " = " + DescribeValue(member.value));
    }
  }
}

// What the user sees, what is planned, and all that the host remembers.
Lines Describe(MachineLife& life) {
  Lines lines = {
      "picture " + life.Picture(),
      "minutes to the next update " + std::to_string(life.MinutesToNextUpdate()),
      "self-defence " + std::to_string(life.product.Get<fake::SelfDefence>().isEnabled.load())};
  qon::StorageContent tasks;
  fake::FromXml(life.product.tasks.Save(), tasks);
  Describe(tasks, "", lines);
  for (const auto& [service, settings] : life.product.Get<fake::Settings>().All()) {
    qon::StorageContent content;
    fake::ToContent(settings, content);
    Describe(content, qon::ToUtf8(service), lines);
  }
  // At last, as the clock moves on until they are there.
  lines.push_back("reported updates " + std::to_string(life.CountReportedUpdates(12)));
  return lines;
}

// What the host was told to do, whatever the number of times.
Lines TakeOrders(MachineLife& life) {
  const std::string self = std::to_string(getpid());
  std::set<std::string> orders;
  for (std::string order : life.product.calls->Take()) {
    if (order.starts_with("SetSafeScanMode ")) continue;  // one start in ten thousand goes without
    if (const auto at = order.find(self); at != order.npos) order.replace(at, self.size(), "self");
    orders.insert("order " + order);
  }
  return {orders.begin(), orders.end()};
}

void Live(const Fault& fault, const Tell& tell) {
  Refusals refusals;
  MachineLife life(MachineLife::FiveDays());
  refusals.StandBefore(life.product);
  // Old settings that a refusal has kept back are taken over by a later start.
  std::u16string oldSettings;
  life.product.environment->Expand(u"%ProductRoot%\\install.cfg", oldSettings);
  windows::DeleteFile(oldSettings);

  const auto begin = [&](int day) {
    if (fault.isForGood) return refusals.FailAlways({fault.operation.service}, fault.failure);
    if (day == fault.day) refusals.FailOnce(fault.operation, fault.call, fault.failure);
  };
  const auto end = [&](int day) {
    const auto called = refusals.TakeCalls();
    for (const auto& [operation, calls] : called) {
      std::ostringstream line;
      line << kCalled << day << ' ' << operation.service << ' ' << operation.slot << ' ' << calls;
      if (fault.call == 0 && !fault.isForGood) tell(line.str());
    }
    return called;
  };
  begin(0);
  life.Start();
  end(0);
  while (life.Day() < 4) {
    const int day = life.Day() + 1;
    begin(day);
    life.LiveADay();
    end(day);
  }
  life.product.calls->Take();
  life.LiveADay();
  life.LiveAMoment();  // for what a start that was put off by a second does a second later
  for (const std::string& line : TakeOrders(life)) tell(line);
  for (const std::string& line : Describe(life)) tell(line);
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
    if (!line.starts_with(kCalled)) continue;
    std::istringstream text(line.substr(kCalled.size()));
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

Lines Compare(const Lines& healthy, const Lines& life) {
  Lines missing, added;
  std::ranges::set_difference(healthy, life, std::back_inserter(missing));
  std::ranges::set_difference(life, healthy, std::back_inserter(added));
  std::erase_if(missing, [](const std::string& line) { return line.starts_with(kCalled); });
  for (std::string& line : added) missing.push_back("instead: " + line);
  return missing;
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
