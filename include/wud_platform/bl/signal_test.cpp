#include "wud_platform/bl/signal.h"

#include <gtest/gtest.h>

#include <thread>

namespace bl {
namespace {

// What a signal answers for the answers of its handlers, and how many of them it asks.
template <class Rule, class Answer>
struct RuleCase {
  std::vector<std::function<Answer()>> handlers;
  Answer answer;
  std::size_t calls;

  void Check() const {
    Signal<Answer(), Rule> signal;
    std::size_t called = 0;
    for (const auto& handler : handlers) {
      signal.Connect([&called, handler] { return ++called, handler(); });
    }
    EXPECT_EQ(signal(), answer);
    EXPECT_EQ(called, calls);
  }
};

template <class Answer>
std::function<Answer()> Says(Answer answer) {
  return [answer] { return answer; };
}
template <class Answer>
std::function<Answer()> Throws() {
  return []() -> Answer { throw qon::CheckResultFailedException("test", 1, qon::eNotFound); };
}

TEST(Signal, CombinesAnswersByItsRule) {
  const auto code = [](result_t value) { return Says<result_t>(value); };
  const auto yes = Says(true), no = Says(false);
  using Failure = RuleCase<FirstFailure, result_t>;
  Failure{{}, 0, 0}.Check();
  Failure{{code(0), code(5)}, 5, 2}.Check();
  Failure{{code(1), code(qon::eNotFound), code(0)}, qon::eNotFound, 2}.Check();
  Failure{{Throws<result_t>(), code(0)}, qon::eNotFound, 1}.Check();
  using Answer = RuleCase<FirstAnswer, result_t>;
  Answer{{}, eNotHandled, 0}.Check();
  Answer{{code(eNotHandled), Throws<result_t>(), code(0), code(1)}, 0, 3}.Check();
  using All = RuleCase<AllTrue, bool>;
  All{{}, true, 0}.Check();
  All{{Throws<bool>(), yes, no, yes}, false, 3}.Check();
  using Any = RuleCase<AnyTrue, bool>;
  Any{{}, false, 0}.Check();
  Any{{no, Throws<bool>(), yes, no}, true, 3}.Check();
  using Maybe = std::optional<bool>;
  using Last = RuleCase<LastValue, Maybe>;
  Last{{}, Maybe(), 0}.Check();
  Last{{Says(Maybe(true)), Says(Maybe(false))}, Maybe(false), 2}.Check();
}

TEST(Signal, SkipsHandlersWhoseObjectIsGone) {
  Signal<void()> signal;
  int calls = 0;
  auto object = std::make_shared<int>();
  signal.Connect(std::weak_ptr<int>(object), [&] {
    EXPECT_GT(object.use_count(), 1);  // held while its handler runs
    ++calls;
  });
  signal.Connect([] { throw std::runtime_error("one handler fails"); });
  signal.Connect([&] { ++calls; });
  signal();
  object.reset();
  signal();
  EXPECT_EQ(calls, 3);
}

// A handler may hold what its component holds no more.
TEST(Signal, ForgetsHandlersThatAreNotCalledAnyMore) {
  Signal<void()> signal;
  const auto held = std::make_shared<int>();
  auto object = std::make_shared<int>();
  signal.Connect(std::weak_ptr<int>(object), [held] {});
  const Connection connection = signal.Connect([held] {});
  connection.disconnect();
  EXPECT_EQ(held.use_count(), 2);
  object.reset();
  signal();
  EXPECT_TRUE(signal.IsEmpty());
  EXPECT_EQ(held.use_count(), 1);
}

TEST(Signal, HeedsWhoLeavesWhileItFiresAndKeepsWhoComesForTheNextTime) {
  Signal<void()> signal;
  std::string calls;
  Connection last;
  signal.Connect([&] {
    calls += 'a';
    last.disconnect();
    signal.Connect([&] { calls += 'c'; });
  });
  last = signal.Connect([&] { calls += 'b'; });
  signal();
  EXPECT_EQ(calls, "a");
  signal();
  EXPECT_EQ(calls, "aac");
}

TEST(SignalThreads, CallTheSameHandlersFromEveryThread) {
  Signal<void(std::string&)> signal(kManyThreads);
  std::atomic<int> calls{0};
  const Connection first = signal.Connect([&, count = 0](std::string& text) mutable {
    text += 'a';
    calls = ++count;
  });
  signal.Connect([](std::string& text) { text += 'b'; });
  const auto fire = [&] {
    std::string text;
    std::thread([&] { signal(text); }).join();
    return text;
  };
  constexpr int kThreads = 2 * kManyThreads;
  for (int i = 0; i < kThreads; ++i) EXPECT_EQ(fire(), "ab");
  EXPECT_EQ(calls, kThreads);
  first.disconnect();
  for (int i = 0; i < kThreads; ++i) EXPECT_EQ(fire(), "b");
}

}  // namespace
}  // namespace bl
