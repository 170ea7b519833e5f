/*
 * Compares the hash with published digests, feeding each message in portions of several sizes,
 * since the way it is cut must not change the result.
 */
#include "signature/gost_hash.h"

#include <gtest/gtest.h>

#include <cstdio>

namespace navt {
namespace {

std::string Hex(const Digest& digest) {
  std::string text;
  // The bytes must be unsigned: a negative char would be widened with its sign and printed as ff.
  for (const unsigned char byte : digest) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02x", byte);
    text += digits;
  }
  return text;
}

Digest HashInParts(std::string_view data, std::size_t part) {
  GostHash hash;
  // The last portion may be shorter, and remove_prefix must not go past the end. An empty text
  // makes no call of Update.
  for (; !data.empty(); data.remove_prefix(std::min(part, data.size()))) {
    hash.Update(data.substr(0, part));
  }
  return hash.Finish();
}

// Published results for the standard's test parameters.
TEST(GostHash, GivesThePublishedResults) {
  const std::pair<std::string, const char*> cases[] = {
      {"", "ce85b99cc46752fffee35cab9a7b0278abb4c2d2055cff685af4912c49490f8d"},
      {"a", "d42c539e367c66e9c88a801f6649349c21871b4344c6a573f849fdce62f314dd"},
      {"message digest", "ad4434ecb18f2c99b60cbe59ec3d2469582b65273f48de72db2fde16a4889a4d"},
      {"This is message, length=32 bytes",
       "b1c466d37519b82e8319819ff32595e047a28cb6f83eff1c6916a815a637fffa"},
      {"Suppose the original message has length = 50 bytes",
       "471aba57a60a770d3a76130635c1fbea4ef14de51f78b4ae57dd893b62f55208"},
      {std::string(128, 'U'), "53a3a3ed25180cef0c1d85a074273e551c25660a87062a52d926a9e8fe5733a4"},
  };
  for (const auto& [text, expected] : cases) {
    // Portions of 31 and 33 bytes straddle the 32-byte block at shifting places; 1000 takes each
    // text whole.
    for (const std::size_t part : {1, 31, 33, 1000}) {
      EXPECT_EQ(Hex(HashInParts(text, part)), expected) << text << " in parts of " << part;
    }
  }
}

}  // namespace
}  // namespace navt
