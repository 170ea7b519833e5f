// Hands out items one at a time and in their order, whichever threads add them. No lock is held
// then, and whoever is handed an item may add others. A thread that finds another one delivering
// leaves its items to it.
#pragma once

#include <deque>
#include <mutex>
#include <optional>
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
    while (const std::optional<Item> item = Next()) {
      try {
        deliver(*item);
      } catch (...) {
        ManageHandlerException();
      }
    }
  }

 private:
  std::optional<Item> Next() {
    std::scoped_lock lock(m_lock);
    if (m_items.empty()) {
      m_isDelivering = false;
      return std::nullopt;
    }
    std::optional<Item> item(std::move(m_items.front()));
    m_items.pop_front();
    return item;
  }

  std::mutex m_lock;
  std::deque<Item> m_items;
  bool m_isDelivering = false;
};

}  // namespace bl
