// Hands out items one at a time and in their order, whichever threads add them. No lock is held
// then, and whoever is handed an item may add others. A thread that finds another one delivering
// leaves its items to it.
#pragma once

#include <list>
#include <mutex>
#include <utility>

#include "wud_platform/bl/signal.h"

namespace bl {

template <class Item>
class DeliveryQueue {
 public:
  void Add(Item item) {
    std::scoped_lock lock(m_lock);
    m_items.push_back(std::move(item));
  }

  // A delivery that throws is traced, and the next one follows.
  template <class Deliver>
  void DeliverAll(Deliver deliver) {
    {
      std::scoped_lock lock(m_lock);
      if (std::exchange(m_isDelivering, true)) return;
    }
    for (;;) {
      const std::list<Item> next = TakeNext();
      if (next.empty()) return;
      try {
        deliver(next.front());
      } catch (...) {
        ManageHandlerException();
      }
    }
  }

 private:
  // One or none. To move it might need memory, and without any the others would wait for ever.
  std::list<Item> TakeNext() {
    std::list<Item> next;
    std::scoped_lock lock(m_lock);
    m_isDelivering = !m_items.empty();
    if (m_isDelivering) next.splice(next.end(), m_items, m_items.begin());
    return next;
  }

  std::mutex m_lock;
  std::list<Item> m_items;
  bool m_isDelivering = false;
};

}  // namespace bl
