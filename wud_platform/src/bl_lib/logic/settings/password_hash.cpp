#include "password_hash.h"

#include <openssl/evp.h>

#include <array>
#include <random>

#include "platform/windows/text_case.h"
#include "qon/exception.h"

namespace bl {
namespace {

constexpr std::size_t kSaltLength = 16;
constexpr std::u16string_view kDigits = u"0123456789ABCDEF";

std::u16string CreateSalt() {
  std::random_device random;
  std::u16string salt;
  while (salt.size() < kSaltLength) salt += kDigits[random() % kDigits.size()];
  return salt;
}

// The bytes of the text are those of its UTF-16 units, the low one first.
std::u16string HashText(std::u16string_view password, std::u16string_view salt) {
  const std::u16string text = std::u16string(password).append(salt);
  std::array<unsigned char, 32> digest;
  qon::Check(EVP_Digest(text.data(), text.size() * sizeof(char16_t), digest.data(), nullptr,
                        EVP_sha256(), nullptr) == 1,
             "logic\\password_helper", 40);
  std::u16string hash;
  for (const unsigned char byte : digest) {
    hash += kDigits[byte >> 4];
    hash += kDigits[byte & 15];
  }
  return hash;
}

}  // namespace

std::u16string HashPassword(std::u16string_view password) {
  const std::u16string salt = CreateSalt();
  return HashText(password, salt) + salt;
}

bool IsPasswordRight(std::u16string_view stored, std::u16string_view password) {
  if (stored.size() <= kSaltLength) return false;
  const std::size_t hashLength = stored.size() - kSaltLength;
  return windows::EqualNoCase(stored.substr(0, hashLength),
                              HashText(password, stored.substr(hashLength)));
}

}  // namespace bl
