// Memory ends for a moment: each request of the module fails once, at the start, while the machine
// falls asleep and wakes up, in a standby, and on an ordinary day. The last day is like that of a
// machine that has always had enough.
//
// Each life is a process of its own. Threads make a request another one in the next life, and after
// a few of them an update comes an hour later, so that this only runs when somebody looks into it.
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <filesystem>

#include "ferrin/src/bl_fe/testing/life_record.h"

namespace {

// Where the finished module stands in memory, which has all its code to itself.
std::atomic<std::uintptr_t> g_moduleBegin{0}, g_moduleEnd{0};
std::atomic<int> g_requests{0};
std::atomic<int> g_failing{0};  // the number of the request, from 1

}  // namespace

void* operator new(std::size_t size) {
  const auto caller = reinterpret_cast<std::uintptr_t>(__builtin_return_address(0));
  const bool isModule = caller >= g_moduleBegin && caller < g_moduleEnd;
  if (isModule && ++g_requests == g_failing) throw std::bad_alloc();
  if (void* memory = std::malloc(size + !size)) return memory;
  throw std::bad_alloc();
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  return std::malloc(size + !size);
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

namespace bl {
namespace {

struct Fault {
  int day = 0;  // 0 is the start, once the module is loaded
  int request = 0;
};

void UseFinishedModule(TestProduct& product) {
  const auto program = std::filesystem::canonical("/proc/self/exe");
  void* const module = dlopen((program.parent_path() / "libbl_fe.so").c_str(), RTLD_NOW);
  if (!module) throw std::runtime_error(dlerror());
  product.module = {reinterpret_cast<tessel::PluginEntry>(dlsym(module, "TesselPluginEntry")),
                    reinterpret_cast<qon::GetObjectFactory>(dlsym(module, "qonGetObjectFactory"))};
  dl_find_object place;
  _dl_find_object(reinterpret_cast<void*>(product.module.entry), &place);
  g_moduleBegin = reinterpret_cast<std::uintptr_t>(place.dlfo_map_start);
  g_moduleEnd = reinterpret_cast<std::uintptr_t>(place.dlfo_map_end);
}

void Live(const Fault& fault, const Tell& tell) {
  MachineLife life(MachineLife::FiveDays());
  life.ForgetOldVersion();
  UseFinishedModule(life.product);
  const auto begin = [&](int day) {
    g_requests = 0;
    g_failing = day == fault.day ? fault.request : 0;
  };
  const auto end = [&](int day) {
    if (fault.request == 0) {
      tell(kNoted + std::to_string(day) + ' ' + std::to_string(g_requests));
    }
  };
  life.onLoaded = [&] { begin(0); };
  life.Start();
  end(0);
  LiveFourDays(life, begin, end);
  begin(5);
  TellOfOneMoreDay(life, tell);
}

Lines LiveWith(const Fault& fault) {
  return LiveApart([&](const Tell& tell) { Live(fault, tell); });
}

// Those of the day on which the user takes his first steps are left out: what he asks for himself
// may fail, if he is told.
std::vector<Fault> ListFaults(const Lines& healthy) {
  std::vector<Fault> faults;
  for (const std::string& line : healthy) {
    if (!line.starts_with(kNoted)) continue;
    std::istringstream text(line.substr(kNoted.size()));
    int day = 0, requests = 0;
    text >> day >> requests;
    for (int request = 1; request <= requests && day != 1; ++request) {
      faults.push_back({day, request});
    }
  }
  return faults;
}

// The lives are spread over as many processes as ctest runs side by side.
class ShortOfMemory : public ::testing::TestWithParam<int> {};

constexpr int kShares = 8;

TEST_P(ShortOfMemory, ForAMomentIsForgottenTheNextDay) {
  if (!std::getenv("EVERY_REQUEST")) GTEST_SKIP() << "takes an hour: set EVERY_REQUEST=1";
  const Lines healthy = LiveWith({});
  const std::vector<Fault> faults = ListFaults(healthy);
  ASSERT_GT(faults.size(), 1000u);
  for (std::size_t i = GetParam(); i < faults.size(); i += kShares) {
    EXPECT_THAT(Compare(healthy, LiveWith(faults[i])), ::testing::IsEmpty())
        << "Day " << faults[i].day << ", request " << faults[i].request;
  }
}

INSTANTIATE_TEST_SUITE_P(Module, ShortOfMemory, ::testing::Range(0, kShares));

}  // namespace
}  // namespace bl
