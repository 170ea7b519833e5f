#include "wud_platform/bl/logic_factory.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>

#include "wud_platform/bl/configuration_helpers.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::ThrowsMessage;
using Instance = LogicFactory::Instance;

constexpr qon::ClassId A = 0xA, B = 0xB, C = 0xC;
constexpr qon::InterfaceId kShared = 0x77;

struct INamed : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x51;
  virtual int Name() { return 0; }
};

class Component final : public qon::Object<INamed> {
 public:
  explicit Component(int name, std::vector<int>* ended = nullptr) : m_name(name), m_ended(ended) {}
  ~Component() override {
    if (m_ended) m_ended->push_back(m_name);
  }
  int Name() override { return m_name; }

 private:
  const int m_name;
  std::vector<int>* const m_ended;
};

Instance Make(int name, std::vector<int>* ended = nullptr) {
  return qon::MakeObject<Component>(name, ended);
}
int NameOf(const Instance& instance) { return qon::query_interface_cast<INamed>(instance)->Name(); }

auto FailsWith(const char* text) {
  return ThrowsMessage<std::runtime_error>(::testing::StrEq(text));
}

TEST(LogicFactory, RefusesWhatItCannotTellApart) {
  LogicFactory factory;
  const auto one = [](LogicFactory&) { return Make(1); };
  EXPECT_THAT([&] { factory.RegisterLogic(0, {}, {}, one, false); }, FailsWith("empty clsid"));
  factory.RegisterLogic(A, {1}, {}, one, false);
  EXPECT_THAT([&] { factory.RegisterLogic(A, {2}, {}, one, false); },
              FailsWith("Service clsid=0xa already registered"));
  EXPECT_THAT([&] { factory.GetInterface(2); }, FailsWith("unknown iid: 0x2"));
  EXPECT_THAT([&] { factory.GetOrCreateInstance(B); }, FailsWith("unknown factory for clsid=0xb"));
  EXPECT_FALSE(factory.GetLocatorInterface(1));  // not shown to others
}

TEST(LogicFactory, FindsTheNewestClassOfAnInterfaceAndTheNamedOne) {
  LogicFactory factory;
  for (const qon::ClassId clsid : {A, B}) {
    factory.RegisterLogic(
        clsid, {kShared, kShared}, {kShared},
        [clsid](LogicFactory&) { return Make(static_cast<int>(clsid)); }, false);
  }
  // Logics come before services, however late those are registered.
  factory.RegisterService(
      C, {kShared, 0x99}, [](LogicFactory&) { return Make(C); }, false);
  EXPECT_EQ(NameOf(factory.GetInterface(kShared)), static_cast<int>(B));
  EXPECT_EQ(NameOf(factory.GetInterface(kShared, A)), static_cast<int>(A));
  EXPECT_EQ(NameOf(factory.GetLocatorInterface(kShared)), static_cast<int>(B));
  EXPECT_FALSE(factory.GetLocatorInterface(0x99));
  EXPECT_TRUE(factory.IsServiceClass(C));
  EXPECT_FALSE(factory.IsServiceClass(A));
}

TEST(LogicFactory, CreatesEachClassOnceAndAgainAfterNothingCame) {
  LogicFactory factory;
  int calls = 0;
  factory.RegisterLogic(
      A, {1}, {}, [&](LogicFactory&) { return ++calls == 1 ? nullptr : Make(1); }, false);
  EXPECT_FALSE(factory.GetInterface(1));
  EXPECT_EQ(factory.GetInterface(1), factory.GetInterface(1));
  EXPECT_EQ(calls, 2);
}

TEST(LogicFactory, TriesAgainWhatFailsAndThoseWhoNeedItWithIt) {
  LogicFactory factory;
  int failures = 0, tries = 0;
  factory.RegisterLogic(
      A, {1}, {},
      [&](LogicFactory&) {
        ++tries;
        return failures-- > 0 ? throw std::runtime_error("failed") : Make(1);
      },
      false);
  factory.RegisterLogic(
      B, {2}, {}, [](LogicFactory& f) { return f.GetInterface(1); }, false);
  failures = 3;
  EXPECT_THAT([&] { factory.GetInterface(2); }, FailsWith("failed"));
  EXPECT_EQ(tries, 3);
  failures = 2;
  EXPECT_EQ(NameOf(factory.GetInterface(2)), 1);
}

TEST(LogicFactory, ForgetsWhatPublishedItselfAndFailed) {
  LogicFactory factory;
  factory.RegisterLogic(
      A, {1}, {},
      [](LogicFactory& f) -> Instance {
        f.PublishInstance(A, Make(1));
        throw std::runtime_error("failed");
      },
      false);
  EXPECT_THAT([&] { factory.GetInterface(1); }, FailsWith("failed"));
  EXPECT_THAT([&] { factory.GetInterface(1); }, FailsWith("failed"));
}

TEST(LogicFactory, ReportsALoopAndForgetsIt) {
  LogicFactory factory;
  bool loop = true;
  factory.RegisterLogic(
      A, {1}, {},
      [&](LogicFactory& f) {
        if (loop) f.GetInterface(2);
        return Make(1);
      },
      false);
  factory.RegisterLogic(
      B, {2}, {}, [](LogicFactory& f) { return f.GetInterface(1); }, false);
  EXPECT_THAT([&] { factory.GetInterface(1); }, FailsWith("Loop detected: 0xa -> 0xb -> 0xa"));
  loop = false;
  EXPECT_EQ(NameOf(factory.GetInterface(2)), 1);
}

TEST(LogicFactory, ReleasesInReverseOrderAndKeepsWhatIsPublished) {
  std::vector<int> ended, created;
  {
    LogicFactory factory;
    for (const int name : {3, 1, 2}) {
      factory.RegisterLogic(
          name, {}, name == 3 ? std::vector<qon::InterfaceId>{9} : std::vector<qon::InterfaceId>{},
          [&, name](LogicFactory&) {
            created.push_back(name);
            return Make(name, &ended);
          },
          true);
    }
    factory.CreateStartupLogics();
    EXPECT_THAT(created, ElementsAre(1, 2, 3));  // by class id
    factory.ReleaseAllLogics();
    EXPECT_THAT(ended, ElementsAre(2, 1));
    EXPECT_TRUE(factory.FindInstance(3));
    EXPECT_FALSE(factory.GetOrCreateInstance(1));
  }
  EXPECT_THAT(ended, ElementsAre(2, 1, 3));
}

TEST(LogicFactory, SaysWhichLogicIsMissing) {
  LogicFactory factory;
  factory.RegisterLogic(
      A, {INamed::iid}, {}, [](LogicFactory&) { return nullptr; }, false);
  try {
    GetLogic<INamed>(factory);
    FAIL();
  } catch (const qon::CheckResultFailedException& e) {
    EXPECT_EQ(e.Message(), u"Logic not available: 81");
    EXPECT_EQ(e.Result(), qon::eUnexpected);
  }
  EXPECT_FALSE(TryGetLogic<INamed>(factory));
  EXPECT_FALSE(TryGetLogic<ILogicEnvironment>(factory));  // known to nobody
}

TEST(LogicFactoryThreads, GiveEverybodyTheSameInstance) {
  for (int round = 0; round < 50; ++round) {
    LogicFactory factory;
    std::atomic<int> created{0};
    std::latch inside(1);
    // A and B are created at once by different threads, and each needs C.
    for (const qon::ClassId clsid : {A, B}) {
      factory.RegisterLogic(
          clsid, {clsid}, {}, [](LogicFactory& f) { return f.GetInterface(C) ? Make(1) : nullptr; },
          false);
    }
    factory.RegisterLogic(
        C, {C}, {},
        [&](LogicFactory&) {
          ++created;
          std::this_thread::yield();
          return Make(3);
        },
        false);
    std::vector<Instance> found(8);
    {
      std::vector<std::jthread> threads;
      for (std::size_t i = 0; i < found.size(); ++i) {
        threads.emplace_back([&, i] {
          inside.wait();
          found[i] = factory.GetInterface(i % 2 ? A : B);
        });
      }
      inside.count_down();
    }
    EXPECT_EQ(created, 1);
    for (std::size_t i = 2; i < found.size(); ++i) EXPECT_EQ(found[i], found[i % 2]);
  }
}

TEST(LogicFactoryThreads, ThatWaitInACircleAreALoop) {
  LogicFactory factory;
  std::latch both(2);
  const auto needs = [&](qon::ClassId other) {
    return [&both, other](LogicFactory& f) {
      if (!both.try_wait()) both.arrive_and_wait();
      return f.GetInterface(other);
    };
  };
  factory.RegisterLogic(A, {A}, {}, needs(B), false);
  factory.RegisterLogic(B, {B}, {}, needs(A), false);
  std::atomic<int> loops{0};
  const auto create = [&](qon::ClassId clsid) {
    try {
      factory.GetInterface(clsid);
    } catch (const std::runtime_error&) {
      ++loops;
    }
  };
  {
    std::jthread a(create, A);
    std::jthread b(create, B);
  }
  EXPECT_EQ(loops, 2);
}

}  // namespace
}  // namespace bl
