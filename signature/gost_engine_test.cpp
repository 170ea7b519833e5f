// Holds our hash and signatures against an independent implementation: the GOST engine for OpenSSL.
// The engine reads digests as little-endian numbers, stores keys the same way, and puts s before r.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <gtest/gtest.h>
#include <openssl/engine.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <algorithm>
#include <random>

#include "signature/gost_hash.h"
#include "signature/gost_signature.h"
#include "signature/tool/signer.h"

namespace navt {
namespace {

// Gives each test its own reference to the engine and a generator with a fixed seed, so that
// messages and digests are the same in each run. Where the engine is absent, the tests are skipped
// and do not fail.
class GostEngine : public testing::Test {
 protected:
  void SetUp() override {
    engine = ENGINE_by_id("gost");
    if (!engine) GTEST_SKIP() << "OpenSSL has no GOST engine: install libengine-gost-openssl";
    ASSERT_EQ(ENGINE_init(engine), 1);
    // Lets OpenSSL look up the engine's ASN.1 methods, through which keys are encoded as DER.
    ASSERT_EQ(ENGINE_register_pkey_asn1_meths(engine), 1);
  }
  void TearDown() override {
    // TearDown runs even when SetUp has skipped the test, and then there is nothing to release.
    if (!engine) return;
    ENGINE_finish(engine);
    ENGINE_free(engine);
  }

  std::string RandomBytes(std::size_t size) {
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
  }

  ENGINE* engine = nullptr;
  std::mt19937 random{42};
};

// OpenSSL's i2d functions return the length when given a null pointer, so the first call measures
// and the second one writes.
template <class Encode>
std::string Der(EVP_PKEY* key, Encode encode) {
  std::string der(encode(key, nullptr), '\0');
  // The second call moves this pointer past what it has written, so it must be a variable of its
  // own.
  auto* out = reinterpret_cast<unsigned char*>(der.data());
  encode(key, &out);
  return der;
}

std::string Reversed(std::string_view bytes) { return {bytes.rbegin(), bytes.rend()}; }

// The engine hashes with this set only; ours takes any.
constexpr HashTables kCryptoProParameters = ExpandSBoxes({{
    {10, 4, 5, 6, 8, 1, 3, 7, 13, 12, 14, 0, 9, 2, 11, 15},
    {5, 15, 4, 0, 2, 13, 11, 9, 1, 7, 6, 3, 12, 14, 10, 8},
    {7, 15, 12, 14, 9, 4, 1, 0, 3, 11, 5, 2, 6, 10, 8, 13},
    {4, 10, 7, 12, 0, 15, 2, 8, 14, 1, 6, 5, 13, 11, 9, 3},
    {7, 6, 4, 11, 9, 12, 2, 10, 1, 8, 0, 14, 15, 13, 3, 5},
    {7, 6, 2, 4, 13, 9, 15, 0, 10, 1, 5, 11, 8, 14, 12, 3},
    {13, 14, 4, 1, 7, 0, 5, 10, 3, 12, 8, 15, 6, 2, 9, 11},
    {1, 3, 10, 9, 5, 11, 4, 15, 8, 6, 7, 14, 13, 0, 2, 12},
}});

TEST_F(GostEngine, HashesAsWeDo) {
  const EVP_MD* const algorithm = ENGINE_get_digest(engine, NID_id_GostR3411_94);
  ASSERT_NE(algorithm, nullptr);
  // Without any data the engine gives another value than the published one.
  for (std::size_t size = 1; size < 400; ++size) {
    const std::string data = RandomBytes(size);
    unsigned char theirs[32];
    ASSERT_EQ(EVP_Digest(data.data(), data.size(), theirs, nullptr, algorithm, engine), 1);
    // The hash keeps a pointer to the tables, so they must outlive it; a constant of the namespace
    // does.
    GostHash hash({}, kCryptoProParameters);
    hash.Update(data);
    const Digest ours = hash.Finish();
    ASSERT_TRUE(std::equal(ours.begin(), ours.end(), reinterpret_cast<char*>(theirs))) << size;
  }
}

// Each round takes a new key from the engine and checks three things: that we derive the same
// public key, that we accept the engine's signature, and that the engine accepts ours.
TEST_F(GostEngine, AcceptsOurSignaturesAndSignsForUs) {
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> generator(
      EVP_PKEY_CTX_new_id(NID_id_GostR3410_2001, engine), &EVP_PKEY_CTX_free);
  ASSERT_EQ(EVP_PKEY_keygen_init(generator.get()), 1);
  ASSERT_EQ(EVP_PKEY_CTX_ctrl_str(generator.get(), "paramset", "0"), 1);  // the test parameters
  for (int round = 0; round < 40; ++round) {
    EVP_PKEY* key = nullptr;
    ASSERT_EQ(EVP_PKEY_keygen(generator.get(), &key), 1);
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> keyOwner(key, &EVP_PKEY_free);
    const std::string privateDer = Der(key, &i2d_PrivateKey);
    const std::string publicDer = Der(key, &i2d_PUBKEY);

    signing::PrivateKey ourPrivate;
    // The private number is the last 32 bytes of its encoding, and the two public coordinates are
    // the last 64.
    const std::string privateBytes = Reversed(privateDer.substr(privateDer.size() - 32));
    std::copy(privateBytes.begin(), privateBytes.end(), ourPrivate.begin());
    const signing::PublicKey ourPublic = signing::PublicKeyOf(ourPrivate);
    const std::string_view publicBytes = std::string_view(publicDer).substr(publicDer.size() - 64);
    // Each coordinate is reversed by itself; reversing all 64 bytes at once would also swap x and
    // y.
    ASSERT_EQ(std::string(ourPublic.begin(), ourPublic.end()),
              Reversed(publicBytes.substr(0, 32)) + Reversed(publicBytes.substr(32)));

    Digest digest;
    const std::string digestBytes = RandomBytes(digest.size());
    std::copy(digestBytes.begin(), digestBytes.end(), digest.begin());
    // The engine gets the digest backwards, so that both sides read the same number from it.
    const std::string theirDigest = Reversed(digestBytes);
    const auto* const input = reinterpret_cast<const unsigned char*>(theirDigest.data());
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
        EVP_PKEY_CTX_new(key, engine), &EVP_PKEY_CTX_free);

    unsigned char theirs[64];
    std::size_t size = sizeof theirs;
    ASSERT_EQ(EVP_PKEY_sign_init(context.get()), 1);
    ASSERT_EQ(EVP_PKEY_sign(context.get(), theirs, &size, input, theirDigest.size()), 1);
    // Swapping the halves is enough, since within each half both sides write the most significant
    // byte first.
    std::rotate(theirs, theirs + 32, theirs + 64);
    // A new verifier for each round, because LoadKey refuses a second key while one is loaded.
    Verifier verifier;
    ASSERT_EQ(verifier.LoadKey({ourPublic.data(), ourPublic.size()}), Answer::kValid);
    EXPECT_EQ(verifier.Verify(digest, {reinterpret_cast<char*>(theirs), sizeof theirs}),
              Answer::kValid);

    auto ours = signing::Sign(digest, ourPrivate);
    std::rotate(ours.begin(), ours.begin() + 32, ours.end());
    ASSERT_EQ(EVP_PKEY_verify_init(context.get()), 1);
    // Only 1 means a valid signature; a mismatch gives 0 and other failures may be negative, so
    // the result is not tested as a boolean.
    EXPECT_EQ(EVP_PKEY_verify(context.get(), reinterpret_cast<unsigned char*>(ours.data()),
                              ours.size(), input, theirDigest.size()),
              1);
  }
}

}  // namespace
}  // namespace navt
