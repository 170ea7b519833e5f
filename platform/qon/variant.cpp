#include "qon/variant.h"

namespace qon {
namespace {

template <class T>
bool Same(const T& a, const T& b) {
  return a == b;
}
// Records cannot be compared; only the same one is the same.
bool Same(const anyptr_t& a, const anyptr_t& b) { return a.Value() == b.Value(); }

template <class A, class B>
bool SameNumber(A a, B b) {
  if constexpr (std::is_same_v<A, bool>) {
    return SameNumber(std::uint8_t{a}, b);
  } else if constexpr (std::is_same_v<B, bool>) {
    return SameNumber(a, std::uint8_t{b});
  } else if constexpr (std::is_floating_point_v<A> || std::is_floating_point_v<B>) {
    return static_cast<double>(a) == static_cast<double>(b);
  } else {
    return std::cmp_equal(a, b);
  }
}

}  // namespace

bool operator==(const variant_t& a, const variant_t& b) {
  return a.Visit([&b]<class A>(const A& x) {
    return b.Visit([&x]<class B>(const B& y) {
      if constexpr (std::is_arithmetic_v<A> && std::is_arithmetic_v<B>) {
        return SameNumber(x, y);
      } else if constexpr (std::is_same_v<A, B>) {
        return Same(x, y);
      } else {
        return false;
      }
    });
  });
}

}  // namespace qon
