// Feeds any bytes to the registry reader, as a file and as what lies below its headers, so that the
// fuzzer gets to each layer and to the tree without guessing them.
//
// Watches: registry_reader.cpp property_tree.cpp memory.cpp
// Longest: 20000
#include <cstdlib>
#include <string>

#include "signature/file_format.h"
#include "signature/registry_reader.h"

namespace {

std::string Layer(navt::LayerType type) {
  std::string header(navt::kLayerMagic);
  return header.append(reinterpret_cast<const char*>(&type), sizeof type);
}

void Read(std::string_view file) {
  navt::MemorySource source(file);
  navt::NodePtr tree;
  if (navt::ReadRegistry(source, 0, &tree) != NAVT_OK) return;
  if (!tree || !tree->FindProperty(navt::kTargetProperty)) std::abort();
  for (navt::Node* child = tree->FirstChild(); child; child = child->NextSibling()) {
    if (tree->FindChild(child->Id()) != child) std::abort();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  [[maybe_unused]] static const bool isReady =
      navt::RegisterMemory({std::malloc, std::free}) && (navt::RegisterTrees(), true);
  static const std::string header("ZTrg\1\1\0\0", 8);
  static const std::string history("\0\x20\0\0\0\0", 6);
  static const std::string tree("\xAD\xAD\1\0\0\0\0\0\0\0", 10);
  const std::string_view input(data, size);
  Read(input);
  Read(header + std::string(input));
  Read(header + Layer(navt::LayerType::kPlain) + tree + std::string(input));
  Read(header + Layer(navt::LayerType::kCompressed) + history + std::string(input));
  return 0;
}
