/*
 * Tests the fake host's settings, system information and secure storage through the qon interfaces
 * that GetInterface finds on the host's locator. host.Get reaches the fake behind an interface, to
 * set it up or to look inside. Each test makes its own Host. In the settings test the order
 * matters: the hook and the listeners are in place before the first write, and the later
 * expectations count on the earlier writes.
 */
#include <gmock/gmock.h>

#include "platform/qon/service_hooks.h"
#include "platform/qon/system_info.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/testing/settings.h"
#include "qon/exception.h"
#include "qon/record.h"

namespace fake {
namespace {

using qon::GetInterface;
using qon::objptr_t;
using testing::ElementsAre;

// The record that both "keyboard" and "mouse" are given, so a listener can read hotfix whichever
// service changed.
struct KeyboardSettings {
  static constexpr qon::SerialId serid = 0x0E570021;
  bool isVirtual = false;
  std::uint32_t hotfix = 0;
  QON_FIELDS(KeyboardSettings, isVirtual, hotfix)
};
QON_RECORD(KeyboardSettings)

class Hook final : public qon::Object<qon::IServiceSettingsSink> {
 public:
  // Changes the record in place. The 7 then turns up in what the listeners are told, which shows
  // that the hook ran before them.
  qon::result_t OnConfigureService(const std::string&, qon::anyptr_t& settings) override {
    settings.As<KeyboardSettings>()->hotfix = 7;
    return qon::sOk;
  }
};

class Listener final : public qon::Object<qon::ISettingsEventsSink> {
 public:
  qon::result_t OnSettingsChanged(const std::string& service,
                                  const qon::anyptr_t& settings) override {
    changes.push_back(service + ' ' + std::to_string(settings.As<KeyboardSettings>()->hotfix));
    return qon::sOk;
  }
  std::vector<std::string> changes;
};

TEST(Settings, PassTheHookAndReachThoseWhoListen) {
  Host host;
  const auto hook = qon::MakeObject<Hook>();
  GetInterface<qon::IServiceSettingsHook>(host.Locator())->Register(hook.Get());
  const auto ofKeyboard = qon::MakeObject<Listener>();
  const auto ofAll = qon::MakeObject<Listener>();
  const auto events = GetInterface<qon::ISettingsEvents>(host.Locator());
  events->Subscribe("keyboard", ofKeyboard.Get());
  events->Subscribe(ofAll.Get());

  const auto settings = GetInterface<qon::ISettingsManager>(host.Locator());
  qon::anyptr_t read;
  EXPECT_EQ(settings->GetServiceSettings(u"keyboard", read),
            qon::ISettingsManager::eSettingsNotFound);
  const qon::anyptr_t written(KeyboardSettings{true});
  EXPECT_EQ(settings->SetServiceSettings(u"keyboard", written), qon::sOk);
  EXPECT_EQ(settings->SetServiceSettings(u"mouse", written), qon::sOk);
  EXPECT_EQ(written.As<KeyboardSettings>()->hotfix, 0u);  // the host works on a copy

  EXPECT_EQ(settings->GetServiceSettings(u"keyboard", read), qon::sOk);
  read.As<KeyboardSettings>()->isVirtual = false;  // and gives copies away
  EXPECT_TRUE(host.Get<Settings>().Get(u"keyboard").As<KeyboardSettings>()->isVirtual);
  EXPECT_THAT(ofKeyboard->changes, ElementsAre("keyboard 7"));
  EXPECT_THAT(ofAll->changes, ElementsAre("keyboard 7", "mouse 7"));
  // Reads are not logged, so the two writes are the whole log.
  EXPECT_THAT(host.calls->Take(),
              ElementsAre("SetServiceSettings keyboard", "SetServiceSettings mouse"));

  host.Get<Settings>().Refuse(u"mouse", qon::eAccessDenied);
  // The refusal comes back before hooks and listeners run, so ofAll still has two changes at the
  // end.
  EXPECT_EQ(settings->SetServiceSettings(u"mouse", written), qon::eAccessDenied);
  events->Unsubscribe(ofAll.Get());
  events->Unsubscribe(ofKeyboard.Get());
  // Set tells its sinks before it returns: one still subscribed would have a third change by the
  // next line.
  host.Get<Settings>().Set(u"keyboard", written);
  EXPECT_EQ(ofAll->changes.size(), 2u);
}

TEST(SystemInfo, ListsTheActiveSessionsOfTheMachine) {
  Machine machine;
  Host host;
  // Session 1 must be left out for its state. Session 4 names no state and rests on the default
  // being active.
  machine->sessions = {{.id = 1, .state = windows::WTSDisconnected}, {.id = 4, .logonTime = 99}};
  std::vector<qon::SessionRecord> sessions;
  GetInterface<qon::ISystemInfo>(host.Locator())->GetActiveSessions(sessions);
  ASSERT_EQ(sessions.size(), 1u);
  EXPECT_EQ(sessions[0].sessionId, 4u);
  EXPECT_EQ(sessions[0].logonTime, 99u);
}

TEST(SecureStorage, KeepsItemsOfTheirSize) {
  Host host;
  const auto storage = GetInterface<qon::ISecureStorage>(host.Locator());
  std::uint8_t item[4] = {1, 2, 3, 4};
  EXPECT_EQ(storage->ReadItem(2, item), qon::eNotFound);
  EXPECT_EQ(storage->WriteItem(2, item), qon::sOk);
  std::uint8_t read[4] = {};
  EXPECT_EQ(storage->ReadItem(2, read), qon::sOk);
  EXPECT_THAT(read, ElementsAre(1, 2, 3, 4));
  // The item has four bytes and the buffer two: another size is an error, not a partial read.
  EXPECT_EQ(storage->ReadItem(2, std::span(read).first(2)), qon::eInvalidSize);
}

}  // namespace
}  // namespace fake
