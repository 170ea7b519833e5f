// Arithmetic for GOST R 34.10-2001 over the curve of the standard's test parameters,
// y^2 = x^3 + 7x + b modulo p. Numbers are kept in Montgomery form (times 2^256), so that nothing
// is ever divided; points in Jacobian coordinates (x / z^2, y / z^3), with z = 0 for infinity.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace navt {

// 256 bits, the least significant word first.
using Number = std::array<std::uint64_t, 4>;

constexpr bool IsZero(const Number& a) { return (a[0] | a[1] | a[2] | a[3]) == 0; }
constexpr bool BitOf(const Number& a, int bit) { return a[bit / 64] >> bit % 64 & 1; }

// a + b and a - b modulo 2^256; the carry tells that this was not the whole result.
constexpr Number Add(const Number& a, const Number& b, bool& carry) {
  Number sum{};
  carry = false;
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    const bool first = __builtin_add_overflow(a[i], b[i], &sum[i]);
    carry = __builtin_add_overflow(sum[i], std::uint64_t{carry}, &sum[i]) | first;
  }
  return sum;
}
constexpr Number Subtract(const Number& a, const Number& b, bool& carry) {
  Number difference{};
  carry = false;
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    const bool first = __builtin_sub_overflow(a[i], b[i], &difference[i]);
    carry = __builtin_sub_overflow(difference[i], std::uint64_t{carry}, &difference[i]) | first;
  }
  return difference;
}
constexpr Number Subtract(const Number& a, const Number& b) {
  bool carry = false;
  return Subtract(a, b, carry);
}
constexpr bool IsBelow(const Number& a, const Number& b) {
  bool carry = false;
  Subtract(a, b, carry);
  return carry;
}

// Big-endian, 32 bytes.
Number ReadNumber(std::string_view bytes);
void WriteNumber(const Number& number, char* out);

// Calculation modulo a prime between 2^255 and 2^256. Everything but `value` and `ToForm`'s
// argument is in Montgomery form.
class Modulus {
 public:
  constexpr explicit Modulus(const Number& modulus) : value(modulus) {
    std::uint64_t inverse = 1;
    for (int i = 0; i < 6; ++i) inverse *= 2 - modulus[0] * inverse;
    m_factor = 0 - inverse;
    one = navt::Subtract({}, modulus);
    m_square = one;
    for (int i = 0; i < 256; ++i) m_square = Add(m_square, m_square);
  }

  constexpr Number Add(const Number& a, const Number& b) const {
    bool carry = false;
    const Number sum = navt::Add(a, b, carry);
    return Reduce(sum, carry);
  }
  constexpr Number Subtract(const Number& a, const Number& b) const {
    bool carry = false;
    const Number difference = navt::Subtract(a, b, carry);
    const std::uint64_t mask = carry ? ~std::uint64_t{0} : 0;
    return navt::Add(difference,
                     {value[0] & mask, value[1] & mask, value[2] & mask, value[3] & mask}, carry);
  }
  constexpr Number Multiply(const Number& a, const Number& b) const {
    using Wide = unsigned __int128;
    std::array<std::uint64_t, 6> t{};
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      Wide sum = 0;
#pragma GCC unroll 4
      for (int j = 0; j < 4; ++j) {
        sum = static_cast<Wide>(a[j]) * b[i] + t[j] + static_cast<std::uint64_t>(sum >> 64);
        t[j] = static_cast<std::uint64_t>(sum);
      }
      sum = static_cast<Wide>(t[4]) + static_cast<std::uint64_t>(sum >> 64);
      t[4] = static_cast<std::uint64_t>(sum);
      t[5] = static_cast<std::uint64_t>(sum >> 64);

      const std::uint64_t factor = t[0] * m_factor;
      sum = static_cast<Wide>(factor) * value[0] + t[0];
#pragma GCC unroll 4
      for (int j = 1; j < 4; ++j) {
        sum = static_cast<Wide>(factor) * value[j] + t[j] + static_cast<std::uint64_t>(sum >> 64);
        t[j - 1] = static_cast<std::uint64_t>(sum);
      }
      sum = static_cast<Wide>(t[4]) + static_cast<std::uint64_t>(sum >> 64);
      t[3] = static_cast<std::uint64_t>(sum);
      t[4] = t[5] + static_cast<std::uint64_t>(sum >> 64);
    }
    return Reduce({t[0], t[1], t[2], t[3]}, t[4] != 0);
  }
  constexpr Number Square(const Number& a) const { return Multiply(a, a); }
  // a to the power of value - 2.
  Number Invert(const Number& a) const;

  constexpr Number ToForm(const Number& a) const { return Multiply(a, m_square); }
  constexpr Number FromForm(const Number& a) const { return Multiply(a, {1, 0, 0, 0}); }

  Number value;
  Number one{};

 private:
  // Takes the modulus off once where that is needed, without a branch that nobody can predict.
  constexpr Number Reduce(const Number& a, bool carry) const {
    bool isBelow = false;
    const Number reduced = navt::Subtract(a, value, isBelow);
    const std::uint64_t mask = carry || !isBelow ? ~std::uint64_t{0} : 0;
    return {(reduced[0] & mask) | (a[0] & ~mask), (reduced[1] & mask) | (a[1] & ~mask),
            (reduced[2] & mask) | (a[2] & ~mask), (reduced[3] & mask) | (a[3] & ~mask)};
  }

  Number m_square{};
  std::uint64_t m_factor = 0;
};

inline constexpr Modulus kField({0x0000000000000431, 0, 0, 0x8000000000000000});
inline constexpr Modulus kOrder({0xC59CFC193ACCF5B3, 0x50FE8A1892976154, 1, 0x8000000000000000});

struct Point {
  Number x{}, y{}, z{};
  bool IsInfinity() const { return IsZero(z); }
};

inline constexpr Point kBasePoint = {
    kField.ToForm({2, 0, 0, 0}),
    kField.ToForm({0x2B96ABBCEA7E8FC8, 0x85C97F0A9CA26712, 0xBD6316030E16D19C, 0x08E2A8A0E65147D4}),
    kField.one};

Point Double(const Point& a);
Point Add(const Point& a, const Point& b);
// a * P + b * Q
Point MultiplyAndAdd(const Number& a, const Point& p, const Number& b, const Point& q);
// The plain coordinates of a point that is not infinity.
std::array<Number, 2> ToAffine(const Point& point);
bool IsOnCurve(const Number& x, const Number& y);

}  // namespace navt
