// Goes from state to state as events come. Its owner says how in a table:
//
//   m_machine.AddTransitions({
//       // from            when                       does                       to
//       {{State::kIdle},   On<Scheduled>(isOurs),     {},                        {State::kReady}},
//       {{State::kReady},  On<InstallClicked>(),      [this] { Install(); },     {State::kBusy}},
//       {{State::kBusy},   On<Installed>(succeeded),  {},                        {State::kDone}},
//       {{State::kBusy},   On<Installed>(),           [this] { CleanUp(); },     {State::kIdle}},
//       {{},               On<PaidNetwork>(),         keepWhetherPaid,           {}},
//   });
//   m_machine.AddCompletionTransitions({
//       {{State::kReady},  When(nobodyIsThere),       [this] { Install(); },     {State::kBusy}},
//   });
//   m_machine.Post(Scheduled{id});
//
// Of the rows that name the present state, or none for any, the first whose condition holds is
// taken. Where it names no new state, it only does what it does. After every event the completions
// are tried, again and again, until none applies.
//
// An event is a value of any type; rows tell events by their types. Events may come from any thread
// and from within the machine: they wait until the ones before them are done, and are handled by
// the thread that found the machine at rest. An exception is traced and ends its event.
#pragma once

#include <algorithm>
#include <any>
#include <deque>
#include <functional>
#include <initializer_list>
#include <map>
#include <mutex>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "qon/exception.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {

using EventCondition = std::function<bool(const std::any& event)>;

// Holds for events of one type, if the condition holds, too. That takes the event, or nothing.
template <class Event>
EventCondition On() {
  return [](const std::any& event) { return std::any_cast<Event>(&event) != nullptr; };
}
template <class Event, class Condition>
EventCondition On(Condition condition) {
  return [condition = std::move(condition)](const std::any& event) {
    const Event* held = std::any_cast<Event>(&event);
    if constexpr (std::is_invocable_v<const Condition&>) {
      return held && condition();
    } else {
      return held && condition(*held);
    }
  };
}

// Holds whatever the event, as completions need it.
template <class Condition>
EventCondition When(Condition condition) {
  return [condition = std::move(condition)](const std::any&) { return condition(); };
}

// A function that takes the event as the type that it handles, or nothing.
class EventAction {
 public:
  EventAction() = default;
  template <class Function>
  requires(!std::is_same_v<Function, EventAction>) EventAction(Function function)
      : m_run(Wrap(std::function(std::move(function)))) {}

  void operator()(const std::any& event) const {
    if (m_run) m_run(event);
  }

 private:
  using Run = std::function<void(const std::any&)>;

  template <class Result>
  static Run Wrap(std::function<Result()> action) {
    return [action = std::move(action)](const std::any&) { action(); };
  }
  template <class Result, class Event>
  static Run Wrap(std::function<Result(Event)> action) {
    return [action = std::move(action)](const std::any& event) {
      const auto* held = std::any_cast<std::remove_cvref_t<Event>>(&event);
      qon::Check(held != nullptr, "state_machine", 98);
      action(*held);
    };
  }

  Run m_run;
};

// The table, the hooks and the callbacks are complete before the first event is posted.
template <class State>
class StateMachine {
 public:
  struct Transition {
    std::vector<State> from;
    EventCondition CanExecute;  // always, if empty
    EventAction Execute;
    std::vector<State> to;  // one at most

    bool AppliesTo(State state, const std::any& event) const {
      const bool isFrom = from.empty() || std::find(from.begin(), from.end(), state) != from.end();
      return isFrom && (!CanExecute || CanExecute(event));
    }
  };

  explicit StateMachine(State initial = {}) : m_state(initial) {}
  StateMachine(const StateMachine&) = delete;
  StateMachine& operator=(const StateMachine&) = delete;

  void AddTransitions(std::initializer_list<Transition> rows) {
    m_transitions.insert(m_transitions.end(), rows);
  }
  void AddCompletionTransitions(std::initializer_list<Transition> rows) {
    m_completions.insert(m_completions.end(), rows);
  }
  void SetEnterHook(State state, std::function<void()> hook) {
    m_enterHooks[state] = std::move(hook);
  }
  void SetExitHook(State state, std::function<void()> hook) {
    m_exitHooks[state] = std::move(hook);
  }
  // Called first and last when the state changes, around the hooks.
  std::function<void(State from, State to)> OnTransition;
  std::function<void(State from, State to)> OnStateChanged;

  void Post(std::any event) {
    {
      std::scoped_lock lock(m_lock);
      m_events.push_back(std::move(event));
      if (std::exchange(m_isRunning, true)) return;
    }
    while (const auto next = TakeEvent()) Handle(*next);
  }

 private:
  using Hooks = std::map<State, std::function<void()>>;

  std::optional<std::any> TakeEvent() {
    std::scoped_lock lock(m_lock);
    std::optional<std::any> event;
    m_isRunning = !m_events.empty();
    if (m_isRunning) {
      event.emplace(std::move(m_events.front()));
      m_events.pop_front();
    }
    return event;
  }

  void Handle(const std::any& event) {
    try {
      Fire(m_transitions, event);
      while (Fire(m_completions, {})) {
      }
    } catch (...) {
      qon::ManageException(ModuleTracer().Get(), 300, "");
    }
  }

  // False when no row applies.
  bool Fire(const std::vector<Transition>& rows, const std::any& event) {
    const State from = m_state;
    const auto row = std::find_if(rows.begin(), rows.end(), [&](const Transition& transition) {
      return transition.AppliesTo(from, event);
    });
    if (row == rows.end()) return false;
    qon::Check(row->to.size() <= 1, "state_machine", 43);
    const State to = row->to.empty() ? from : row->to.front();

    if (to != from) {
      if (OnTransition) OnTransition(from, to);
      CallHook(m_exitHooks, from);
    }
    row->Execute(event);
    m_state = to;
    if (to != from) {
      CallHook(m_enterHooks, to);
      if (OnStateChanged) OnStateChanged(from, to);
    }
    return true;
  }

  static void CallHook(const Hooks& hooks, State state) {
    const auto hook = hooks.find(state);
    if (hook != hooks.end()) hook->second();
  }

  std::vector<Transition> m_transitions;
  std::vector<Transition> m_completions;
  Hooks m_enterHooks;
  Hooks m_exitHooks;
  State m_state;  // belongs to the thread that runs the machine

  std::mutex m_lock;  // guards the members below
  std::deque<std::any> m_events;
  bool m_isRunning = false;
};

}  // namespace bl
