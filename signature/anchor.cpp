/*
 * Builds the registry from which verification starts: a single key node whose target is the root
 * registry. The key's hexadecimal text is turned into bytes during compilation, so a malformed
 * setting never reaches a running program.
 */
#include "signature/anchor.h"

#include <array>

#include "qon/number_text.h"
#include "signature/file_format.h"

namespace navt {
namespace {

// The tests' own (tool/test_authority.h).
#ifdef SIGNATURE_ANCHOR_KEY
constexpr bool kIsTestAnchor = false;
#else
constexpr bool kIsTestAnchor = true;
#define SIGNATURE_ANCHOR_KEY                                         \
  "50e21fa4961e75ae0437625fa98438578e7c63dcca44726300b4e6d2752216b8" \
  "2719206d2ee85c4b6e3de9dcc2b5e1323c360d3718990d30c3a396a5f0e285e2"
#endif

constexpr int ValueOf(char digit) {
  const int value = qon::HexDigitValue(static_cast<unsigned char>(digit));
  // Called only in a constant expression, so reaching the throw stops the build instead of raising
  // an exception.
  return value >= 0 ? value
                    : throw "SIGNATURE_ANCHOR_KEY holds something else than hexadecimal digits";
}

constexpr auto kAnchorKey = [] {
  constexpr std::string_view digits = SIGNATURE_ANCHOR_KEY;
  static_assert(digits.size() == 2 * kKeySize, "SIGNATURE_ANCHOR_KEY has x and y, 64 digits each");
  std::array<char, kKeySize> key{};
  for (std::size_t i = 0; i < key.size(); ++i) {
    // Two digits make one byte, high half first: "a4" gives 10 << 4 | 4, which is 0xA4.
    key[i] = static_cast<char>(ValueOf(digits[2 * i]) << 4 | ValueOf(digits[2 * i + 1]));
  }
  return key;
}();

}  // namespace

bool IsTestAnchor() { return kIsTestAnchor; }

NodePtr MakeAnchorRegistry() {
  NodePtr registry = Node::Create(kRegistryNode);
  if (!registry) return nullptr;
  Node* const key =
      registry->CreateChild(MakeId(kKeyKind, 0x5348), {kAnchorKey.data(), kAnchorKey.size()});
  key->SetProperty(kTargetProperty, kRootRegistry);
  return registry;
}

}  // namespace navt
