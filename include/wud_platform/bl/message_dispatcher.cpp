/*
 * Stands between the host's message delivery and the module's handlers. A subscription picks one
 * receiver for each target and kind, which registers with the host when a message class gets its
 * first list and then passes each message on to that list. The holder that comes back disconnects
 * the handlers and lets the receivers drop classes that are left empty. All receivers share one
 * gate, so that a stop shuts them together; taking the registrations back from the host is a
 * separate step.
 */
#include "wud_platform/bl/message_dispatcher.h"

#include <map>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include <vector>

#include "platform/tessel/messages.h"
#include "qon/exception.h"
#include "wud_platform/bl/in_flight_gate.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/signal.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\message_dispatcher";

// Other answers than these count as 0: the answers 0, 2, 0 give 0 after three handlers, while 0,
// 1, 0 give 1 after two.
struct FirstDecision {
  static constexpr result_t kInitial = 0;
  static bool IsFinal(result_t answer) { return answer < 0 || answer == 1; }
  static result_t Neutral(result_t) { return 0; }
};

using Message = IMessageDispatcher::Message;

// The handlers of one message class on one target.
using HandlerList = Signal<result_t(const Message&), FirstDecision>;

// Stands on one target for one kind of handler, for every message class that has a handler.
class MessageReceiver final : public tessel::IMessageReceiver {
 public:
  MessageReceiver(tessel::Object* target, tessel::ReceiverKind kind,
                  std::shared_ptr<InFlightGate> gate)
      : m_target(target), m_kind(kind), m_gate(std::move(gate)) {}

  ~MessageReceiver() { Withdraw(); }

  Connection AddHandler(std::uint32_t messageClass, IMessageDispatcher::Handler handler,
                        const std::optional<std::weak_ptr<void>>& tracked) {
    // Held until the handler is connected. Otherwise two first handlers could both register the
    // class, or DropEmptyClasses could drop the list between its lookup and the connection.
    std::unique_lock lock(m_lock);
    // A list whose handlers have all gone still stands with the host, until it is dropped.
    if (!m_lists.contains(messageClass)) {
      // The list goes in before the host is asked, and Register takes it out again if that fails,
      // so that the next subscriber tries anew.
      m_lists.emplace(messageClass, std::make_shared<HandlerList>());
      Register(messageClass);
    }
    // The answer becomes 0, which is never final, so that an ordinary handler that answers with an
    // error does not keep the others from hearing the message.
    if (m_kind == tessel::ReceiverKind::kOrdinary) {
      handler = [ordinary = std::move(handler)](const Message& message) {
        return ordinary(message), 0;
      };
    }
    HandlerList& list = *m_lists[messageClass];
    return tracked ? list.Connect(*tracked, std::move(handler)) : list.Connect(std::move(handler));
  }

  // Empties the map under the lock but calls the host outside it. A message that arrives in
  // between finds no list and is answered with 0. A second call, such as the destructor's, has
  // nothing left to take back.
  void Withdraw() {
    std::unordered_map<std::uint32_t, std::shared_ptr<HandlerList>> ended;
    {
      std::unique_lock lock(m_lock);
      ended.swap(m_lists);
    }
    for (const auto& [messageClass, list] : ended) Unregister(messageClass);
  }

  // Keeps the lock while the host is told. A handler that is added at the same time either gets
  // into the list before it is looked at or registers the class again afterwards.
  void DropEmptyClasses() {
    std::unique_lock lock(m_lock);
    std::erase_if(m_lists, [this](const auto& entry) {
      if (!entry.second->IsEmpty()) return false;
      Unregister(entry.first);
      return true;
    });
  }

  result_t OnMessage(const Message& message) override {
    // This one must pass after the stop, too: it is what ends the module.
    if (message.messageClass == tessel::kLifeCycleClass &&
        message.messageId == tessel::kDeinitialise) {
      return Deliver(message);
    }
    // The delivery counts as in flight until the pass goes out of scope, and StopAndDrain waits
    // for that.
    InFlightGate::Pass pass(*m_gate);
    return pass ? Deliver(message) : 0;
  }

 private:
  result_t Deliver(const Message& message) {
    // Keeps the list alive if its class is dropped during the delivery. The handlers run without
    // the map's lock, so that one of them may subscribe or unsubscribe.
    std::shared_ptr<HandlerList> list;
    {
      std::shared_lock lock(m_lock);
      const auto found = m_lists.find(message.messageClass);
      if (found == m_lists.end()) return 0;
      list = found->second;
    }
    return (*list)(message);
  }

  // Needs m_lock held exclusively. Without the erase, the empty list would make the next
  // AddHandler take the class for registered.
  void Register(std::uint32_t messageClass) {
    tessel::IRoot* root = g_root;
    const auto ask = [&] { return root->RegisterReceiver(m_target, messageClass, m_kind, this); };
    if (!root || TryThreeTimes(ask) < 0) {
      m_lists.erase(messageClass);
      throw qon::RuntimeError(kSource, 152, u"Failed to register message handler");
    }
  }
  // On the way out: nothing may be thrown there.
  void Unregister(std::uint32_t messageClass) {
    tessel::IRoot* root = g_root;
    if (!root) return;
    qon::Guard(ModuleTracer().Get(),
               [&] { root->UnregisterReceiver(m_target, messageClass, m_kind, this); });
  }

  tessel::Object* const m_target;
  const tessel::ReceiverKind m_kind;
  const std::shared_ptr<InFlightGate> m_gate;
  std::shared_mutex m_lock;  // guards the map, not the lists
  std::unordered_map<std::uint32_t, std::shared_ptr<HandlerList>> m_lists;
};

class SubscriptionHolder final : public ISubscriptionHolder {
 public:
  void Add(std::shared_ptr<MessageReceiver> receiver, Connection connection) {
    m_entries.push_back({std::move(receiver), std::move(connection)});
  }

  void UnsubscribeAll() override {
    for (const Entry& entry : m_entries) {
      // Disconnecting comes first, as the receiver drops a class only once its list is empty. A
      // list that still serves other subscriptions stays.
      entry.connection.disconnect();
      entry.receiver->DropEmptyClasses();
    }
    m_entries.clear();
  }

 private:
  struct Entry {
    std::shared_ptr<MessageReceiver> receiver;
    Connection connection;
  };
  std::vector<Entry> m_entries;
};

class MessageDispatcher final : public IMessageDispatcher {
 public:
  explicit MessageDispatcher(tessel::Object* messageSource) : m_messageSource(messageSource) {}

  std::shared_ptr<ISubscriptionHolder> Subscribe(
      ReceiverKind kind, MessageTarget target, std::uint32_t messageClass, Handler handler,
      std::optional<std::weak_ptr<void>> tracked) override {
    std::vector<tessel::Object*> targets;
    // The root is registered as a null object. A value outside the enumeration, which a cast can
    // make, is refused before anything is registered.
    switch (target) {
      case MessageTarget::kRoot:
        targets = {nullptr};
        break;
      case MessageTarget::kMessageSource:
        targets = {m_messageSource};
        break;
      case MessageTarget::kBoth:
        targets = {nullptr, m_messageSource};
        break;
      default:
        throw qon::InvalidArgumentException(kSource, 298, qon::eInvalidArgument,
                                            u"Invalid message type");
    }
    auto holder = std::make_shared<SubscriptionHolder>();
    try {
      for (tessel::Object* object : targets) {
        auto receiver = Receiver(object, kind);
        // The handler is copied, not moved, as with kBoth the second target needs it too.
        auto connection = receiver->AddHandler(messageClass, handler, tracked);
        holder->Add(std::move(receiver), std::move(connection));
      }
    } catch (...) {
      // Nobody else could take away what is connected already.
      holder->UnsubscribeAll();
      throw;
    }
    return holder;
  }

  result_t Stop() override {
    m_gate->StopAndDrain();
    return 0;
  }

  void Withdraw() override {
    std::scoped_lock lock(m_lock);
    for (const auto& [target, receiver] : m_receivers) receiver->Withdraw();
  }

 private:
  // The kind is part of the key, so that ordinary handlers and deciders on one target have
  // separate receivers and separate lists.
  std::shared_ptr<MessageReceiver> Receiver(tessel::Object* target, ReceiverKind kind) {
    std::scoped_lock lock(m_lock);
    auto& receiver = m_receivers[{target, kind}];
    if (!receiver) receiver = std::make_shared<MessageReceiver>(target, kind, m_gate);
    return receiver;
  }

  tessel::Object* const m_messageSource;
  const std::shared_ptr<InFlightGate> m_gate = std::make_shared<InFlightGate>();
  std::mutex m_lock;
  std::map<std::pair<tessel::Object*, ReceiverKind>, std::shared_ptr<MessageReceiver>> m_receivers;
};

}  // namespace

std::shared_ptr<IMessageDispatcher> CreateMessageDispatcher(tessel::Object* messageSource) {
  return std::make_shared<MessageDispatcher>(messageSource);
}

}  // namespace bl
