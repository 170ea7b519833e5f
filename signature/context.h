// What a context keeps between its calls: the accepted registries and all that follows from them.
#pragma once

#include <memory>
#include <optional>

#include "signature/catalogue.h"
#include "signature/gost_signature.h"
#include "signature/navt.h"
#include "signature/property_tree.h"

namespace navt {

inline constexpr Identifier kContextNode = 0x01150000;
inline constexpr Identifier kListNode = 0x01000000;

// Children of the context's node.
inline constexpr Identifier kAcceptedRoot = 0x01170000;
inline constexpr Identifier kIntermediateSet = 0x01180000;
inline constexpr Identifier kObjectRegistrySets = 0x01190000;  // plus 16 bits of the identifier
inline constexpr Identifier kRegistryIndex = 0x011A0000;
inline constexpr std::uint16_t kVerifiedDigestKind = 0x2A14;

// The digest of an accepted registry.
inline constexpr Identifier kDigestProperty = 0x2A140000;

class Context : public Allocated {
 public:
  Context(NodePtr root, navt_files* hostFiles) : node(std::move(root)), files(hostFiles) {
    verifier.emplace();
    if (files) files->AddRef();
  }
  ~Context() {
    if (files) files->Release();
  }

  const Node* RootRegistry() const { return node->FindChild(kAcceptedRoot); }
  const Node* Intermediates() const { return node->FindChild(kIntermediateSet); }
  // Identifiers that differ only above bit 15 share one set.
  static Identifier SetOf(std::uint32_t registry) {
    return kObjectRegistrySets | (registry & 0xFFFF);
  }
  Catalogue& CatalogueOf(const Node& registry);

  const NodePtr node;
  navt_files* const files;
  std::optional<Verifier> verifier;

 private:
  Vector<Catalogue> m_catalogues;
};

}  // namespace navt
