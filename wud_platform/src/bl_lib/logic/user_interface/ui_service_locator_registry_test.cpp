/*
 * Drives the registry through its public calls, with a fake machine that says which sessions are
 * active and user interfaces whose answer each test chooses. A question travels from the registry
 * into GetService() of the fake interface, and the result decides whether the session is counted,
 * passed over or forgotten. Events and the forgetting of lost locators happen in background tasks,
 * so a test calls core.WaitForTasks() before it looks at their outcome.
 */
#include "ui_service_locator_registry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "platform/qon/system_info.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using Interfaces = IUIServiceLocator::Interfaces;

constexpr qon::InterfaceId kQuestion = 0x12345678;
constexpr result_t kProcessGone = qon::Code(0x80020005);

// The services of one user interface: itself, or the failure that a test gives it.
struct UserInterface final : qon::Object<qon::IServiceLocator> {
  explicit UserInterface(result_t failure = qon::sOk) : answer([failure] { return failure; }) {}
  explicit UserInterface(std::function<result_t()> a) : answer(std::move(a)) {}

  result_t GetService(qon::InterfaceId, qon::ClassId, void** out) override {
    // Every non-zero result goes back at once and leaves out unset, so a success code such as
    // sFalse yields no object either.
    if (const result_t failure = answer()) return failure;
    return QueryInterface(qon::IObject::iid, out);
  }

  std::function<result_t()> answer;
};

struct Listener final : qon::Object<IUIServiceLocatorEvents> {
  result_t OnServiceLocatorRegistered(std::uint64_t session) override {
    return sessions.push_back(session), qon::sOk;
  }
  // Filled by background tasks without a lock, so it is read only after core.WaitForTasks().
  std::vector<std::uint64_t> sessions;
};

class UIServiceLocatorRegistryTest : public ::testing::Test {
 protected:
  // Sessions 1, 2 and 3 are active unless a test sets others. A test that registers session 7
  // thereby has a locator without an active session.
  UIServiceLocatorRegistryTest() { SetActiveSessions({1, 2, 3}); }

  void SetActiveSessions(std::initializer_list<std::uint32_t> ids) {
    machine->sessions.clear();
    for (const std::uint32_t id : ids) machine->sessions.push_back({.id = id});
  }
  template <class... Answer>
  qon::objptr_t<UserInterface> Register(std::uint64_t session, Answer... answer) {
    auto gui = qon::MakeObject<UserInterface>(answer...);
    EXPECT_EQ(registry->RegisterServiceLocator(session, gui.Get()), qon::sOk);
    return gui;
  }
  result_t AskSession(std::uint64_t session) {
    qon::objptr_t<qon::IObject> found;
    return registry->GetSessionInterface(session, kQuestion, 0, found.RefVoid());
  }
  bool IsRegistered(std::uint64_t session) {
    qon::objptr_t<qon::IServiceLocator> locator;
    return qon::QON_SUCCEEDED(registry->GetServiceLocator(session, locator.Ref()));
  }

  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<UIServiceLocatorRegistry> registry =
      MakeLogic<UIServiceLocatorRegistry>(core.Environment());
};

using UIServiceLocatorRegistryThreads = UIServiceLocatorRegistryTest;

TEST_F(UIServiceLocatorRegistryThreads, SessionThatHangsHoldsUpNeitherTheOthersNorTheStop) {
  // Each promise serves one call: a second question to session 2 would throw at set_value().
  std::promise<void> asked, released;
  Register(1);
  Register(2, [&] {
    asked.set_value();
    released.get_future().wait();
    return qon::sOk;
  });
  Register(3);
  auto hanging = std::async(std::launch::async, [&] { return AskSession(2); });
  // From here on the call is known to be inside session 2, so the next questions really run beside
  // it.
  asked.get_future().wait();

  EXPECT_EQ(AskSession(1), qon::sOk);
  EXPECT_EQ(AskSession(3), qon::sOk);
  // Registering needs the component's lock, so this would block if the hanging call held it.
  Register(4);
  core.Signals().OnStop();
  EXPECT_EQ(AskSession(1), qon::eNotFound);

  // The answer would be sOk, but it is let go only below, so the caller has given up waiting.
  EXPECT_EQ(hanging.get(), qon::eTimeout);
  released.set_value();
  core.WaitForTasks();
}

TEST_F(UIServiceLocatorRegistryTest, KeepsTheLatestLocatorOfASession) {
  const auto listener = qon::MakeObject<Listener>();
  registry->Subscribe(listener.Get());
  Register(1);
  core.WaitForTasks();
  // The second registration replaces the first and is announced as well, hence the two events for
  // session 1. One UnregisterServiceLocator() then empties the session, and the next finds
  // nothing.
  const auto latest = Register(1);
  core.WaitForTasks();
  EXPECT_THAT(listener->sessions, ElementsAre(1, 1));
  registry->Unsubscribe(listener.Get());
  qon::objptr_t<qon::IServiceLocator> found;
  EXPECT_TRUE(qon::QON_SUCCEEDED(registry->GetServiceLocator(1, found.Ref())));
  EXPECT_EQ(found, latest);
  EXPECT_EQ(registry->UnregisterServiceLocator(1), qon::sOk);
  EXPECT_EQ(registry->UnregisterServiceLocator(1), qon::eNotFound);
  EXPECT_EQ(AskSession(1), qon::eNotFound);

  // A null locator is accepted, but the session then counts as one without an interface.
  EXPECT_EQ(registry->RegisterServiceLocator(2, nullptr), qon::sOk);
  EXPECT_EQ(AskSession(2), qon::eNotFound);
  Interfaces interfaces;
  EXPECT_EQ(registry->GetAllSessionsInterfaces(kQuestion, 0, interfaces), qon::eNotFound);

  core.lifeCycle->isStopping = true;
  EXPECT_EQ(registry->RegisterServiceLocator(3, latest.Get()), qon::eInvalidState);
  EXPECT_FALSE(IsRegistered(3));
}

TEST_F(UIServiceLocatorRegistryTest, KeepsNoLocatorThatComesDuringTheStop) {
  const auto late = Register(1);
  core.Signals().OnStop();  // the life cycle does not say yet that the product stops
  EXPECT_EQ(registry->RegisterServiceLocator(2, late.Get()), qon::eInvalidState);
  EXPECT_FALSE(IsRegistered(2));
}

TEST_F(UIServiceLocatorRegistryTest, KnowsTheActiveSessions) {
  IUIServiceLocator::Locators locators;
  const auto third = Register(3), first = Register(1);
  Register(7);
  // The result follows the session numbers, not the order of registration: 3, 1 and 7 are
  // registered and 1, 2 and 3 active, which gives 1 and then 3.
  EXPECT_EQ(registry->GetActiveSessionsServiceLocators(locators), qon::sOk);
  EXPECT_THAT(locators, ElementsAre(first, third));

  SetActiveSessions({2});
  EXPECT_EQ(registry->GetActiveSessionsServiceLocators(locators), qon::eNotFound);
  SetActiveSessions({});
  EXPECT_EQ(registry->GetActiveSessionsServiceLocators(locators), qon::eNotFound);
  // Without the system information nobody can tell which sessions are active. That failure itself
  // is returned, and not eNotFound as for an empty list.
  core.Remove<qon::ISystemInfo>();
  Interfaces interfaces;
  EXPECT_EQ(registry->GetActiveSessionsInterfaces(kQuestion, 0, interfaces), qon::eNoInterface);
  EXPECT_THAT(core.tracer->Text(),
              HasSubstr("300 bl\t[UIServiceLocatorRegistry]\tThere is an error while obtaining "
                        "active services for iid: {iid:0x12345678} error : 0x80000001 ("));
}

TEST_F(UIServiceLocatorRegistryTest, PassesOverUserInterfacesThatLackTheServiceOrFail) {
  const auto first = Register(1);
  Register(2, qon::eNotFound);
  const auto third = Register(3);
  Register(4, qon::sFalse);  // says yes and hands nothing over
  SetActiveSessions({1, 2, 3, 4});
  Interfaces interfaces;
  EXPECT_EQ(registry->GetActiveSessionsInterfaces(kQuestion, 0, interfaces), qon::sOk);
  EXPECT_THAT(interfaces, ElementsAre(qon::objptr_t<qon::IObject>(first.Get()),
                                      qon::objptr_t<qon::IObject>(third.Get())));

  interfaces.clear();
  EXPECT_EQ(registry->GetAllSessionsInterfaces(kQuestion, 0, interfaces), qon::sOk);
  EXPECT_EQ(interfaces.size(), 2u);
  core.WaitForTasks();
  // A plain eNotFound says only that the service is lacking, so the locator stays.
  EXPECT_TRUE(IsRegistered(2));

  for (const std::uint32_t session : {2, 4}) {
    SetActiveSessions({session});
    EXPECT_EQ(registry->GetActiveSessionsInterfaces(kQuestion, 0, interfaces), qon::eNotFound);
    EXPECT_EQ(AskSession(session), qon::eNotFound);
  }
}

TEST_F(UIServiceLocatorRegistryTest, ForgetsSessionsWhoseProcessIsGone) {
  // Both codes count as a lost process. Each of the three ways to ask must notice it, so session 2
  // is registered anew before each.
  for (const result_t gone : {kProcessGone, qon::Code(0x00020005)}) {
    Register(1);
    Register(2, gone);
    Register(3);
    Interfaces interfaces;
    EXPECT_EQ(registry->GetAllSessionsInterfaces(kQuestion, 0, interfaces), qon::sOk);
    EXPECT_EQ(interfaces.size(), 2u);
    core.WaitForTasks();
    EXPECT_FALSE(IsRegistered(2));

    Register(2, gone);
    EXPECT_EQ(registry->GetActiveSessionsInterfaces(kQuestion, 0, interfaces), qon::sOk);
    core.WaitForTasks();
    EXPECT_FALSE(IsRegistered(2));

    Register(2, gone);
    EXPECT_EQ(AskSession(2), qon::eNotFound);
    core.WaitForTasks();
    EXPECT_FALSE(IsRegistered(2));
    EXPECT_TRUE(IsRegistered(1) && IsRegistered(3));
  }
}

TEST_F(UIServiceLocatorRegistryTest, KeepsALocatorThatTookThePlaceOfALostOne) {
  // The new process is there before the old one's failure is known.
  Register(1, [this] {
    // Runs while the registry is still asking the old locator. The failure that follows must
    // remove that locator and not whatever session 1 holds by then.
    Register(1);
    return kProcessGone;
  });
  EXPECT_EQ(AskSession(1), qon::eNotFound);
  core.WaitForTasks();
  EXPECT_TRUE(IsRegistered(1));
}

}  // namespace
}  // namespace bl
