/*
 * Checks how EventsSubscriptionImpl keeps its list of sinks and tells them. An Engine raises one
 * event through NotifySinks, and each Sink runs a function that the test gives it, so what was
 * told, and in which order, shows in the test's own variables. No process boundary is crossed: a
 * sink whose process is gone is imitated by the code it returns.
 */
#include "wud_platform/bl/events_subscription.h"

#include <gtest/gtest.h>

#include <functional>

#include "platform/testing/tracer.h"
#include "qon/exception.h"

namespace bl {
namespace {

struct IEngineEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x0E570001;
  virtual qon::result_t OnStarted(std::uint32_t count) { return qon::eNotImplemented; }
};
struct IEngineEventsSubscription : IEventsSubscription<IEngineEvents> {
  static constexpr qon::InterfaceId iid = 0x0E570002;
};

struct Engine final : qon::Object<EventsSubscriptionImpl<IEngineEventsSubscription>> {
  // NotifySinks is protected, so the tests raise the event through this.
  void Start(std::uint32_t count) { NotifySinks(&IEngineEvents::OnStarted, count); }
};

struct Sink final : qon::Object<IEngineEvents> {
  explicit Sink(std::function<void(std::uint32_t)> action) : onStarted(std::move(action)) {}
  qon::result_t OnStarted(std::uint32_t count) override { return onStarted(count), qon::sOk; }
  std::function<void(std::uint32_t)> onStarted;
};

TEST(EventsSubscription, TellsEverySinkOnce) {
  const auto engine = qon::MakeObject<Engine>();
  std::string told;
  const auto first =
      qon::MakeObject<Sink>([&](std::uint32_t n) { told += "1:" + std::to_string(n); });
  const auto second = qon::MakeObject<Sink>([&](std::uint32_t) { told += " 2"; });
  EXPECT_EQ(engine->Subscribe(first.Get()), qon::sOk);
  EXPECT_EQ(engine->Subscribe(first.Get()), qon::eAlreadyDone);
  EXPECT_EQ(engine->Subscribe(second.Get()), qon::sOk);
  engine->Start(7);
  EXPECT_EQ(told, "1:7 2");
  EXPECT_EQ(engine->Unsubscribe(first.Get()), qon::sOk);
  EXPECT_EQ(engine->Unsubscribe(first.Get()), qon::sFalse);
  engine->Start(8);
  // The second round adds only " 2", as the first sink has left; the order of subscription is
  // kept.
  EXPECT_EQ(told, "1:7 2 2");
}

TEST(EventsSubscription, SinksMayComeAndGoWhileTheyAreTold) {
  const auto engine = qon::MakeObject<Engine>();
  int told = 0;
  const auto late = qon::MakeObject<Sink>([&](std::uint32_t) { ++told; });
  // Declared ahead of its object, since the action has to name the very sink that it unsubscribes.
  qon::objptr_t<Sink> once;
  once = qon::MakeObject<Sink>([&](std::uint32_t) {
    engine->Unsubscribe(once.Get());
    engine->Subscribe(late.Get());
  });
  engine->Subscribe(once.Get());
  engine->Start(1);
  // NotifySinks goes through a copy of the list made before the first sink is told. The late sink
  // joins the list during that round and so is told from the next one on.
  EXPECT_EQ(told, 0);
  engine->Start(2);
  EXPECT_EQ(told, 1);
}

TEST(EventsSubscription, HoldsASinkUntilItUnsubscribes) {
  const auto engine = qon::MakeObject<Engine>();
  EXPECT_EQ(engine->Subscribe(nullptr), qon::eInvalidArgument);
  const auto told = std::make_shared<int>(0);
  auto sink = qon::MakeObject<Sink>([told](std::uint32_t) { ++*told; });
  Sink* const address = sink.Get();
  engine->Subscribe(address);
  // From here on only the subscription holds the sink. The raw address is still good for
  // Unsubscribe, which finds a sink by its address.
  sink = nullptr;
  engine->Start(1);
  EXPECT_EQ(*told, 1);
  engine->Unsubscribe(address);
  // The sink's action held the other reference to the counter, so a count of 1 shows that the sink
  // was destroyed.
  EXPECT_EQ(told.use_count(), 1);
}

TEST(EventsSubscription, ForgetsASinkWhoseProcessIsGone) {
  struct Gone final : qon::Object<IEngineEvents> {
    qon::result_t OnStarted(std::uint32_t) override { return ++told, qon::Code(0x80020012); }
    int told = 0;
  };
  const auto engine = qon::MakeObject<Engine>();
  const auto gone = qon::MakeObject<Gone>();
  engine->Subscribe(gone.Get());
  engine->Start(1);
  engine->Start(2);
  // The first answer marks the sink as gone, and the list is cleared of such sinks before the
  // second round, so it is told once and not twice.
  EXPECT_EQ(gone->told, 1);
  EXPECT_EQ(engine->Subscribe(gone.Get()), qon::sOk);  // another process with the same address
}

TEST(EventsSubscription, GoesOnAfterASinkThatThrows) {
  const auto tracer = qon::MakeObject<fake::Tracer>();
  SetModuleTracer(tracer);
  const auto engine = qon::MakeObject<Engine>();
  int told = 0;
  const auto broken =
      qon::MakeObject<Sink>([](std::uint32_t) { throw std::runtime_error("broken"); });
  const auto next = qon::MakeObject<Sink>([&](std::uint32_t) { ++told; });
  engine->Subscribe(broken.Get());
  engine->Subscribe(next.Get());
  engine->Start(1);
  SetModuleTracer(nullptr);
  EXPECT_EQ(told, 1);
  // A single line: the sink that throws is not tried again, although NotifySinks makes its calls
  // through TryThreeTimes.
  EXPECT_EQ(tracer->Text(), "300 Event handler failed: broken\n");
}

}  // namespace
}  // namespace bl
