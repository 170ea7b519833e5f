// A list of handlers that are called in the order of their connection, in the thread that fires.
//
//   Signal<void(std::uint32_t)> OnGuiReady;                 // every handler is called
//   Signal<result_t(const cProfileBase&), FirstFailure> …;  // the rule combines their answers
//
// A handler that throws is traced, gives the rule's neutral answer, and the next one is called. A
// handler may track an object: it is skipped once the object is gone, and holds it while it runs.
// What the handler of a component throws is traced under the component's tag.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <tuple>
#include <type_traits>

#include "qon/exception.h"
#include "qon/result.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {

using qon::result_t;

// What an operation answers for a request that it does not handle.
inline constexpr result_t eNotHandled = qon::Code(0x80027001);

// Rules. `kInitial` is the answer without handlers, `IsFinal` ends the firing, `Neutral` stands in
// for a handler that threw.
struct CallAll {};
struct FirstFailure {
  static constexpr result_t kInitial = qon::sOk;
  static bool IsFinal(result_t answer) { return !qon::QON_SUCCEEDED(answer); }
  static result_t Neutral(result_t mapped) { return mapped; }
};
struct FirstAnswer {
  static constexpr result_t kInitial = eNotHandled;
  static bool IsFinal(result_t answer) { return answer != eNotHandled; }
  static result_t Neutral(result_t) { return eNotHandled; }
};
struct AllTrue {
  static constexpr bool kInitial = true;
  static bool IsFinal(bool answer) { return !answer; }
  static bool Neutral(result_t) { return true; }
};
struct AnyTrue {
  static constexpr bool kInitial = false;
  static bool IsFinal(bool answer) { return answer; }
  static bool Neutral(result_t) { return false; }
};
struct LastValue {
  static constexpr std::optional<bool> kInitial = std::nullopt;
  static bool IsFinal(std::optional<bool>) { return false; }
  static std::optional<bool> Neutral(result_t) { return std::nullopt; }
};

// One handler of one signal. Copies stand for the same.
class Connection {
 public:
  void disconnect() const;
  bool connected() const;

 private:
  friend class HandlerList;
  struct Parts;
  std::shared_ptr<const Parts> m_parts;
};

// How many threads may fire a signal without waiting for one another. Each costs a list of its own.
inline constexpr std::size_t kOneThread = 1, kManyThreads = 16;

// The handlers of a signal, whatever they take and answer.
class HandlerList {
 public:
  // Answers whether the firing ends with this handler.
  using Handler = std::function<bool(void* firing)>;

  explicit HandlerList(std::size_t threads);
  ~HandlerList();

  Connection Connect(Handler handler, const std::weak_ptr<void>* tracked = nullptr);
  void Fire(void* firing) const;
  bool IsEmpty() const;

 private:
  struct Impl;
  const std::unique_ptr<Impl> m_impl;
};

template <class Signature, class Rule = CallAll>
class Signal;

template <class Result, class... Arguments, class Rule>
class Signal<Result(Arguments...), Rule> {
 public:
  using Handler = std::function<Result(Arguments...)>;

  using Component = std::weak_ptr<logic_impl::LogicBase>;

  explicit Signal(std::size_t threads = kOneThread) : m_handlers(threads) {}

  Connection Connect(Handler handler) {
    return m_handlers.Connect(Untyped(std::move(handler), {}));
  }
  Connection Connect(const std::weak_ptr<void>& tracked, Handler handler) {
    return m_handlers.Connect(Untyped(std::move(handler), {}), &tracked);
  }
  Connection Connect(const Component& component, Handler handler) {
    const std::weak_ptr<void> tracked = component;
    return m_handlers.Connect(Untyped(std::move(handler), component), &tracked);
  }

  Result operator()(Arguments... arguments) const {
    Firing firing{{&arguments...}};
    m_handlers.Fire(&firing);
    if constexpr (!std::is_void_v<Result>) return firing.answer;
  }
  bool IsEmpty() const { return m_handlers.IsEmpty(); }

 private:
  struct Nothing {
    static constexpr std::nullptr_t kInitial = nullptr;
  };
  using Initial = std::conditional_t<std::is_void_v<Result>, Nothing, Rule>;
  struct Firing {
    std::tuple<std::remove_reference_t<Arguments>*...> arguments;
    std::remove_cv_t<decltype(Initial::kInitial)> answer = Initial::kInitial;
  };

  static HandlerList::Handler Untyped(Handler handler, Component component) {
    return [handler = std::move(handler), component = std::move(component)](void* raw) {
      auto& firing = *static_cast<Firing*>(raw);
      const auto call = [&] {
        return std::apply([&](auto*... arguments) { return handler(*arguments...); },
                          firing.arguments);
      };
      if constexpr (std::is_void_v<Result>) {
        try {
          call();
        } catch (...) {
          ManageHandlerException(component);
        }
        return false;
      } else {
        try {
          firing.answer = call();
        } catch (...) {
          firing.answer = Rule::Neutral(ManageHandlerException(component));
        }
        return Rule::IsFinal(firing.answer);
      }
    };
  }

  HandlerList m_handlers;
};

}  // namespace bl
