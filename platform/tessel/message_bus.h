// Delivers messages in the sender's thread. Receivers may come and go during a delivery: it goes on
// with those that stood there when it began.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <shared_mutex>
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
  std::shared_ptr<const List> Find(std::uint32_t messageClass) const;

  mutable std::shared_mutex m_lock;
  std::unordered_map<std::uint32_t, std::shared_ptr<const List>> m_lists;
  std::atomic<int> m_pauses{0};
  std::atomic<int> m_deliveries{0};
};

}  // namespace tessel
