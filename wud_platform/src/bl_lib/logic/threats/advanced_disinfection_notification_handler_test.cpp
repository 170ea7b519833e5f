/*
 * Fires the component's event and sends the product message by hand, then counts the messages that
 * went out and the notifications that reached a fake user interface.
 */
#include "advanced_disinfection_notification_handler.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/testing/disinfection_events.h"
#include "wud_platform/bl/interfaces/gui_service.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

struct Windows final : qon::Object<IGUIService> {
  result_t Notify(std::uint32_t id, const std::u16string&) override {
    EXPECT_EQ(id, 0u);
    return ++notified, qon::sOk;
  }
  int notified = 0;
};

TEST(AdvancedDisinfectionNotificationHandler, TellsTheProductAndItsUserInterface) {
  TestEnvironment host;
  const auto windows = qon::MakeObject<Windows>();
  const auto handler = MakeLogic<AdvancedDisinfectionNotificationHandler>(host.Environment());
  const auto fire = [&] {
    // Drops earlier messages, so the size returned counts this event alone.
    host.tessel.Forget();
    host.Get<fake::AdvancedDisinfectionEvents>().Fire(
        &product::IAdvancedDisinfectionEvents::OnAdvancedDisinfectionStarted);
    return host.tessel.Messages(tessel::kProductClass).size();
  };
  EXPECT_EQ(fire(), 1u);  // nobody shows it
  host.Register(windows);
  EXPECT_EQ(fire(), 1u);
  EXPECT_EQ(windows->notified, 1);
  // Whoever says so is believed.
  host.tessel.Send(tessel::kProductClass, tessel::kAdvancedDisinfectionStarted);
  // Another message of the same class must not reach the user interface: the count of 2 is one
  // from the event and one from the message before.
  host.tessel.Send(tessel::kProductClass, tessel::kProductMigration);
  EXPECT_EQ(windows->notified, 2);
}

}  // namespace
}  // namespace bl
