#include "av_engine_startup_monitor.h"

#include <gtest/gtest.h>

#include "platform/tessel/messages.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

struct Listener final : qon::Object<IAvEngineStartupEvents> {
  result_t OnAvEngineStarted() override { return ++calls, qon::sOk; }
  int calls = 0;
};

TEST(AvEngineStartupMonitor, TellsTheFirstStartToThoseWhoAreThere) {
  TestEnvironment host;
  const auto monitor = MakeLogic<AvEngineStartupMonitor>(host.Environment());
  const auto listener = qon::MakeObject<Listener>(), late = qon::MakeObject<Listener>();
  EXPECT_EQ(monitor->Unsubscribe(listener.Get()), qon::sFalse);
  EXPECT_EQ(monitor->Subscribe(listener.Get()), qon::sOk);
  EXPECT_EQ(monitor->Subscribe(listener.Get()), qon::eAlreadyDone);

  bool started = true;
  host.tessel.Send(tessel::kEngineClass, 0x1006);
  monitor->IsStarted(started);
  EXPECT_FALSE(started);
  host.tessel.Send(tessel::kEngineClass, tessel::kEngineStarted);
  monitor->IsStarted(started);
  EXPECT_TRUE(started);
  monitor->Subscribe(late.Get());
  host.tessel.Send(tessel::kEngineClass, tessel::kEngineStarted);
  EXPECT_EQ(listener->calls, 1);
  EXPECT_EQ(late->calls, 0);
}

// Leaves in the middle of being told, and lets go of its last reference outside.
struct Leaver final : qon::Object<IAvEngineStartupEvents> {
  result_t OnAvEngineStarted() override {
    monitor->Unsubscribe(this);
    *self = nullptr;
    return qon::sOk;
  }
  AvEngineStartupMonitor* monitor;
  qon::objptr_t<Leaver>* self;
};

TEST(EventsSubscription, HoldsASinkWhileItIsTold) {
  TestEnvironment host;
  const auto monitor = MakeLogic<AvEngineStartupMonitor>(host.Environment());
  auto leaver = qon::MakeObject<Leaver>();
  leaver->monitor = monitor.Get();
  leaver->self = &leaver;
  const auto other = qon::MakeObject<Listener>();
  monitor->Subscribe(leaver.Get());
  monitor->Subscribe(other.Get());
  host.tessel.Send(tessel::kEngineClass, tessel::kEngineStarted);
  EXPECT_FALSE(leaver);
  EXPECT_EQ(other->calls, 1);
}

}  // namespace
}  // namespace bl
