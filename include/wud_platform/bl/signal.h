// A list of handlers that are called in the order of their connection, in the thread that fires.
//
//   Signal<void(std::uint32_t)> OnGuiReady;                 // every handler is called
//   Signal<result_t(const cProfileBase&), FirstFailure> …;  // the rule combines their answers
//
// A handler that throws is traced, gives the rule's neutral answer, and the next one is called. A
// handler may track an object: it is skipped once the object is gone, and holds it while it runs.
#pragma once

#include <boost/signals2.hpp>
#include <functional>
#include <memory>
#include <optional>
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

using Connection = boost::signals2::connection;

template <class Signature, class Rule = CallAll>
class Signal;

template <class Result, class... Arguments, class Rule>
class Signal<Result(Arguments...), Rule> {
 public:
  using Handler = std::function<Result(Arguments...)>;

  Connection Connect(Handler handler) { return m_signal.connect(std::move(handler)); }
  template <class Tracked>
  Connection Connect(const std::weak_ptr<Tracked>& tracked, Handler handler) {
    typename Inner::slot_type slot(std::move(handler));
    slot.track_foreign(tracked);
    return m_signal.connect(slot);
  }

  Result operator()(Arguments... arguments) const {
    return m_signal(std::forward<Arguments>(arguments)...);
  }
  bool IsEmpty() const { return m_signal.empty(); }

 private:
  struct Combiner {
    using result_type = Result;

    template <class Iterator>
    Result operator()(Iterator handler, Iterator end) const {
      if constexpr (std::is_void_v<Result>) {
        for (; handler != end; ++handler) {
          try {
            *handler;
          } catch (...) {
            ManageHandlerException();
          }
        }
      } else {
        Result answer = Rule::kInitial;
        for (; handler != end; ++handler) {
          try {
            answer = *handler;
          } catch (...) {
            answer = Rule::Neutral(ManageHandlerException());
          }
          if (Rule::IsFinal(answer)) break;
        }
        return answer;
      }
    }
  };
  using Inner = boost::signals2::signal<Result(Arguments...), Combiner>;

  Inner m_signal;
};

}  // namespace bl
