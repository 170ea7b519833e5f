// The entries of a parameter list, as a call works on them: their data is read once, and what was
// learned of them lies here until the call writes the outcome back.
#pragma once

#include <optional>
#include <string_view>

#include "signature/context.h"
#include "signature/file_scan.h"
#include "signature/registry_reader.h"

namespace navt {

// Kinds of entries.
inline constexpr std::uint16_t kObjectFile = 0x2A0A;
inline constexpr std::uint16_t kObjectBuffer = 0x2A0B;
inline constexpr std::uint16_t kObjectValue = 0x2A0C;  // holds its digest
inline constexpr std::uint16_t kRegistryFile = 0x2A50;
inline constexpr std::uint16_t kRegistryBuffer = 0x2A51;
inline constexpr std::uint16_t kIndexFile = 0x2A0E;
inline constexpr std::uint16_t kIndexBuffer = 0x2A0F;

bool IsObject(const Node& node);
bool IsRegistry(const Node& node);
bool IsIndex(const Node& node);
bool IsEntry(const Node& node);

// Properties of entries. A list keeps its last result in the same one as an entry its status.
inline constexpr Identifier kStatusProperty = 0x09280001;
inline constexpr Identifier kSizeProperty = 0x090B0001;
inline constexpr Identifier kRefillProperty = 0x2A0B0002;
inline constexpr Identifier kRefillContextProperty = 0x2A0B0003;
inline constexpr Identifier kSignerValueProperty = 0x106E0003;
inline constexpr Identifier kAttributeProperties = 0x2A5A0000;  // plus the attribute's number
// How an object was verified: it answers in place of attribute 4, which names the object's registry
// and stays for the next check.
inline constexpr Identifier kVerifiedByProperty = 0x2A5B0004;
inline constexpr std::uint16_t kParameterKind = 0x2A64;

using Keys = Vector<const Node*>;

// The data of an entry. `openFailure` is the code for a file that cannot be opened.
navt_result OpenEntry(const Context& context, const Node& node, navt_result openFailure,
                      SourcePtr* source);

class Entry {
 public:
  explicit Entry(Node& node) : m_node(&node) {}

  Node& GetNode() const { return *m_node; }

  // The digest over the whole entry, by which catalogues list it.
  navt_result ComputeDigest(const Context& context);
  std::string_view Digest() const;
  // With the first key that verifies; otherwise the code of the last one.
  navt_result CheckSignature(Context& context, const Keys& keys);
  bool HasSignature() const { return m_scan && m_scan->hasRecord; }

  std::optional<std::uint32_t> Attribute(std::uint16_t number) const;

  navt_result status = NAVT_ST_NOT_PROCESSED;
  bool isDone = false;
  std::uint32_t verifiedBy = 0;  // objects
  std::uint32_t acceptedAs = 0;  // registries: the identifier
  const Node* signer = nullptr;  // the key that verified the signature
  NodePtr tree;                  // a registry that was read while another one was looked for

 private:
  Node* m_node;
  std::optional<FileScan> m_scan;
};

}  // namespace navt
