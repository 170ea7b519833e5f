/*
 * Sends messages through the test environment's host and counts what reaches the handlers and how
 * many receivers stand with the host. The cases follow a subscription from its registration to its
 * end, and check the order of deciders, the stop and a refused target.
 */
#include "wud_platform/bl/message_dispatcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/tessel/messages.h"
#include "qon/exception.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using Message = tessel::Message;
using tessel::ReceiverKind;

constexpr std::uint32_t kClass = 0x5E550001;

TEST(MessageDispatcher, DeliversOnlyWhileSomebodyListens) {
  TestEnvironment host;
  int calls = 0;
  // Answers with an error code, which an ordinary handler may do without any effect on the
  // delivery.
  const auto count = [&](const Message&) { return ++calls, qon::eNotFound; };
  auto subscription = host.dispatcher->Subscribe(ReceiverKind::kOrdinary, MessageTarget::kBoth,
                                                 kClass, count, std::nullopt);
  host.tessel.Send(kClass, 1);
  EXPECT_EQ(calls, 2);  // one for each target
  subscription->UnsubscribeAll();
  EXPECT_EQ(host.tessel.CountReceivers(kClass), 0u);
  host.tessel.Send(kClass, 1);
  EXPECT_EQ(calls, 2);
  // The class was dropped with its last handler, so this one has to register it again, now on one
  // target instead of two.
  subscription = host.dispatcher->Subscribe(ReceiverKind::kOrdinary, MessageTarget::kRoot, kClass,
                                            count, std::nullopt);
  EXPECT_EQ(host.tessel.CountReceivers(kClass), 1u);
}

TEST(MessageDispatcher, StandsOnceForAClassWhoseListenersComeAndGo) {
  TestEnvironment host;
  int calls = 0;
  for (int i = 0; i < 3; ++i) {
    // Dies at the end of each round, and its handler is skipped from then on. The three messages
    // therefore make three calls; if the old handlers still heard them, it would be 1 + 2 + 3 = 6.
    // The list itself stays, so the host sees one receiver throughout.
    const auto listener = std::make_shared<int>();
    host.dispatcher->Subscribe(
        ReceiverKind::kOrdinary, MessageTarget::kRoot, kClass,
        [&](const Message&) { return ++calls, 0; }, std::weak_ptr<void>(listener));
    EXPECT_EQ(host.tessel.CountReceivers(kClass), 1u);
    host.tessel.Send(kClass, 1);
  }
  EXPECT_EQ(calls, 3);
}

TEST(MessageDispatcher, AsksDecidersUntilOneHandlesTheMessage) {
  const struct {
    std::vector<result_t> answers;
    result_t result;
    // In the first case 2 decides nothing and all three are asked. In the second, 1 ends the
    // delivery before the third. In the last, the error ends it before the 1 is reached.
    std::size_t calls;
  } cases[] = {{{0, 2, 0}, 0, 3}, {{0, 1, 0}, 1, 2}, {{qon::eNotFound, 1}, qon::eNotFound, 1}};
  for (const auto& c : cases) {
    TestEnvironment host;
    std::size_t calls = 0;
    for (const result_t answer : c.answers) {
      host.dispatcher->Subscribe(
          ReceiverKind::kDecider, MessageTarget::kRoot, kClass,
          [&calls, answer](const Message&) { return ++calls, answer; }, std::nullopt);
    }
    EXPECT_EQ(host.tessel.Send(kClass, 1), c.result);
    EXPECT_EQ(calls, c.calls);
  }
}

TEST(MessageDispatcher, DeliversOnlyTheEndAfterItsStop) {
  TestEnvironment host;
  int calls = 0;
  const auto count = [&](const Message&) { return ++calls, 0; };
  for (const std::uint32_t messageClass : {kClass, tessel::kLifeCycleClass}) {
    host.dispatcher->Subscribe(ReceiverKind::kOrdinary, MessageTarget::kRoot, messageClass, count,
                               std::nullopt);
  }
  host.dispatcher->Stop();
  host.tessel.Send(kClass, 1);
  // Has the same class as the message that still passes, so the class alone must not open the
  // gate.
  host.tessel.Send(tessel::kLifeCycleClass, tessel::kStartUp);
  EXPECT_EQ(calls, 0);
  host.tessel.Send(tessel::kLifeCycleClass, tessel::kDeinitialise);
  EXPECT_EQ(calls, 1);
}

TEST(MessageDispatcher, RefusesAnUnknownTarget) {
  TestEnvironment host;
  try {
    // The value 3 lies just beyond kBoth and reaches the default branch.
    host.dispatcher->Subscribe(
        ReceiverKind::kOrdinary, MessageTarget{3}, kClass, [](const Message&) { return 0; },
        std::nullopt);
    FAIL();
  } catch (const qon::InvalidArgumentException& e) {
    EXPECT_EQ(e.Message(), u"Invalid message type");
    EXPECT_EQ(e.Result(), qon::eInvalidArgument);
  }
}

}  // namespace
}  // namespace bl
