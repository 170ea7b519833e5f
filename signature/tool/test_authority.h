// What tests need to have data verified: the chain of registries that starts at the tests' anchor
// key, and files signed by its last key. The private keys lie here for all to see; a product is
// built with an anchor of its own.
#pragma once

#include <string>
#include <string_view>

#include "signature/tool/registry_writer.h"
#include "signature/tool/signer.h"

namespace signing {

// Signs root key registries, intermediate ones, and data with object registries.
extern const PrivateKey kTestAnchorKey, kTestRootKey, kTestDataKey;

// The object registries that the tests' intermediate registry admits.
inline constexpr std::uint32_t kTestCatalogue = 0x100, kOtherTestCatalogue = 0x200;

// The contents of "zt.pbv" and "oper.pbv".
std::string TestRootRegistry();
std::string TestIntermediateRegistry();
// A catalogue of files (DigestForCatalogue).
std::string TestCatalogue(const std::vector<std::string>& digests,
                          std::uint32_t id = kTestCatalogue);
// Data as the maker would sign it; `fileName` may be a whole path.
std::string SignForTests(std::string_view data, std::u16string_view fileName);

}  // namespace signing
