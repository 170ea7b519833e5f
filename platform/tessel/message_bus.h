// Delivers messages in the sender's thread. Receivers may come and go during a delivery: it goes on
// with those that stood there when it began.
//
// Most messages have no receiver, and many threads send at once. So a delivery takes no lock: it
// reads an unchangeable table. Whoever changes the table puts a new one in its place; old ones go
// when no delivery is on its way.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "platform/tessel/root.h"

namespace tessel {

class MessageBus {
 public:
  // Who receives a class of messages: a receiver or an object itself.
  struct Registration {
    Object* target;
    ReceiverKind kind;
    IMessageReceiver* receiver;
    Object* object;
    friend bool operator==(const Registration&, const Registration&) = default;
  };

  MessageBus() = default;
  ~MessageBus() { delete m_table.load(); }
  MessageBus(const MessageBus&) = delete;

  result_t Deliver(const Message& message);

  void Add(std::uint32_t messageClass, const Registration& registration);
  // "Not found" when there is no such registration.
  result_t Remove(std::uint32_t messageClass, const Registration& registration);
  std::size_t Count(std::uint32_t messageClass) const;

  // While somebody who received messages is destroyed, nothing is delivered.
  class Pause {
   public:
    // Waits for the deliveries that are on their way.
    explicit Pause(MessageBus& bus);
    ~Pause() { --m_bus.m_pauses; }

   private:
    MessageBus& m_bus;
  };

 private:
  using List = std::vector<Registration>;
  using Table = std::unordered_map<std::uint32_t, std::shared_ptr<const List>>;

  // Counts deliveries; each thread has a place of its own, as far as they reach.
  class Deliveries {
   public:
    std::atomic<int>& OfThisThread();
    bool AreNone() const;

   private:
    struct alignas(64) Place {
      std::atomic<int> count{0};
    };
    std::array<Place, 16> m_places;
  };

  // With the lock held.
  void Replace(std::unique_ptr<const Table> table);

  Deliveries m_deliveries;
  std::atomic<const Table*> m_table{new Table};
  std::atomic<int> m_pauses{0};
  mutable std::mutex m_lock;  // for changes
  std::vector<std::unique_ptr<const Table>> m_oldTables;
};

}  // namespace tessel
