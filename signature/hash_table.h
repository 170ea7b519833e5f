// Finds one of many elements by its key: open addressing, never more than half full. Elements are
// small values (a pointer, a view); a default one marks a free slot.
#pragma once

#include <functional>

#include "signature/memory.h"

namespace navt {

template <class T, auto KeyOf>
class HashTable {
 public:
  using Key = decltype(KeyOf(T{}));

  bool IsEmpty() const { return m_count == 0; }
  void Clear() {
    m_slots.clear();
    m_count = 0;
  }

  // A default element when there is none with this key.
  T Find(const Key& key) const { return m_slots.empty() ? T{} : m_slots[SlotOf(key)]; }

  // False when the key is taken.
  bool Insert(T element) {
    if (m_count * 2 >= m_slots.size()) Grow();
    T& slot = m_slots[SlotOf(KeyOf(element))];
    if (IsUsed(slot)) return false;
    slot = element;
    ++m_count;
    return true;
  }

 private:
  static bool IsUsed(const T& element) {
    if constexpr (std::is_pointer_v<T>) {
      return element != nullptr;
    } else {
      return element.data() != nullptr;
    }
  }

  std::size_t SlotOf(const Key& key) const {
    const std::size_t mask = m_slots.size() - 1;
    std::size_t slot = std::hash<Key>{}(key)*m_factor >> 32 & mask;
    while (IsUsed(m_slots[slot]) && KeyOf(m_slots[slot]) != key) slot = (slot + 1) & mask;
    return slot;
  }

  void Grow() {
    Vector<T> old(m_slots.empty() ? 64 : m_slots.size() * 2);
    old.swap(m_slots);
    // Keys come from outside. Nobody can choose them so that all fall on one slot, as nobody knows
    // where these will lie in memory.
    m_factor = (reinterpret_cast<std::uintptr_t>(m_slots.data()) >> 4) * 0x9E3779B97F4A7C15 | 1;
    for (const T& element : old) {
      if (IsUsed(element)) m_slots[SlotOf(KeyOf(element))] = element;
    }
  }

  Vector<T> m_slots;
  std::size_t m_count = 0;
  std::uint64_t m_factor = 0;
};

}  // namespace navt
