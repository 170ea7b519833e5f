#include "platform/tessel/message_bus.h"

#include <algorithm>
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

std::atomic<int>& MessageBus::Deliveries::OfThisThread() {
  static std::atomic<std::size_t> threads{0};
  thread_local const std::size_t place = threads++ % std::tuple_size_v<decltype(m_places)>;
  return m_places[place].count;
}

bool MessageBus::Deliveries::AreNone() const {
  return std::all_of(m_places.begin(), m_places.end(),
                     [](const Place& place) { return place.count == 0; });
}

result_t MessageBus::Deliver(const Message& message) {
  const auto leave = [](std::atomic<int>* count) { --*count; };
  std::atomic<int>& count = m_deliveries.OfThisThread();
  ++count;
  const std::unique_ptr<std::atomic<int>, decltype(leave)> delivery(&count, leave);
  if (m_pauses != 0) return 0;
  const Table& table = *m_table.load();
  const auto found = table.find(message.messageClass);
  if (found == table.end()) return 0;
  const List& list = *found->second;
  for (const Registration& one : list) {
    if (one.receiver && one.kind == ReceiverKind::kOrdinary) one.receiver->OnMessage(message);
  }
  const result_t decision = AskDeciders(list, message);
  const result_t answer = AskObjects(list, message);
  return decision != 0 ? decision : answer;
}

void MessageBus::Replace(std::unique_ptr<const Table> table) {
  m_oldTables.emplace_back(m_table.exchange(table.release()));
  if (m_deliveries.AreNone()) m_oldTables.clear();
}

void MessageBus::Add(std::uint32_t messageClass, const Registration& registration) {
  std::scoped_lock lock(m_lock);
  auto table = std::make_unique<Table>(*m_table.load());
  auto& list = (*table)[messageClass];
  auto changed = list ? std::make_shared<List>(*list) : std::make_shared<List>();
  changed->push_back(registration);
  list = std::move(changed);
  Replace(std::move(table));
}

result_t MessageBus::Remove(std::uint32_t messageClass, const Registration& registration) {
  std::scoped_lock lock(m_lock);
  auto table = std::make_unique<Table>(*m_table.load());
  const auto entry = table->find(messageClass);
  if (entry == table->end()) return qon::eNotFound;
  auto changed = std::make_shared<List>(*entry->second);
  const auto found = std::find(changed->begin(), changed->end(), registration);
  if (found == changed->end()) return qon::eNotFound;
  changed->erase(found);
  if (changed->empty()) {
    table->erase(entry);
  } else {
    entry->second = std::move(changed);
  }
  Replace(std::move(table));
  return 0;
}

std::size_t MessageBus::Count(std::uint32_t messageClass) const {
  std::scoped_lock lock(m_lock);
  const Table& table = *m_table.load();
  const auto found = table.find(messageClass);
  return found == table.end() ? 0 : found->second->size();
}

MessageBus::Pause::Pause(MessageBus& bus) : m_bus(bus) {
  ++m_bus.m_pauses;
  while (!m_bus.m_deliveries.AreNone()) std::this_thread::yield();
}

}  // namespace tessel
