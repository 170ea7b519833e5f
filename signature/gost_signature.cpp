/*
 * Decides whether a signature record fits a digest under a given key. VerifyRecord decodes the
 * text behind the marker, lends the key to the verifier for one check and wipes the caller's copy.
 * The verifier holds at most one key: LoadKey must succeed before Verify, and UnloadKey must come
 * before the next LoadKey.
 */
#include "signature/gost_signature.h"

#include <string.h>

#include <algorithm>

namespace navt {
namespace {

// Indexed by the value of Answer, so the entries must keep the order of that enumeration.
constexpr navt_result kCodes[] = {
    NAVT_OK,
    NAVT_ERR_SIGNATURE_MALFORMED,  // the verifier is already initialised
    NAVT_ERR_SIGNATURE_MALFORMED,  // it is not initialised
    NAVT_ERR_NO_KEYS,
    NAVT_ERR_SIGNATURE_MALFORMED,
    NAVT_ERR_SIGNATURE_INVALID,
    NAVT_ERR_SIGNATURE_MALFORMED,
    NAVT_ERR_SIGNATURE_MALFORMED,
    NAVT_ERR_SIGNATURE_MALFORMED,
    NAVT_ERR_SIGNATURE_MALFORMED,
    NAVT_ERR_OPEN_REGISTRY,
    NAVT_ERR_READ,
    NAVT_ERR_READ,
    NAVT_ERR_SIGNATURE_MALFORMED,
    NAVT_ERR_SIGNATURE_MALFORMED,
    NAVT_ERR_INVALID_PARAM,
    NAVT_ERR_BAD_BUFFER,
};

constexpr auto kCharacterValues = [] {
  std::array<std::int8_t, 256> values;
  // -1 marks characters outside the alphabet, which is why the values are signed.
  values.fill(-1);
  for (std::size_t i = 0; i < kSignatureCharacters.size(); ++i) {
    values[static_cast<std::uint8_t>(kSignatureCharacters[i])] = static_cast<std::int8_t>(i);
  }
  return values;
}();

}  // namespace

navt_result CodeOf(Answer answer) { return kCodes[static_cast<std::size_t>(answer)]; }

Answer Verifier::LoadKey(std::string_view key) {
  if (m_key) return Answer::kKeyAlreadyLoaded;
  if (key.size() != kKeySize) return Answer::kBadLength;
  const Number x = kField.ToForm(ReadNumber(key.substr(0, 32)));
  const Number y = kField.ToForm(ReadNumber(key.substr(32)));
  // Other points lie on weaker curves, where anybody can sign.
  if (!IsOnCurve(x, y)) return Answer::kNoKey;
  // With z = 1 the Jacobian coordinates equal the plain ones.
  m_key = Point{x, y, kField.one};
  return Answer::kValid;
}

void Verifier::UnloadKey() {
  // explicit_bzero is not optimised away, as a memset before the reset could be.
  if (m_key) explicit_bzero(&*m_key, sizeof *m_key);
  m_key.reset();
}

Answer Verifier::Verify(const Digest& digest, std::string_view signature) const {
  if (!m_key) return Answer::kNoKey;
  if (signature.size() != kSignatureSize) return Answer::kBadLength;
  const Number r = ReadNumber(signature.substr(0, 32));
  const Number s = ReadNumber(signature.substr(32));
  // Both numbers must lie between 1 and the order less one.
  if (IsZero(r)) return Answer::kZeroR;
  if (IsZero(s)) return Answer::kZeroS;
  if (!IsBelow(r, kOrder.value)) return Answer::kLargeR;
  if (!IsBelow(s, kOrder.value)) return Answer::kLargeS;

  // ToForm also reduces the digest modulo the order. A remainder of zero has no inverse, so one
  // takes its place.
  Number e = kOrder.ToForm(ReadNumber(View(digest)));
  if (IsZero(e)) e = kOrder.one;
  // One factor in Montgomery form and one without it give a plain product.
  const Number v = kOrder.Invert(e);
  const Number z1 = kOrder.Multiply(s, v);
  // The order less r stands for -r; it cannot be zero, as r is below the order.
  const Number z2 = kOrder.Multiply(Subtract(kOrder.value, r), v);
  const Point c = MultiplyAndAdd(z1, kBasePoint, z2, *m_key);
  if (c.IsInfinity()) return Answer::kMismatch;
  Number x = ToAffine(c)[0];
  // x is a remainder modulo the field's prime but r one modulo the order. Both moduli exceed
  // 2^255, so one subtraction is enough.
  if (!IsBelow(x, kOrder.value)) x = Subtract(x, kOrder.value);
  return x == r ? Answer::kValid : Answer::kMismatch;
}

std::optional<std::array<char, kSignatureSize>> DecodeSignature(std::string_view text) {
  std::array<char, 2 + kSignatureSize> bytes{};
  std::size_t size = 0;
  std::uint32_t bits = 0;
  int count = 0;
  for (const char character : text) {
    const int value = kCharacterValues[static_cast<std::uint8_t>(character)];
    if (value < 0 || size == bytes.size()) break;
    // Each character adds six bits above those still waiting. The values 1, 0 and 4 give the bytes
    // 1 and 64, which the check below wants in front.
    bits |= static_cast<std::uint32_t>(value) << count;
    count += 6;
    if (count < 8) continue;
    bytes[size++] = static_cast<char>(bits);
    bits >>= 8;
    count -= 8;
  }
  if (size != bytes.size() || bytes[0] != 1 || bytes[1] != kSignatureSize) return std::nullopt;
  std::array<char, kSignatureSize> signature;
  std::copy(bytes.begin() + 2, bytes.end(), signature.begin());
  return signature;
}

MarkerMatch FindMarker(std::string_view data) {
  const std::size_t position = data.find(kSignatureMarker);
  if (position != data.npos) return {kSignatureMarker.size(), position};
  // A marker may be cut off by the end of the data, so the longest beginning of it found there is
  // reported. If the data ends with its first three characters, the length is 3 and the position
  // three before the end.
  for (std::size_t length = kSignatureMarker.size() - 1; length > 0; --length) {
    if (data.ends_with(kSignatureMarker.substr(0, length))) return {length, data.size() - length};
  }
  return {};
}

// The record must be at least as long as the marker, or substr throws. A null verifier, an
// undecodable text and a refused key all give the result set at the start.
navt_result VerifyRecord(Verifier* verifier, std::string_view record, const Digest& digest,
                         std::span<char> key) {
  navt_result result = NAVT_ERR_SIGNATURE_INVALID;
  const auto signature =
      DecodeSignature(record.substr(kSignatureMarker.size(), kSignatureTextSize));
  if (verifier && signature && verifier->LoadKey({key.data(), key.size()}) == Answer::kValid) {
    result = CodeOf(verifier->Verify(digest, {signature->data(), signature->size()}));
    verifier->UnloadKey();
  }
  // This also runs when no key was loaded, so the caller must fill the buffer again for each call.
  explicit_bzero(key.data(), key.size());
  return result;
}

}  // namespace navt
