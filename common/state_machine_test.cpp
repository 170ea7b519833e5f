/*
 * Checks in which order the state machine runs its actions, hooks and callbacks, and what is left
 * after a failure or when several threads post. The fixture lets these steps write lines into a
 * log, which the tests compare as a whole. Post handles events on the calling thread unless the
 * machine is running already, so with one thread the log is complete when Post returns.
 */
#include "common/state_machine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "platform/testing/tracer.h"

namespace bl {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The log shows these as numbers from 0 to 3. The machine starts in the one with the value 0.
enum class Door : std::int32_t { kClosed, kOpen, kLocked, kGone };

struct Push {};
struct Key {
  int number;
};
struct Knock {
  std::string who;
};

// A door that writes down what happens to it.
class StateMachineTest : public testing::Test {
 protected:
  StateMachineTest() {
    // The machine catches what its steps throw and only traces it, so a test has to look for
    // failures here.
    SetModuleTracer(tracer);
    machine.OnTransition = [this](Door from, Door to) { Note("begin", from, to); };
    machine.OnStateChanged = [this](Door from, Door to) { Note("end", from, to); };
    // kGone gets no hooks, so that a test can enter a state without any and another can set its
    // own.
    for (const Door door : {Door::kClosed, Door::kOpen, Door::kLocked}) {
      machine.SetExitHook(door, [this, door] { Note("exit", door); });
      machine.SetEnterHook(door, [this, door] { Note("enter", door); });
    }
  }
  ~StateMachineTest() override { SetModuleTracer(nullptr); }

  // Appends the number of each door: "begin" with kClosed and kOpen becomes "begin 0 1".
  template <class... Doors>
  void Note(std::string text, Doors... doors) {
    ((text += " " + std::to_string(static_cast<int>(doors))), ...);
    log.push_back(text);
  }
  std::function<void()> Does(const std::string& text) {
    return [this, text] { Note(text); };
  }
  std::vector<std::string> TakeLog() { return std::exchange(log, {}); }

  const qon::objptr_t<fake::Tracer> tracer = qon::MakeObject<fake::Tracer>();
  StateMachine<Door> machine;
  std::vector<std::string> log;
};

TEST_F(StateMachineTest, TakesTheFirstRowThatApplies) {
  const auto fits = [](const Key& key) { return key.number == 7; };
  machine.AddTransitions({
      {{Door::kOpen}, On<Push>(), Does("close"), {Door::kClosed}},
      {{Door::kClosed, Door::kLocked}, On<Key>(fits), Does("turn"), {Door::kLocked}},
      {{Door::kClosed}, On<Key>(), Does("wrong key"), {}},
      {{Door::kClosed}, On<Push>(), Does("open"), {Door::kOpen}},
      {{}, On<Knock>(), [this](const Knock& knock) { Note("hello " + knock.who); }, {}},
      {{}, On<Knock>(), Does("never"), {}},
  });
  // The number is not 7, so the second row fails and the third applies. It names no new state, and
  // neither hooks nor callbacks run.
  machine.Post(Key{1});
  EXPECT_THAT(TakeLog(), ElementsAre("wrong key"));
  machine.Post(Push());
  EXPECT_THAT(TakeLog(), ElementsAre("begin 0 1", "exit 0", "open", "enter 1", "end 0 1"));
  // No row takes a key while the door is open, so the event is dropped without an error.
  machine.Post(Key{7});
  EXPECT_THAT(TakeLog(), IsEmpty());
  machine.Post(Push());
  machine.Post(Key{7});
  TakeLog();
  machine.Post(Key{7});  // leads to the state that it comes from
  machine.Post(Knock{"Ann"});
  EXPECT_THAT(TakeLog(), ElementsAre("turn", "hello Ann"));
}

TEST_F(StateMachineTest, SettlesBeforeTheNextEvent) {
  int pushes = 0;
  machine.AddTransitions({
      {{}, On<Push>(), [&] { machine.Post(Knock{"Ann"}), ++pushes; }, {}},
      {{}, On<Knock>(), Does("knock"), {}},
  });
  machine.AddCompletionTransitions({
      {{Door::kOpen}, {}, Does("lock"), {Door::kLocked}},
      {{Door::kClosed}, When([&] { return pushes > 0; }), Does("open"), {Door::kOpen}},
      {{Door::kLocked}, When([&] { return pushes > 1; }), Does("remove"), {Door::kGone}},
  });
  // The knock is posted from within the action and has to wait. The completions first take the
  // door from 0 to 1 and on to 2, where the last one wants a second push. Only then comes the
  // knock.
  machine.Post(Push());
  EXPECT_THAT(TakeLog(), ElementsAre("begin 0 1", "exit 0", "open", "enter 1", "end 0 1",  //
                                     "begin 1 2", "exit 1", "lock", "enter 2", "end 1 2", "knock"));
  pushes = 2;
  // The completions are tried even after an event that no row takes, and with pushes at 2 the last
  // one holds.
  machine.Post(std::string("matches nothing"));
  EXPECT_THAT(TakeLog(), ElementsAre("begin 2 3", "exit 2", "remove", "end 2 3"));
}

TEST_F(StateMachineTest, DropsAnEventThatFails) {
  const std::function<void()> fail = [] { throw std::runtime_error("jammed"); };
  machine.AddTransitions({
      {{}, On<Push>(), Does("never"), {Door::kOpen, Door::kLocked}},
      {{}, On<Key>(), [](const Knock&) {}, {Door::kOpen}},
      {{Door::kClosed}, On<Knock>(), fail, {Door::kOpen}},
      {{Door::kClosed}, On<int>(), {}, {Door::kGone}},
      {{Door::kGone}, On<int>(), Does("gone"), {}},
  });
  machine.SetEnterHook(Door::kGone, fail);
  // None of the events gets there but the last.
  machine.AddCompletionTransitions({{{},
                                     {},
                                     [&] {
                                       Note("completion");
                                       // The row holds in every state, so without the exception it
                                       // would apply for ever.
                                       fail();
                                     },
                                     {}}});

  struct Case {
    std::any event;
    std::vector<std::string> log;
    const char* trace;
  };
  for (const Case& c : {
           // Each case starts in the state that the one before has left. Two new states are
           // refused before anything runs. A wrong event type or a failing action comes after the
           // exit hook but before the state is set, so the door stays at 0. A failing enter hook
           // comes after that, and the door is at 3.
           Case{Push(), {}, "state_machine(43)"},
           Case{Key{1}, {"begin 0 1", "exit 0"}, "state_machine(98)"},
           Case{Knock(), {"begin 0 1", "exit 0"}, "jammed"},
           Case{1, {"begin 0 3", "exit 0"}, "jammed"},  // but the state has changed
           Case{1, {"gone", "completion"}, "jammed"},
       }) {
    machine.Post(c.event);
    EXPECT_EQ(TakeLog(), c.log);
    EXPECT_THAT(tracer->Text(), testing::AllOf(testing::StartsWith("300 "), HasSubstr(c.trace)));
    tracer->Clear();
  }
}

TEST_F(StateMachineTest, ThreadsLeaveTheirEventsToTheOneThatRunsTheMachine) {
  const std::thread::id runner = std::this_thread::get_id();
  machine.AddTransitions({
      {{},
       On<Push>(),
       [&] {
         // The machine is running, so Post only queues the knock. Were it handled on the new
         // thread, its line would come before "pushed".
         std::thread([&] { machine.Post(Knock{"Ann"}); }).join();  // returns at once
         Note("pushed");
       },
       {}},
      {{}, On<Knock>(), [&] { Note(std::this_thread::get_id() == runner ? "same" : "other"); }, {}},
  });
  machine.Post(Push());
  EXPECT_THAT(log, ElementsAre("pushed", "same"));
}

TEST_F(StateMachineTest, ThreadsPostWithoutLosingAnEvent) {
  // One thread at a time runs the machine, and the next takes over under the machine's lock, so it
  // sees the last count.
  int knocks = 0;  // needs no lock
  machine.AddTransitions({{{}, On<Knock>(), [&] { ++knocks; }, {}}});
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([this] {
      for (int n = 0; n < 1000; ++n) machine.Post(Knock());
    });
  }
  // A thread leaves Post when the queue is empty or another still runs the machine. Once all have
  // ended, no event can be waiting, and 4 * 1000 are counted.
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(knocks, 4000);
}

}  // namespace
}  // namespace bl
