// The product's password service. Its keys come from one file of the machine, which is made when it
// is missing. The same password always looks the same, so that a test can tell what is stored.
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>

#include <array>
#include <mutex>

#include "platform/qon/value_bytes.h"
#include "platform/testing/accounts.h"
#include "platform/testing/host_service.h"
#include "platform/windows/file.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"
#include "platform/windows/release_with.h"
#include "qon/utf.h"

namespace fake {
namespace {

// The nonce length that GCM takes by default, so RunCipher needn't set one.
constexpr int kNonceSize = 12;
constexpr int kTagSize = 16;
// Both the key length of AES-256 and the output length of HMAC-SHA256, so a Hash serves directly
// as a cipher key and fills its buffer exactly.
constexpr std::size_t kKeySize = 32;

std::string Hash(std::string_view key, std::string_view text) {
  std::string hash(kKeySize, '\0');
  HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()),
       reinterpret_cast<const unsigned char*>(text.data()), text.size(),
       reinterpret_cast<unsigned char*>(hash.data()), nullptr);
  return hash;
}

// Where nothing can be stored, the key lives as long as the process.
std::string MachineKey() {
  static std::mutex lock;
  static std::string made;
  constexpr std::u16string_view kFile = u"C:\\ProgramData\\passwords.key";
  std::scoped_lock guard(lock);
  auto stored = windows::ReadWholeFile(kFile, kKeySize);
  // The file wins over the key in memory. One of any other length counts as missing and is
  // replaced.
  if (stored && stored->size() == kKeySize) return *stored;
  // Made once per process. If the file is still missing at a later call, the same key is written
  // again, so what was encrypted meanwhile can still be read.
  if (made.empty()) {
    made.resize(kKeySize);
    RAND_bytes(reinterpret_cast<unsigned char*>(made.data()), kKeySize);
  }
  const std::string path = windows::NativePath(kFile);
  windows::Replacement file(path, 0600);
  // Commit comes only after a complete Write; when any step fails, the key in memory is returned
  // all the same.
  if (!path.empty() && file.Open() && file.Write(made)) file.Commit();
  return made;
}

// Encrypts, or decrypts and checks the tag; false when it is another one.
bool RunCipher(bool encrypt, std::string_view key, std::string_view nonce, std::string& text,
               std::string& tag) {
  // OpenSSL wants unsigned pointers. The const_cast lets one helper serve the key and nonce, which
  // are only read, as well as the text and tag, which are written.
  const auto bytes = [](auto& value) {
    return reinterpret_cast<unsigned char*>(const_cast<char*>(value.data()));
  };
  const std::unique_ptr<EVP_CIPHER_CTX, windows::ReleaseWith<&EVP_CIPHER_CTX_free>> cipher(
      EVP_CIPHER_CTX_new());
  int size = 0;
  EVP_CipherInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce), encrypt);
  // GCM keeps the length, so the text can be replaced in place without room for padding.
  EVP_CipherUpdate(cipher.get(), bytes(text), &size, bytes(text), static_cast<int>(text.size()));
  // The expected tag has to be set before the final call, which compares it; when encrypting, the
  // tag exists only after that call.
  if (!encrypt) EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, kTagSize, bytes(tag));
  // On a wrong tag the text has already been overwritten, so the caller must drop it.
  if (EVP_CipherFinal_ex(cipher.get(), bytes(text) + size, &size) != 1) return false;
  if (encrypt) EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, kTagSize, bytes(tag));
  return true;
}

class PasswordCrypt final : public qon::Object<qon::IPasswordCrypt> {
 public:
  qon::result_t Crypt(std::u16string& text, bool decrypt) override {
    if (decrypt) return DecryptWithContainer(text, {});
    text = EncryptedPassword(text);
    return qon::sOk;
  }

  qon::result_t DecryptWithContainer(std::u16string& text,
                                     const std::u16string& container) override {
    const auto stored = FromHex(qon::ToUtf8(text));
    // The hex holds nonce, tag and encrypted text in this order. An empty password gives exactly
    // 28 bytes, and one of 5 ASCII letters gives 33, or 66 hex digits.
    if (!stored || stored->size() < kNonceSize + kTagSize) return qon::eInvalidArgument;
    const std::string nonce = stored->substr(0, kNonceSize);
    std::string tag = stored->substr(kNonceSize, kTagSize);
    std::string password = stored->substr(kNonceSize + kTagSize);
    // The container is part of the key, so text that was encrypted for another container fails the
    // tag check. The caller's text changes only after that check.
    const std::string key = Hash(MachineKey(), qon::ToUtf8(container));
    if (!RunCipher(false, key, nonce, password, tag)) return qon::eInvalidArgument;
    text = qon::FromUtf8(password);
    return qon::sOk;
  }
};

const HostService<PasswordCrypt, qon::IPasswordCrypt> kPasswordCrypt;

}  // namespace

std::u16string EncryptedPassword(std::u16string_view text, std::u16string_view container) {
  const std::string key = Hash(MachineKey(), qon::ToUtf8(container));
  std::string password = qon::ToUtf8(text);
  // Derived from the password and not random, which is what makes equal passwords look equal under
  // one container. It has to be taken before RunCipher overwrites the password.
  const std::string nonce = Hash(key, password).substr(0, kNonceSize);
  std::string tag(kTagSize, '\0');
  RunCipher(true, key, nonce, password, tag);
  return qon::FromUtf8(ToHex(nonce + tag + password));
}

}  // namespace fake
