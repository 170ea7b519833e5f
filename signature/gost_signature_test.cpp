#include "signature/gost_signature.h"

#include <gtest/gtest.h>

#include "signature/tool/signer.h"

namespace navt {
namespace {

Digest DigestFromHex(std::string_view digits) {
  Digest digest;
  const std::string bytes = signing::FromHex(digits);
  std::copy(bytes.begin(), bytes.end(), digest.begin());
  return digest;
}

// The worked example of the standard.
const std::string kKey = signing::FromHex(
    "7f2b49e270db6d90d8595bec458b50c58585ba1d4e9b788f6689dbd8e56fd80b"
    "26f1b489d6701dd185c8413a977b3cbbaf64d1c593d26627dffb101a87ff77da");
const Digest kDigest =
    DigestFromHex("2dfbc1b372d89a1188c09c52e0eec61fce52032ab1022e8e67ece6672b043ee5");
constexpr const char* kR = "41aa28d2f1ab148280cd9ed56feda41974053554a42767b83ad043fd39dc0493";
constexpr const char* kS = "01456c64ba4642a1653c235a98a60249bcd6d3f746b631df928014f6c5bf9c40";
constexpr const char* kQ = "8000000000000000000000000000000150fe8a1892976154c59cfc193accf5b3";
constexpr const char* kZero = "0000000000000000000000000000000000000000000000000000000000000000";

TEST(Verifier, AnswersTheStandardsExampleAndValuesOutOfRange) {
  const struct {
    const char *r, *s;
    Answer answer;
    navt_result code;
  } cases[] = {
      {kR, kS, Answer::kValid, NAVT_OK},
      {kS, kR, Answer::kMismatch, NAVT_ERR_SIGNATURE_INVALID},
      {kZero, kS, Answer::kZeroR, NAVT_ERR_SIGNATURE_MALFORMED},
      {kR, kZero, Answer::kZeroS, NAVT_ERR_SIGNATURE_MALFORMED},
      {kQ, kS, Answer::kLargeR, NAVT_ERR_SIGNATURE_MALFORMED},
      {kR, kQ, Answer::kLargeS, NAVT_ERR_SIGNATURE_MALFORMED},
  };
  Verifier verifier;
  EXPECT_EQ(CodeOf(verifier.Verify(kDigest, signing::FromHex(kR + std::string(kS)))),
            NAVT_ERR_NO_KEYS);
  ASSERT_EQ(verifier.LoadKey(kKey), Answer::kValid);
  EXPECT_EQ(verifier.LoadKey(kKey), Answer::kKeyAlreadyLoaded);
  for (const auto& c : cases) {
    const Answer answer = verifier.Verify(kDigest, signing::FromHex(c.r + std::string(c.s)));
    EXPECT_EQ(answer, c.answer) << c.r;
    EXPECT_EQ(CodeOf(answer), c.code) << c.r;
  }
}

TEST(Verifier, WipesTheKeyAndReadsOnlyWholeSignatures) {
  const std::string file = signing::SignFile("data", signing::PrivateKey{1});
  const auto publicKey = signing::PublicKeyOf(signing::PrivateKey{1});
  const std::string record = file.substr(file.size() - kRecordSize);
  GostHash hash;
  hash.Update(file.substr(0, file.size() - kRecordSize));
  const Digest digest = hash.Finish();
  const auto verify = [&](std::size_t at, char character) {
    std::string changed = record;
    changed[at] = character;
    auto key = publicKey;
    Verifier verifier;
    const navt_result result = VerifyRecord(&verifier, changed, digest, key);
    EXPECT_EQ(key, signing::PublicKey{});
    return result;
  };
  EXPECT_EQ(verify(0, record[0]), NAVT_OK);
  EXPECT_EQ(verify(4, 'C'), NAVT_ERR_SIGNATURE_INVALID);   // 2 in place of 1, 64
  EXPECT_EQ(verify(91, '?'), NAVT_ERR_SIGNATURE_INVALID);  // no character of a signature
  auto key = publicKey;
  EXPECT_EQ(VerifyRecord(nullptr, record, digest, key), NAVT_ERR_SIGNATURE_INVALID);
  // With a key that is no point of the curve, anybody could sign.
  Verifier verifier;
  EXPECT_EQ(verifier.LoadKey(std::string(kKeySize, '\0')), Answer::kNoKey);
}

TEST(FindMarker, FindsItWholeOrItsBeginningAtTheEnd) {
  const struct {
    std::string_view data;
    std::size_t length, position;
  } cases[] = {
      {"", 0, 0},       {"data", 0, 0},  {"#ZTs", 4, 0},  {"da#ZTs#ZTs", 4, 2}, {"data#ZT", 3, 4},
      {"data#Z", 2, 4}, {"data#", 1, 4}, {"#data", 0, 0}, {"##ZT", 3, 1},       {"#ZT#ZTs", 4, 3},
  };
  for (const auto& c : cases) {
    const MarkerMatch match = FindMarker(c.data);
    EXPECT_EQ(match.length, c.length) << c.data;
    EXPECT_EQ(match.position, c.position) << c.data;
  }
}

}  // namespace
}  // namespace navt
