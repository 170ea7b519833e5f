#include "platform/tessel/message_bus.h"

#include <algorithm>
#include <mutex>
#include <thread>

namespace tessel {
namespace {

using Registration = MessageBus::Registration;
using Position = std::vector<Registration>::const_iterator;

bool IsDecision(result_t answer) { return answer < 0 || answer == 1; }

result_t AskDeciders(const std::vector<Registration>& list, const Message& message) {
  for (const Registration& one : list) {
    if (!one.receiver || one.kind != ReceiverKind::kDecider) continue;
    const result_t answer = one.receiver->OnMessage(message);
    if (IsDecision(answer)) return answer;
  }
  return 0;
}

// An object that stands on several targets gets a message once.
result_t AskObjects(const std::vector<Registration>& list, const Message& message) {
  result_t result = 0;
  for (Position one = list.begin(); one != list.end(); ++one) {
    const auto isSame = [one](const Registration& other) { return other.object == one->object; };
    if (!one->object || std::find_if(list.begin(), one, isSame) != one) continue;
    const result_t answer = one->object->MsgReceive(message);
    if (result == 0) result = answer;
  }
  return result;
}

}  // namespace

result_t MessageBus::Deliver(const Message& message) {
  const auto leave = [](std::atomic<int>* count) { --*count; };
  ++m_deliveries;
  const std::unique_ptr<std::atomic<int>, decltype(leave)> delivery(&m_deliveries, leave);
  const auto list = m_pauses ? nullptr : Find(message.messageClass);
  if (!list) return 0;
  for (const Registration& one : *list) {
    if (one.receiver && one.kind == ReceiverKind::kOrdinary) one.receiver->OnMessage(message);
  }
  const result_t decision = AskDeciders(*list, message);
  const result_t answer = AskObjects(*list, message);
  return decision != 0 ? decision : answer;
}

void MessageBus::Add(std::uint32_t messageClass, const Registration& registration) {
  std::unique_lock lock(m_lock);
  auto& list = m_lists[messageClass];
  auto changed = list ? std::make_shared<List>(*list) : std::make_shared<List>();
  changed->push_back(registration);
  list = std::move(changed);
}

result_t MessageBus::Remove(std::uint32_t messageClass, const Registration& registration) {
  std::unique_lock lock(m_lock);
  const auto entry = m_lists.find(messageClass);
  if (entry == m_lists.end()) return qon::eNotFound;
  auto changed = std::make_shared<List>(*entry->second);
  const auto found = std::find(changed->begin(), changed->end(), registration);
  if (found == changed->end()) return qon::eNotFound;
  changed->erase(found);
  if (changed->empty()) {
    m_lists.erase(entry);
  } else {
    entry->second = std::move(changed);
  }
  return 0;
}

std::size_t MessageBus::Count(std::uint32_t messageClass) const {
  const auto list = Find(messageClass);
  return list ? list->size() : 0;
}

std::shared_ptr<const MessageBus::List> MessageBus::Find(std::uint32_t messageClass) const {
  std::shared_lock lock(m_lock);
  const auto found = m_lists.find(messageClass);
  return found == m_lists.end() ? nullptr : found->second;
}

MessageBus::Pause::Pause(MessageBus& bus) : m_bus(bus) {
  ++m_bus.m_pauses;
  while (m_bus.m_deliveries != 0) std::this_thread::yield();
}

}  // namespace tessel
