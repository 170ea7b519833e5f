/*
 * Checks who receives a message, in what order and with what result, by sending through
 * fake::Tessel and counting calls. Receiver runs the action it is given, Core gives a fixed
 * answer, and both count. The first three tests use one thread; the last sends from three while
 * objects come and go.
 */
#include <functional>

#include "platform/tessel/messages.h"
#include "platform/testing/tessel.h"

namespace tessel {
namespace {

constexpr std::uint32_t kClass = 0x2937151D;

struct Receiver : IMessageReceiver {
  explicit Receiver(std::function<result_t(const Message&)> action)
      : onMessage(std::move(action)) {}
  // Counts before the action runs, so a call counts whatever the action returns.
  result_t OnMessage(const Message& message) override { return ++calls, onMessage(message); }
  std::function<result_t(const Message&)> onMessage;
  int calls = 0;
};

struct Core : Object {
  result_t MsgReceive(const Message&) override { return ++calls, answer; }
  // Differs from the 1 and 2 of the deciders below, so a result shows who gave it.
  result_t answer = 3;
  int calls = 0;
};

// An ordinary receiver's result isn't the sender's: the first test expects 1 although `ordinary`
// returns this error.
result_t Ignore(const Message&) { return qon::eAccessDenied; }

TEST(MessageBus, DecidersAreAskedUntilOneAnswers) {
  fake::Tessel tessel;
  IRoot& root = tessel.Root();
  Object source;
  Receiver ordinary(Ignore), passes([](const Message&) { return 2; }),
      decides([](const Message&) { return 1; }), late(Ignore);
  Core core;
  const std::uint32_t classes[] = {kClass};
  // A decider's 2 passes the question on and 1 settles it, so `late`, registered after `decides`,
  // isn't asked.
  root.RegisterReceiver(&source, kClass, ReceiverKind::kDecider, &passes);
  root.RegisterReceiver(nullptr, kClass, ReceiverKind::kDecider, &decides);
  root.RegisterReceiver(nullptr, kClass, ReceiverKind::kDecider, &late);
  root.RegisterReceiver(&source, kClass, ReceiverKind::kOrdinary, &ordinary);
  root.RegisterObject(nullptr, classes, &core);
  root.RegisterObject(&source, classes, &core);

  EXPECT_EQ(tessel.Send(kClass, 1), 1);
  EXPECT_EQ(ordinary.calls, 1);
  EXPECT_EQ(passes.calls, 1);
  EXPECT_EQ(late.calls, 0);
  // The core is called although a decider has settled the answer, and once although it is
  // registered twice.
  EXPECT_EQ(core.calls, 1);

  root.UnregisterReceiver(nullptr, kClass, ReceiverKind::kDecider, &decides);
  root.UnregisterReceiver(nullptr, kClass, ReceiverKind::kDecider, &late);
  EXPECT_EQ(tessel.Send(kClass, 2), 3);  // the core's answer
  EXPECT_EQ(root.UnregisterReceiver(nullptr, kClass, ReceiverKind::kDecider, &late),
            qon::eNotFound);
}

TEST(MessageBus, ReceiversMayLeaveDuringADelivery) {
  fake::Tessel tessel;
  IRoot& root = tessel.Root();
  Receiver second(Ignore);
  Receiver first([&](const Message&) {
    return root.UnregisterReceiver(nullptr, kClass, ReceiverKind::kOrdinary, &second);
  });
  root.RegisterReceiver(nullptr, kClass, ReceiverKind::kOrdinary, &first);
  root.RegisterReceiver(nullptr, kClass, ReceiverKind::kOrdinary, &second);
  tessel.Send(kClass, 1);
  tessel.Send(kClass, 1);
  // The first send still reaches `second`, which `first` has just removed; the next one doesn't.
  EXPECT_EQ(second.calls, 1);
}

TEST(MessageBus, RemembersMessagesAsTheyWereSent) {
  fake::Tessel tessel;
  Receiver expands([](const Message& message) {
    **std::get_if<std::u16string*>(&message.buffer) = u"C:\\Data";
    return 0;
  });
  tessel.Root().RegisterReceiver(nullptr, kClass, ReceiverKind::kOrdinary, &expands);
  std::u16string text = u"%Data%";
  tessel.Send(kClass, 7, &text);
  tessel.Send(kLifeCycleClass, 8);
  EXPECT_EQ(text, u"C:\\Data");
  ASSERT_EQ(tessel.Messages().size(), 2u);
  // The remembered text must be a copy from before the receivers ran, as `text` itself has changed
  // by now.
  EXPECT_EQ(tessel.Messages(kClass).at(0).data, qon::variant_t(u"%Data%"));
}

// Whoever destroys an object that receives messages must not pull it away from under a sender.
TEST(MessageBusThreads, NothingReachesAnObjectThatIsDestroyed) {
  struct Plugin : Object {
    explicit Plugin(IRoot& tesselRoot) : root(tesselRoot) {
      root.RegisterObject(nullptr, classes, this);
    }
    ~Plugin() override { root.UnregisterObject(nullptr, classes, this); }
    result_t MsgReceive(const Message&) override { return ++calls, 0; }

    const std::uint32_t classes[1] = {kClass};
    IRoot& root;
    // Three senders may raise it at once.
    std::atomic<int> calls{0};
  };
  fake::Tessel tessel;
  tessel.Remember(false);
  std::atomic<bool> stop{false};
  // Declared after `tessel` and `stop`, so the threads are joined before those two go.
  std::vector<std::jthread> senders;
  for (int i = 0; i < 3; ++i) {
    senders.emplace_back([&] {
      while (!stop) tessel.Send(kClass, 1);
    });
  }
  for (int i = 0; i < 200; ++i) {
    tessel.Destroy(std::make_unique<Plugin>(tessel.Root()));
  }
  // The loops watch nothing but this flag; without it the joins would never end.
  stop = true;
}

}  // namespace
}  // namespace tessel
