// The base of every component ("logic"). A component's own class says what it knows and decides:
//
//   class StationLocked final : public Logic<IStationState> {
//    public:
//     explicit StationLocked(LogicEnvironment& environment) : Logic(environment, "StationLocked") {
//       Connect(environment.Signals().OnSessionEvent, &StationLocked::OnSessionEvent);
//     }
//     result_t IsLocked(bool& locked) override;
//
// The base counts references, answers the interfaces, and keeps every subscription. When the last
// outside reference goes, it disconnects them all, so that no event reaches a component that nobody
// holds; callbacks that run at that moment keep the object until they are done. Those who tell it
// events hold it in the same way: they never count as its owners.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <source_location>
#include <string>
#include <string_view>
#include <tuple>
#include <variant>
#include <vector>

#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "qon/exception.h"
#include "qon/object.h"
#include "qon/query_interface_cast.h"
#include "qon/trace.h"
#include "wud_platform/bl/logic_accessories.h"
#include "wud_platform/bl/message_dispatcher.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/signal.h"

namespace bl {

struct ILogicFrequencyLimiter;
struct ILogicPipeline;

namespace logic_impl {

class LogicBase : public qon::IObject, protected LogicAccessories {
 public:
  using Action = std::function<result_t()>;
  using Place = std::source_location;

  // Events may arrive as soon as a handler is connected. A component that needs its whole self for
  // them connects here, not in its constructor; a negative result undoes its creation.
  virtual result_t FinalConstruct() { return qon::sOk; }

  // Outside references keep a component connected; internal ones only keep it alive. Both kinds of
  // release answer how many outside references are left.
  std::uint32_t AddRef() final;
  std::uint32_t Release() final;
  result_t QueryInterface(qon::InterfaceId id, void** out) override;
  std::uint32_t AddRefInternal();
  std::uint32_t ReleaseInternal();

  qon::ITracer* Tracer() const { return m_tracer.Get(); }

  // The tracking pointer of the component that hears events through a sink; nothing when the sink
  // belongs to no component.
  static std::optional<std::weak_ptr<LogicBase>> TrackingPtrOf(qon::IEvents& sink);

 protected:
  template <class Source, class Sink>
  static std::type_identity<Sink> SinkOf(result_t (Source::*subscribe)(Sink*));

  // The records of the component begin with "bl<TAB>[traceName]<TAB>", or with the tag that the
  // name brings along before a tab of its own. Without a name they begin with nothing.
  LogicBase(LogicEnvironment& environment, const char* traceName);
  virtual ~LogicBase();
  LogicBase(const LogicBase&) = delete;
  LogicBase& operator=(const LogicBase&) = delete;

  // Calls a member function of the component for every firing of a signal.
  template <class Result, class... Arguments, class Rule, class Component, class Answer,
            class... Parameters>
  void Connect(Signal<Result(Arguments...), Rule>& signal,
               Answer (Component::*member)(Parameters...)) {
    AddConnection(signal.Connect(GetTrackingPtr(), MakeHandler(member)));
  }

  // Calls a member function for every message of a class and an id. The member takes nothing, the
  // message, or a reference to the record that must come with it: a message without such a record
  // is ignored.
  template <class Component, class... Parameters>
  void SubscribeMessage(std::uint32_t messageClass, std::uint32_t messageId,
                        void (Component::*member)(Parameters...),
                        MessageTarget target = MessageTarget::kRoot) {
    Component* self = static_cast<Component*>(this);
    SubscribeMessages(messageClass, target,
                      [self, messageId, member](const tessel::Message& message) {
                        if (message.messageId == messageId) CallWithMessage(*self, member, message);
                        return 0;
                      });
  }
  void SubscribeMessages(std::uint32_t messageClass, MessageTarget target,
                         IMessageDispatcher::Handler handler,
                         tessel::ReceiverKind kind = tessel::ReceiverKind::kOrdinary);

  // Subscribes the component to the events that the host's service `Source` offers, until it is
  // disconnected: SubscribeEvents<IEngineEventsSubscription>(this). A source that is missing or
  // refuses is asked again until it has the component; `onLateSuccess` follows that, for what the
  // component has missed.
  template <class Source, class Sink = typename decltype(SinkOf(&Source::Subscribe))::type>
  result_t SubscribeEvents(std::type_identity_t<Sink>* sink, int* cookie = nullptr,
                           std::function<void()> onLateSuccess = {}) {
    static_assert(std::is_base_of_v<qon::IEvents, Sink>, "derive what sinks answer from IEvents");
    auto source = std::make_shared<qon::objptr_t<Source>>();
    return SubscribeEvents(
        [this, sink, source] {
          const result_t found = GetServiceLocator()->GetService(Source::iid, 0, source->RefVoid());
          return qon::QON_SUCCEEDED(found) ? (*source)->Subscribe(sink) : found;
        },
        [sink, source] { return (*source)->Unsubscribe(sink); }, Source::iid, cookie, Sink::iid,
        std::move(onLateSuccess));
  }
  // The general form. The cookie is -1 after a failure. `extra` is kept with the subscription. Once
  // the component is disconnected, the subscription is taken back at once and refused.
  result_t SubscribeEvents(const Action& subscribe, Action unsubscribe, qon::InterfaceId events,
                           int* cookie = nullptr, std::uint32_t extra = 0,
                           std::function<void()> onLateSuccess = {});
  // The cookie is -1 afterwards, whatever the result.
  result_t UnsubscribeEvents(int& cookie);
  bool IsSubscribed(qon::InterfaceId events);

  // Locks to the component while it is connected. Callbacks hold this, never `this` alone.
  std::weak_ptr<LogicBase> GetTrackingPtr();
  // A member function as a callback that throws nothing, and does nothing once the component is
  // disconnected.
  template <class Component, class Result, class... Parameters>
  std::function<Result(Parameters...)> MakeTrackedHandler(
      Result (Component::*member)(Parameters...)) {
    return [tracked = GetTrackingPtr(), handler = MakeHandler(member)](Parameters... parameters) {
      const auto alive = tracked.lock();
      if (!alive) return Result();
      try {
        return handler(std::forward<Parameters>(parameters)...);
      } catch (...) {
        const result_t result = ManageHandlerException(tracked);
        if constexpr (std::is_same_v<Result, result_t>) return result;
        return Result();
      }
    };
  }

  // The body of an operation that others call: what it throws is traced and becomes the result. A
  // body that returns nothing succeeds.
  template <class Body>
  result_t Guard(Body&& body) const {
    return qon::Guard(Tracer(), std::forward<Body>(body));
  }

  void AddConnection(Connection connection);
  void RegisterMessageHandler(std::shared_ptr<ISubscriptionHolder> subscription);
  // Runs when the last reference of any kind has gone, before the object is destroyed.
  void AddCleanupAction(Action action);
  // Their tasks end with the connections of the component, and always find it whole.
  qon::objptr_t<ILogicPipeline> CreatePipeline();
  qon::objptr_t<ILogicFrequencyLimiter> CreateLimiter(std::function<void()> action,
                                                      std::uint32_t interval,
                                                      const std::u16string& name);
  // Runs the action on the module's thread pool, unless the component is disconnected by then.
  void FireAsync(std::function<void()> action);
  // Tells the component's subscribers, GetListeners(), of an event, without waiting for anybody.
  // Each hears of one event after another, in their order.
  template <class Listeners, class Event, class... Arguments>
  void TellAsync(const Listeners& listeners, Event event, const Arguments&... arguments) {
    for (const auto& listener : listeners) {
      listener.TellAsync([this](auto task) { FireAsync(std::move(task)); }, event, arguments...);
    }
  }
  // A step of the component that the host may refuse. It is not tried again once the component is
  // disconnected or the product stops.
  RetriedStep MakeRetriedStep(RetriedStep::Step step);
  // The same for one that nobody takes back: a member function. Answers the result of the first
  // try. However often somebody comes there, one repetition is under way.
  template <class Component, class Function>
  result_t RetryUntilDone(Function Component::*step, Place place = Place::current()) {
    return RetryUntilDone(Thing(), BindStep(step), place);
  }
  // A step that carries a value is taken for a thing: a task, a process, a file. Who comes to the
  // same place for the same thing takes that step anew, with the newest value; each other thing has
  // a repetition of its own.
  using Thing = std::variant<std::uint64_t, std::string, std::u16string>;
  result_t RetryUntilDone(const Thing& thing, RetriedStep::Step step,
                          Place place = Place::current());
  // The same after a first try of the component's own.
  template <class Component, class Function>
  void RetryLater(Function Component::*step, Place place = Place::current()) {
    RetryLater(Thing(), BindStep(step), place);
  }
  void RetryLater(const Thing& thing, RetriedStep::Step step, Place place = Place::current());
  // Lets components that are made during this one's construction find it.
  void PublishSelf(qon::ClassId clsid);

  std::recursive_mutex& Lock() { return m_lock; }

 private:
  template <class Interface, class Component>
  friend class Part;

  // An object whose construction has failed is destroyed whoever still calls it.
  enum class MayStay { kNo, kYes };
  struct EventSubscription {
    int cookie;
    qon::InterfaceId events;
    Action unsubscribe;
    std::uint32_t extra;
  };

  template <class Component, class Result, class... Parameters>
  auto MakeHandler(Result (Component::*member)(Parameters...)) {
    Component* self = static_cast<Component*>(this);
    return [self, member](Parameters... parameters) -> Result {
      return (self->*member)(std::forward<Parameters>(parameters)...);
    };
  }
  template <class Component>
  static void CallWithMessage(Component& self, void (Component::*member)(),
                              const tessel::Message&) {
    (self.*member)();
  }
  template <class Component, class Parameter>
  static void CallWithMessage(Component& self, void (Component::*member)(Parameter),
                              const tessel::Message& message) {
    using Record = std::remove_cvref_t<Parameter>;
    if constexpr (std::is_same_v<Record, tessel::Message>) {
      (self.*member)(message);
    } else if (Record* record = message.As<Record>()) {
      (self.*member)(*record);
    }
  }

  // Answers an interface of the component's own.
  virtual bool AnswerOwn(qon::InterfaceId id, void** out) { return false; }
  result_t AnswerSource(qon::InterfaceId id, void** out);
  result_t KeepSubscription(EventSubscription subscription, int* cookie);
  void SubscribeLater(const Action& subscribe, EventSubscription subscription,
                      std::function<void()> onLateSuccess);
  result_t EndSubscription(const EventSubscription& subscription, MayStay mayStay);
  RetriedStep::Owner WhileWanted();
  template <class Component, class Function>
  RetriedStep::Step BindStep(Function Component::*step) {
    const auto bound = [self = static_cast<Component*>(this), step]() -> result_t {
      if constexpr (std::is_void_v<decltype((self->*step)())>) {
        return (self->*step)(), qon::sOk;
      } else {
        return (self->*step)();
      }
    };
    RetriedStep::Step kept;
    TryThreeTimes([&] { return kept = bound, qon::sOk; });
    return kept;
  }
  std::shared_ptr<RetriedStep> TryToKeepStep(const Thing& thing, const RetriedStep::Step& step,
                                             Place place);
  std::shared_ptr<RetriedStep> KeepStep(const Thing& thing, RetriedStep::Step step, Place place);
  std::uint32_t End();
  int NextCookie() const;
  void DisconnectAll(MayStay mayStay = MayStay::kYes);
  void RunCleanupActions();

  // All references in the low half, internal ones in the high half.
  std::atomic<std::uint64_t> m_count{1};
  const qon::objptr_t<LogicEnvironment> m_environment;
  qon::objptr_t<qon::IAllocator> m_allocator;
  qon::objptr_t<qon::ITracer> m_tracer;
  std::recursive_mutex m_lock;  // guards the members below, and the component's own
  std::vector<Connection> m_connections;
  std::vector<std::shared_ptr<ISubscriptionHolder>> m_messages;
  std::vector<EventSubscription> m_events;
  // Until they are done: by place (file, line and column) and thing.
  using StepKey = std::tuple<std::string_view, std::uint32_t, std::uint32_t, Thing>;
  std::map<StepKey, std::shared_ptr<RetriedStep>> m_steps;
  std::shared_ptr<LogicBase> m_self;
  bool m_disconnected = false;
  std::vector<Action> m_cleanup;
};

// One interface of a component. References by what the component offers are outside ones, those by
// what it hears are internal.
template <class Interface, class Component>
class Part : public Interface {
 public:
  std::uint32_t AddRef() final {
    if constexpr (kHearsEvents) return Self().AddRefInternal();
    return Self().AddRef();
  }
  std::uint32_t Release() final {
    if constexpr (kHearsEvents) return Self().ReleaseInternal();
    return Self().Release();
  }
  result_t QueryInterface(qon::InterfaceId id, void** out) final {
    if constexpr (kHearsEvents) return Self().AnswerSource(id, out);
    return Self().QueryInterface(id, out);
  }

 private:
  static constexpr bool kHearsEvents = std::is_base_of_v<qon::IEvents, Interface>;
  LogicBase& Self() { return static_cast<Component&>(*this); }
};

}  // namespace logic_impl

// A component that answers the given interfaces. In its class body only their operations are left.
template <class... Interfaces>
class Logic : public logic_impl::LogicBase,
              public logic_impl::Part<Interfaces, Logic<Interfaces...>>... {
 public:
  using LogicBase::AddRef;
  using LogicBase::QueryInterface;
  using LogicBase::Release;

  // All that it answers but the events that it hears.
  static std::vector<qon::InterfaceId> GetOfferedInterfaces() {
    std::vector<qon::InterfaceId> offered;
    [[maybe_unused]] const auto add = [&offered]<class Interface>(const Interface*) {
      if (!std::is_base_of_v<qon::IEvents, Interface>) offered.push_back(Interface::iid);
    };
    (add(static_cast<const Interfaces*>(nullptr)), ...);
    return offered;
  }

 protected:
  using LogicBase::LogicBase;

 private:
  bool AnswerOwn([[maybe_unused]] qon::InterfaceId id, [[maybe_unused]] void** out) final {
    return (... || qon::AnswerInterface<Interfaces>(*this, id, out));
  }
};

// A component as the factory keeps it.
template <class Component>
qon::objptr_t<qon::IObject> AsObject(const qon::objptr_t<Component>& component) {
  return static_cast<qon::IObject*>(static_cast<logic_impl::LogicBase*>(component.Get()));
}

// Makes a component outside the factory, as tests do. Components with events of their own are
// completed like those of the factory.
template <class Component, class... Arguments>
qon::objptr_t<Component> MakeLogic(Arguments&&... arguments) {
  auto component =
      qon::objptr_t<Component>::Adopt(new Component(std::forward<Arguments>(arguments)...));
  qon::CheckResult(component->FinalConstruct(), "logic_factory", 36);
  return component;
}

}  // namespace bl
