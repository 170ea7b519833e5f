#include "signature/tool/signer.h"

#include <algorithm>
#include <charconv>
#include <random>
#include <stdexcept>

#include "signature/file_format.h"
#include "signature/file_scan.h"
#include "signature/gost_curve.h"

namespace signing {
namespace {

using navt::kOrder;
using navt::Number;

Number ReadKey(const PrivateKey& key) { return navt::ReadNumber({key.data(), key.size()}); }

bool IsUsable(const Number& number) {
  return !navt::IsZero(number) && navt::IsBelow(number, kOrder.value);
}

std::array<Number, 2> MultiplyBase(const Number& factor) {
  return navt::ToAffine(navt::MultiplyAndAdd(factor, navt::kBasePoint, {}, {}));
}

Number SecretNumber(const PrivateKey& key, const navt::Digest& digest, std::uint8_t attempt) {
  navt::GostHash hash;
  hash.Update({key.data(), key.size()});
  hash.Update(navt::View(digest));
  hash.Update({reinterpret_cast<const char*>(&attempt), 1});
  return navt::ReadNumber(navt::View(hash.Finish()));
}

std::string EncodeSignature(const std::array<char, 64>& signature) {
  std::string bytes = {1, navt::kSignatureSize};
  bytes.append(signature.begin(), signature.end());
  std::string text;
  std::uint32_t bits = 0;
  int count = 0;
  for (const char byte : bytes) {
    bits |= static_cast<std::uint32_t>(static_cast<std::uint8_t>(byte)) << count;
    for (count += 8; count >= 6; count -= 6, bits >>= 6) {
      text += navt::kSignatureCharacters[bits & 63];
    }
  }
  return text;
}

std::string_view BytesOf(std::u16string_view name) {
  return {reinterpret_cast<const char*>(name.data()), name.size() * sizeof(char16_t)};
}

}  // namespace

PrivateKey MakeKey() {
  std::random_device random;
  PrivateKey key;
  do {
    for (char& byte : key) byte = static_cast<char>(random());
  } while (!IsUsable(ReadKey(key)));
  return key;
}

PublicKey PublicKeyOf(const PrivateKey& key) {
  if (!IsUsable(ReadKey(key))) throw std::invalid_argument("not a private key");
  const auto [x, y] = MultiplyBase(ReadKey(key));
  PublicKey result;
  navt::WriteNumber(x, result.data());
  navt::WriteNumber(y, result.data() + 32);
  return result;
}

std::array<char, 64> Sign(const navt::Digest& digest, const PrivateKey& key) {
  Number e = kOrder.ToForm(navt::ReadNumber(navt::View(digest)));
  if (navt::IsZero(e)) e = kOrder.one;
  const Number d = kOrder.ToForm(ReadKey(key));
  for (std::uint8_t attempt = 0;; ++attempt) {
    const Number k = SecretNumber(key, digest, attempt);
    if (!IsUsable(k)) continue;
    const Number r = kOrder.ToForm(MultiplyBase(k)[0]);
    const Number s = kOrder.Add(kOrder.Multiply(r, d), kOrder.Multiply(kOrder.ToForm(k), e));
    if (navt::IsZero(r) || navt::IsZero(s)) continue;
    std::array<char, 64> signature;
    navt::WriteNumber(kOrder.FromForm(r), signature.data());
    navt::WriteNumber(kOrder.FromForm(s), signature.data() + 32);
    return signature;
  }
}

std::string SignFile(std::string_view data, const PrivateKey& key, std::u16string_view name,
                     std::uint64_t value) {
  std::string file(data);
  file.append(reinterpret_cast<const char*>(&value), sizeof value);
  navt::GostHash hash;
  hash.Update(file);
  navt::Digest digest = hash.Finish();
  if (!name.empty()) digest = navt::FoldIn(digest, BytesOf(name));
  file += navt::kSignatureMarker;
  file += EncodeSignature(Sign(digest, key));
  file += navt::kSignatureEnd;
  return file;
}

std::string DigestForCatalogue(std::string_view file, std::u16string_view name) {
  navt::GostHash hash;
  hash.Update(file);
  navt::Digest digest = hash.Finish();
  if (!name.empty()) digest = navt::FoldIn(digest, BytesOf(name));
  return std::string(navt::View(digest));
}

std::string ToHex(std::string_view bytes) {
  std::string digits;
  for (const char byte : bytes) {
    digits += "0123456789abcdef"[byte >> 4 & 15];
    digits += "0123456789abcdef"[byte & 15];
  }
  return digits;
}

std::string FromHex(std::string_view digits) {
  std::string bytes;
  for (; !digits.empty(); digits.remove_prefix(2)) {
    std::uint8_t byte = 0;
    const auto end = digits.data() + std::min<std::size_t>(digits.size(), 2);
    if (digits.size() < 2 || std::from_chars(digits.data(), end, byte, 16).ptr != end) {
      throw std::invalid_argument("not pairs of hexadecimal digits");
    }
    bytes += static_cast<char>(byte);
  }
  return bytes;
}

}  // namespace signing
