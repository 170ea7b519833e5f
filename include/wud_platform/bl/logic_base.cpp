#include "wud_platform/bl/logic_base.h"

#include <algorithm>
#include <cstring>

#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/listener.h"
#include "wud_platform/bl/logic_factory.h"
#include "wud_platform/bl/logic_frequency_limiter.h"
#include "wud_platform/bl/logic_pipeline.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/signal_hub.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl::logic_impl {
namespace {

// Asked of a sink by the module's own sources of events: the component itself, without a reference.
constexpr qon::InterfaceId kComponent = 0x5B1C09E7;

constexpr std::uint64_t kOutside = 1;
constexpr std::uint64_t kInternal = (std::uint64_t{1} << 32) + 1;

std::uint32_t All(std::uint64_t count) { return static_cast<std::uint32_t>(count); }
std::uint32_t Outside(std::uint64_t count) {
  return All(count) - static_cast<std::uint32_t>(count >> 32);
}

std::string TracePrefix(const char* name) {
  const char* tab = std::strchr(name, '\t');
  const std::string tag = tab ? std::string(name, tab + 1) : "bl\t";
  return tag + "[" + (tab ? tab + 1 : name) + "]";
}

// An action that throws counts as one that failed: clean-up runs in releases and destructors, and a
// service of the host that throws refuses.
result_t Run(const LogicBase::Action& action) {
  try {
    return action();
  } catch (...) {
    return qon::ManageException();
  }
}

// Whoever no longer knows the sink, or is gone himself, does not call it any more.
bool HasLetGo(result_t unsubscribed) {
  return qon::QON_SUCCEEDED(unsubscribed) || unsubscribed == qon::eNotFound ||
         IsRemoteFailure(unsubscribed);
}

// A cleanup action that comes with the disconnection already: a handler that still runs within a
// task may hold the component last, and would end it under that task.
struct EndTasks {
  std::function<result_t()> stop;
  result_t operator()() const { return stop(); }
};

}  // namespace

LogicBase::LogicBase(LogicEnvironment& environment, const char* traceName)
    : LogicAccessories(environment), m_environment(&environment) {
  qon::IServiceLocator* locator = environment.GetServiceLocator();
  qon::CheckResult(locator->GetService(qon::IAllocator::iid, 0, m_allocator.RefVoid()),
                   "logic_base", 45);
  qon::CheckResult(locator->GetService(qon::ITracer::iid, 0, m_tracer.RefVoid()), "logic_base", 46);
  if (traceName && *traceName) {
    m_tracer = qon::CreatePrefixedTracer(m_tracer, TracePrefix(traceName));
  }
  ++qon::g_objectCount;
}

LogicBase::~LogicBase() {
  // One reference is left: the object's own, or that of a constructor of the component which threw.
  DisconnectAll(MayStay::kNo);
  // Somebody holds what is about to go; going on would let him use freed memory.
  if (--m_count != 0) std::terminate();
  --qon::g_objectCount;
}

std::uint32_t LogicBase::AddRef() { return All(m_count.fetch_add(kOutside) + kOutside); }
std::uint32_t LogicBase::AddRefInternal() { return All(m_count.fetch_add(kInternal) + kInternal); }

std::uint32_t LogicBase::Release() {
  std::uint64_t count = m_count;
  do {
    // Disconnected first, while this reference still holds the object. A reference taken meanwhile
    // by another thread changes the count and starts the loop anew.
    if (Outside(count) == 1) {
      DisconnectAll();
      count = m_count;
    }
  } while (!m_count.compare_exchange_weak(count, count - kOutside));
  // Another thread may have ended the component by now, unless this was the last reference.
  const std::uint64_t left = count - kOutside;
  return left == 0 ? End() : Outside(left);
}

std::uint32_t LogicBase::ReleaseInternal() {
  const std::uint64_t left = m_count.fetch_sub(kInternal) - kInternal;
  return left == 0 ? End() : Outside(left);
}

std::uint32_t LogicBase::End() {
  // It holds itself while it ends: whoever takes a reference on the way and drops it again must not
  // end it a second time.
  m_count = kOutside;
  RunCleanupActions();
  delete this;
  return 0;
}

result_t LogicBase::QueryInterface(qon::InterfaceId id, void** out) {
  if (id != qon::IObject::iid) return AnswerOwn(id, out) ? qon::sOk : qon::eNoInterface;
  AddRef();
  *out = static_cast<qon::IObject*>(this);
  return qon::sOk;
}

// Whoever tells the component events gets no other interface by way of the sink: he would come to
// own it.
result_t LogicBase::AnswerSource(qon::InterfaceId id, void** out) {
  if (id != kComponent) return qon::eUnexpected;
  *out = this;
  return qon::sOk;
}

std::optional<std::weak_ptr<LogicBase>> LogicBase::TrackingPtrOf(qon::IEvents& sink) {
  void* component = nullptr;
  if (!qon::QON_SUCCEEDED(sink.QueryInterface(kComponent, &component)) || !component) return {};
  return static_cast<LogicBase*>(component)->GetTrackingPtr();
}

void LogicBase::AddConnection(Connection connection) {
  std::scoped_lock lock(m_lock);
  m_connections.push_back(std::move(connection));
}

void LogicBase::RegisterMessageHandler(std::shared_ptr<ISubscriptionHolder> subscription) {
  std::scoped_lock lock(m_lock);
  m_messages.push_back(std::move(subscription));
}

void LogicBase::SubscribeMessages(std::uint32_t messageClass, MessageTarget target,
                                  IMessageDispatcher::Handler handler, tessel::ReceiverKind kind) {
  const std::weak_ptr<LogicBase> self = GetTrackingPtr();
  // Who fails has nothing to say to the message.
  auto call = [self, handler = std::move(handler)](const tessel::Message& message) -> result_t {
    try {
      return handler(message);
    } catch (...) {
      ManageHandlerException(self);
      return 0;
    }
  };
  RegisterMessageHandler(
      m_environment->Dispatcher().Subscribe(kind, target, messageClass, std::move(call), self));
}

int LogicBase::NextCookie() const { return m_events.empty() ? 0 : m_events.back().cookie + 1; }

result_t LogicBase::SubscribeEvents(const Action& subscribe, Action unsubscribe,
                                    qon::InterfaceId events, int* cookie, std::uint32_t extra,
                                    std::function<void()> onLateSuccess) {
  EventSubscription subscription{-1, events, std::move(unsubscribe), extra};
  if (cookie) *cookie = -1;
  result_t result = Run(subscribe);
  if (qon::QON_SUCCEEDED(result)) {
    result = KeepSubscription(std::move(subscription), cookie);
  } else {
    SubscribeLater(subscribe, std::move(subscription), std::move(onLateSuccess));
  }
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to subscribe events " << qon::Hex(events)
                             << ", error = " << qon::Hex(result);
  }
  return result;
}

result_t LogicBase::KeepSubscription(EventSubscription subscription, int* cookie) {
  std::unique_lock lock(m_lock);
  if (m_disconnected) {
    // Nobody would take it back later, and the source would call an object that is gone.
    lock.unlock();
    EndSubscription(subscription, MayStay::kYes);
    return qon::eInvalidState;
  }
  subscription.cookie = NextCookie();
  if (cookie) *cookie = subscription.cookie;
  m_events.push_back(std::move(subscription));
  return qon::sOk;
}

// Other components of the product may be loaded after this module: often by the end of its start,
// sometimes days later.
void LogicBase::SubscribeLater(const Action& subscribe, EventSubscription subscription,
                               std::function<void()> onLateSuccess) {
  const auto isAsking = std::make_shared<std::atomic<bool>>(false);
  const auto ask = [this, subscribe, subscription, onLateSuccess, isAsking] {
    if (isAsking->exchange(true)) return qon::eLocked;
    const std::shared_ptr<void> asked(nullptr, [isAsking](void*) { *isAsking = false; });
    if (IsSubscribed(subscription.events)) return qon::sOk;
    result_t result = Run(subscribe);
    if (qon::QON_SUCCEEDED(result)) result = KeepSubscription(subscription, nullptr);
    if (qon::QON_SUCCEEDED(result) && onLateSuccess) {
      RetryUntilDone(subscription.events, [onLateSuccess] { return onLateSuccess(), qon::sOk; });
    }
    return result;
  };
  const auto step = KeepStep(subscription.events, ask, Place::current());
  if (step->IsAwaited()) return;
  step->TakeLater();
  AddConnection(
      Signals().OnStartupDelayed.Connect(GetTrackingPtr(), [awaited = std::weak_ptr(step)] {
        const auto step = awaited.lock();
        if (step && step->IsAwaited()) step->Take();
      }));
}

result_t LogicBase::UnsubscribeEvents(int& cookie) {
  std::vector<EventSubscription> ended;
  {
    std::scoped_lock lock(m_lock);
    const auto rest =
        std::stable_partition(m_events.begin(), m_events.end(),
                              [&](const auto& event) { return event.cookie != cookie; });
    ended.assign(std::move_iterator(rest), std::move_iterator(m_events.end()));
    m_events.erase(rest, m_events.end());
  }
  cookie = -1;
  if (ended.empty()) return qon::eNotFound;
  result_t result = qon::sOk;
  for (const EventSubscription& event : ended) {
    const result_t ending = EndSubscription(event, MayStay::kYes);
    if (!qon::QON_SUCCEEDED(ending)) result = ending;
  }
  return result;
}

// A source that will not let go calls the component for as long as it likes: so the component
// stays, and with it, by the count of objects, the module.
result_t LogicBase::EndSubscription(const EventSubscription& subscription, MayStay mayStay) {
  result_t result = qon::sOk;
  TryThreeTimes([&] {
    result = Run(subscription.unsubscribe);
    return HasLetGo(result) ? qon::sOk : result;
  });
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to unsubscribe events " << qon::Hex(subscription.events)
                             << ", error = " << qon::Hex(result);
  }
  if (!HasLetGo(result) && mayStay == MayStay::kYes) AddRefInternal();
  return result;
}

bool LogicBase::IsSubscribed(qon::InterfaceId events) {
  std::scoped_lock lock(m_lock);
  return std::any_of(m_events.begin(), m_events.end(),
                     [events](const auto& event) { return event.events == events; });
}

std::weak_ptr<LogicBase> LogicBase::GetTrackingPtr() {
  std::scoped_lock lock(m_lock);
  // A token made now would never be taken back, and would keep the object for ever.
  if (m_disconnected) return {};
  if (!m_self) {
    // First, as a token that nobody takes back would keep the object for ever.
    m_events.push_back({NextCookie(), 0,
                        [this] {
                          std::shared_ptr<LogicBase> self;
                          std::scoped_lock inner(m_lock);
                          self.swap(m_self);
                          return qon::sOk;
                        },
                        0});
    AddRefInternal();
    // When the control block cannot be allocated, the deleter is run before the exception leaves.
    m_self = std::shared_ptr<LogicBase>(this, [](LogicBase* logic) { logic->ReleaseInternal(); });
  }
  return m_self;
}

void LogicBase::AddCleanupAction(Action action) {
  std::scoped_lock lock(m_lock);
  m_cleanup.push_back(std::move(action));
}

qon::objptr_t<ILogicPipeline> LogicBase::CreatePipeline() {
  const auto pipeline = LogicPipeline::Create(GetServiceLocator());
  AddCleanupAction(EndTasks{[pipeline] { return pipeline->Stop(); }});
  return pipeline;
}

qon::objptr_t<ILogicFrequencyLimiter> LogicBase::CreateLimiter(std::function<void()> action,
                                                               std::uint32_t interval,
                                                               const std::u16string& name) {
  const auto limiter =
      LogicFrequencyLimiter::Create(GetServiceLocator(), std::move(action), interval, name);
  AddCleanupAction(EndTasks{[limiter] { return limiter->Stop(); }});
  return limiter;
}

// The component, as long as it is connected and the product does not stop. Somebody may keep it for
// longer.
RetriedStep::Owner LogicBase::WhileWanted() {
  return [this, tracked = GetTrackingPtr()]() -> std::shared_ptr<void> {
    const auto alive = tracked.lock();
    if (!alive || m_environment->HasCoreEnded()) return nullptr;
    const auto state = GetStateProvider();
    return state && state->IsStopping() ? nullptr : alive;
  };
}

RetriedStep LogicBase::MakeRetriedStep(RetriedStep::Step step) {
  const auto traced = [this, step = std::move(step)] { return Guard(step); };
  return RetriedStep(GetServiceLocator(), traced, WhileWanted());
}

result_t LogicBase::RetryUntilDone(const Thing& thing, RetriedStep::Step step, Place place) {
  const auto kept = TryToKeepStep(thing, step, place);
  return kept ? kept->Take() : Guard(step);
}

void LogicBase::RetryLater(const Thing& thing, RetriedStep::Step step, Place place) {
  if (const auto kept = TryToKeepStep(thing, step, place)) kept->TakeLater();
}

// Null without memory: whoever has something to do must not fail for that.
std::shared_ptr<RetriedStep> LogicBase::TryToKeepStep(const Thing& thing,
                                                      const RetriedStep::Step& step, Place place) {
  std::shared_ptr<RetriedStep> kept;
  TryThreeTimes([&] { return kept = KeepStep(thing, step, place), qon::sOk; });
  return kept;
}

std::shared_ptr<RetriedStep> LogicBase::KeepStep(const Thing& thing, RetriedStep::Step step,
                                                 Place place) {
  const auto traced = [this, step = std::move(step)] { return Guard(step); };
  const auto fresh = std::make_shared<RetriedStep>(GetServiceLocator(), traced, WhileWanted());
  std::vector<std::shared_ptr<RetriedStep>> done;  // let go outside the lock
  std::scoped_lock lock(m_lock);
  if (m_disconnected) return fresh;
  // One that somebody else has just got is about to be taken.
  std::erase_if(m_steps, [&](auto& kept) {
    const bool isDone = kept.second.use_count() == 1 && !kept.second->IsAwaited();
    if (isDone) done.push_back(std::move(kept.second));
    return isDone;
  });
  const StepKey key(place.file_name(), place.line(), place.column(), thing);
  const auto [kept, isNew] = m_steps.try_emplace(key, fresh);
  if (!isNew) kept->second->Change(traced);
  return kept->second;
}

// Without a need for memory: the product may be stopping because there is none.
void LogicBase::DisconnectAll(MayStay mayStay) {
  std::vector<Connection> connections;
  std::vector<std::shared_ptr<ISubscriptionHolder>> messages;
  std::vector<EventSubscription> events;
  std::vector<Action> cleanup;
  {
    std::scoped_lock lock(m_lock);
    m_disconnected = true;
    for (const auto& [key, step] : m_steps) step->Cancel();
    cleanup.swap(m_cleanup);
    connections.swap(m_connections);
    messages.swap(m_messages);
    events.swap(m_events);
  }
  for (const Connection& connection : connections) connection.disconnect();
  for (const auto& message : messages) {
    if (message) message->UnsubscribeAll();
  }
  for (const EventSubscription& event : events) {
    EndSubscription(event, mayStay);
  }
  for (const Action& action : cleanup) {
    if (action.target<EndTasks>()) Run(action);
  }
  std::scoped_lock lock(m_lock);
  cleanup.swap(m_cleanup);
}

void LogicBase::RunCleanupActions() {
  std::vector<Action> actions;
  actions.swap(m_cleanup);
  for (const Action& action : actions) {
    qon::TraceFailedResult(ModuleTracer().Get(), "logic_base", 202, "action()", Run(action));
  }
}

void LogicBase::FireAsync(std::function<void()> action) {
  QON_TRACE(Tracer(), 700) << "Fire async execution";
  const auto submit = [this, action = std::move(action)] {
    const auto run = [this, tracked = GetTrackingPtr(), action] {
      const auto alive = tracked.lock();
      if (!alive) return;
      QON_TRACE(Tracer(), 700) << "Async execution begin";
      try {
        action();
        QON_TRACE(Tracer(), 700) << "Async execution completed";
      } catch (...) {
        qon::ManageException(Tracer(), "Async execution failed: ");
      }
    };
    return RunAsync(m_environment->Core().get(), run);
  };
  if (qon::QON_SUCCEEDED(Guard(submit))) return;
  static std::atomic<std::uint64_t> refusedTasks{0};
  RetryLater(++refusedTasks, submit);
}

void LogicBase::PublishSelf(qon::ClassId clsid) {
  const auto core = m_environment->Core();
  if (const auto factory = core ? core->GetLogicFactory() : nullptr) {
    factory->PublishInstance(clsid, qon::objptr_t<qon::IObject>(static_cast<qon::IObject*>(this)));
  }
}

}  // namespace bl::logic_impl
