#include "signature/tool/test_authority.h"

#include "signature/signature_check.h"

namespace signing {
namespace {

PrivateKey KeyOf(char byte) {
  PrivateKey key;
  key.fill(byte);
  return key;
}

}  // namespace

const PrivateKey kTestAnchorKey = KeyOf(0x11), kTestRootKey = KeyOf(0x22),
                 kTestDataKey = KeyOf(0x33);

std::string TestRootRegistry() {
  return SignFile(
      KeyRegistry(navt::kRootRegistry, {{PublicKeyOf(kTestRootKey), navt::kIntermediateRegistry}}),
      kTestAnchorKey);
}

std::string TestIntermediateRegistry() {
  const PublicKey key = PublicKeyOf(kTestDataKey);
  return SignFile(
      KeyRegistry(navt::kIntermediateRegistry, {{key, kTestCatalogue}, {key, kOtherTestCatalogue}}),
      kTestRootKey);
}

std::string TestCatalogue(const std::vector<std::string>& digests, std::uint32_t id) {
  return SignFile(CatalogueRegistry(id, digests), kTestDataKey);
}

std::string SignForTests(std::string_view data, std::u16string_view fileName) {
  return SignFile(data, kTestDataKey, signature::MakeObjectName(fileName));
}

}  // namespace signing
