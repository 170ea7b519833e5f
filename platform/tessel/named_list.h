// Items in their order, each with a `name` of its own that never changes. A long list finds them
// without a walk.
#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace tessel {

template <class Item>
class NamedList {
 public:
  auto begin() const { return m_items.begin(); }
  auto end() const { return m_items.end(); }
  std::size_t size() const { return m_items.size(); }
  bool empty() const { return m_items.empty(); }
  Item& operator[](std::size_t index) const { return *m_items[index]; }

  // The name is exact. Null when there is none.
  Item* Find(std::u16string_view name) const {
    if (m_items.size() > kShort) {
      if (m_index.empty()) {
        for (const auto& item : m_items) m_index.emplace(item->name, item.get());
      }
      const auto found = m_index.find(name);
      return found == m_index.end() ? nullptr : found->second;
    }
    for (const auto& item : m_items) {
      if (item->name == name) return item.get();
    }
    return nullptr;
  }

  // The list must not have the name yet.
  Item& Add(std::unique_ptr<Item> item) {
    if (!m_index.empty()) m_index.emplace(item->name, item.get());
    return *m_items.emplace_back(std::move(item));
  }
  Item& FindOrAdd(std::u16string_view name) {
    if (Item* item = Find(name)) return *item;
    auto item = std::make_unique<Item>();
    item->name = name;
    return Add(std::move(item));
  }

  // Null when there is none.
  std::unique_ptr<Item> Take(std::u16string_view name) {
    const Item* item = Find(name);
    if (!item) return nullptr;
    const auto found = std::find_if(m_items.begin(), m_items.end(),
                                    [item](const auto& other) { return other.get() == item; });
    std::unique_ptr<Item> taken = std::move(*found);
    m_items.erase(found);
    m_index.erase(taken->name);
    return taken;
  }
  std::vector<std::unique_ptr<Item>> TakeAll() {
    m_index.clear();
    return std::exchange(m_items, {});
  }
  template <class Predicate>
  void EraseIf(Predicate&& predicate) {
    m_index.clear();
    std::erase_if(m_items, [&](const auto& item) { return predicate(*item); });
  }

 private:
  static constexpr std::size_t kShort = 16;

  std::vector<std::unique_ptr<Item>> m_items;
  mutable std::unordered_map<std::u16string_view, Item*> m_index;  // empty or complete
};

}  // namespace tessel
