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

constexpr bool IsBelow(const Number& a, const Number& b) {
  for (int i = 3; i >= 0; --i) {
    if (a[i] != b[i]) return a[i] < b[i];
  }
  return false;
}
constexpr bool IsZero(const Number& a) { return a == Number{}; }
constexpr bool BitOf(const Number& a, int bit) { return a[bit / 64] >> bit % 64 & 1; }

// a - b modulo 2^256.
constexpr Number Subtract(const Number& a, const Number& b) {
  Number result{};
  bool borrow = false;
  for (int i = 0; i < 4; ++i) {
    result[i] = a[i] - b[i] - borrow;
    borrow = a[i] < b[i] || (a[i] == b[i] && borrow);
  }
  return result;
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
    Number sum{};
    bool carry = false;
    for (int i = 0; i < 4; ++i) {
      sum[i] = a[i] + b[i] + carry;
      carry = carry ? sum[i] <= a[i] : sum[i] < a[i];
    }
    return carry || !IsBelow(sum, value) ? navt::Subtract(sum, value) : sum;
  }
  constexpr Number Subtract(const Number& a, const Number& b) const {
    return IsZero(b) ? a : Add(a, navt::Subtract(value, b));
  }
  constexpr Number Multiply(const Number& a, const Number& b) const {
    using Wide = unsigned __int128;
    std::array<std::uint64_t, 6> t{};
    for (int i = 0; i < 4; ++i) {
      Wide sum = 0;
      for (int j = 0; j < 4; ++j) {
        sum = static_cast<Wide>(a[j]) * b[i] + t[j] + static_cast<std::uint64_t>(sum >> 64);
        t[j] = static_cast<std::uint64_t>(sum);
      }
      sum = static_cast<Wide>(t[4]) + static_cast<std::uint64_t>(sum >> 64);
      t[4] = static_cast<std::uint64_t>(sum);
      t[5] = static_cast<std::uint64_t>(sum >> 64);

      const std::uint64_t factor = t[0] * m_factor;
      sum = static_cast<Wide>(factor) * value[0] + t[0];
      for (int j = 1; j < 4; ++j) {
        sum = static_cast<Wide>(factor) * value[j] + t[j] + static_cast<std::uint64_t>(sum >> 64);
        t[j - 1] = static_cast<std::uint64_t>(sum);
      }
      sum = static_cast<Wide>(t[4]) + static_cast<std::uint64_t>(sum >> 64);
      t[3] = static_cast<std::uint64_t>(sum);
      t[4] = t[5] + static_cast<std::uint64_t>(sum >> 64);
    }
    const Number result = {t[0], t[1], t[2], t[3]};
    return t[4] != 0 || !IsBelow(result, value) ? navt::Subtract(result, value) : result;
  }
  constexpr Number Square(const Number& a) const { return Multiply(a, a); }
  // a to the power of value - 2.
  Number Invert(const Number& a) const;

  constexpr Number ToForm(const Number& a) const { return Multiply(a, m_square); }
  constexpr Number FromForm(const Number& a) const { return Multiply(a, {1, 0, 0, 0}); }

  Number value;
  Number one{};

 private:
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
