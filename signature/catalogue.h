// The digests that an object registry lists: elements of an array at its root or, without one, the
// values of its children.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "signature/navt.h"
#include "signature/property_tree.h"

namespace navt {

class Catalogue {
 public:
  explicit Catalogue(const Node& registry);

  const Node* Registry() const { return m_registry; }
  // Positions count from 0 in an array and from 1 among children.
  navt_result Check(std::string_view digest, std::optional<std::uint32_t> position);

 private:
  bool Contains(std::string_view digest);

  // Most contexts check one object; to sort the digests pays when there are more.
  static constexpr int kUnsortedLookups = 4;

  const Node* m_registry;
  std::uint32_t m_firstPosition;
  Vector<std::string_view> m_digests;
  Vector<std::string_view> m_sorted;  // the same, once there were that many look-ups
  int m_lookups = 0;
};

}  // namespace navt
