/*
 * Implements the point arithmetic beneath the signatures: numbers to and from bytes, doubling and
 * adding of points, and a combined multiplication of two points. Double and Add stay in Montgomery
 * form and divide nothing, so ToAffine needs just one inversion at the end.
 */
#include "signature/gost_curve.h"

namespace navt {
namespace {

constexpr Number kA = kField.ToForm({7, 0, 0, 0});
constexpr Number kB =
    kField.ToForm({0x514C0CE9DAE23B7E, 0x563F6E6A3472FC2A, 0x39B8E022FBAFEF40, 0x5FBFF498AA938CE7});

Number Twice(const Number& a) { return kField.Add(a, a); }

}  // namespace

Number ReadNumber(std::string_view bytes) {
  Number number{};
  for (int i = 0; i < 32; ++i) {
    // Bytes 0 to 7 go to word 3, the most significant, each pushing the earlier ones up by eight
    // bits.
    number[3 - i / 8] = number[3 - i / 8] << 8 | static_cast<std::uint8_t>(bytes[i]);
  }
  return number;
}

void WriteNumber(const Number& number, char* out) {
  for (int i = 0; i < 32; ++i) out[i] = static_cast<char>(number[3 - i / 8] >> (7 - i % 8) * 8);
}

// By Fermat's little theorem this power is the inverse, as the modulus is prime. Zero has none and
// gives zero.
Number Modulus::Invert(const Number& a) const {
  const Number exponent = navt::Subtract(value, {2, 0, 0, 0});
  Number result = one;
  for (int bit = 255; bit >= 0; --bit) {
    result = Square(result);
    if (BitOf(exponent, bit)) result = Multiply(result, a);
  }
  return result;
}

// Infinity needs no case of its own: z = 0 makes the new z zero, and so does y = 0.
Point Double(const Point& p) {
  const Number yy = kField.Square(p.y);
  const Number zz = kField.Square(p.z);
  const Number xx = kField.Square(p.x);
  const Number s = Twice(Twice(kField.Multiply(p.x, yy)));
  const Number m = kField.Add(kField.Add(Twice(xx), xx), kField.Multiply(kA, kField.Square(zz)));
  Point result;
  result.x = kField.Subtract(kField.Square(m), Twice(s));
  result.y = kField.Subtract(kField.Multiply(m, kField.Subtract(s, result.x)),
                             Twice(Twice(Twice(kField.Square(yy)))));
  result.z = Twice(kField.Multiply(p.y, p.z));
  return result;
}

Point Add(const Point& p, const Point& q) {
  if (p.IsInfinity()) return q;
  if (q.IsInfinity()) return p;
  const Number pzz = kField.Square(p.z);
  const Number qzz = kField.Square(q.z);
  const Number px = kField.Multiply(p.x, qzz);
  const Number py = kField.Multiply(p.y, kField.Multiply(qzz, q.z));
  const Number dx = kField.Subtract(kField.Multiply(q.x, pzz), px);
  const Number dy = kField.Subtract(kField.Multiply(q.y, kField.Multiply(pzz, p.z)), py);
  // Equal x means the same point or its opposite. The formulas below would give z = 0 for both,
  // which is right only for the opposite.
  if (IsZero(dx)) return IsZero(dy) ? Double(p) : Point{};

  const Number dxx = kField.Square(dx);
  const Number dxxx = kField.Multiply(dxx, dx);
  const Number v = kField.Multiply(px, dxx);
  Point result;
  result.x = kField.Subtract(kField.Subtract(kField.Square(dy), dxxx), Twice(v));
  result.y =
      kField.Subtract(kField.Multiply(dy, kField.Subtract(v, result.x)), kField.Multiply(py, dxxx));
  result.z = kField.Multiply(kField.Multiply(p.z, q.z), dx);
  return result;
}

// One run of doublings serves both factors, which are plain numbers. For a = 2 and b = 3 the upper
// bits choose P + Q, doubling gives 2P + 2Q, and the lower bits add Q: 2P + 3Q.
Point MultiplyAndAdd(const Number& a, const Point& p, const Number& b, const Point& q) {
  const Point summands[] = {{}, p, q, Add(p, q)};
  Point result;
  for (int bit = 255; bit >= 0; --bit) {
    result = Double(result);
    const int choice = BitOf(a, bit) + 2 * BitOf(b, bit);
    if (choice != 0) result = Add(result, summands[choice]);
  }
  return result;
}

std::array<Number, 2> ToAffine(const Point& point) {
  const Number inverse = kField.Invert(point.z);
  const Number square = kField.Square(inverse);
  return {kField.FromForm(kField.Multiply(point.x, square)),
          kField.FromForm(kField.Multiply(point.y, kField.Multiply(square, inverse)))};
}

bool IsOnCurve(const Number& x, const Number& y) {
  const Number cubic = kField.Multiply(kField.Add(kField.Square(x), kA), x);
  return kField.Square(y) == kField.Add(cubic, kB);
}

}  // namespace navt
