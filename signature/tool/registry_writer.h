// Writes registries in every form that the library reads.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "signature/file_format.h"
#include "signature/tool/signer.h"

namespace signing {

// The bytes of a number or the content of a string or byte array, as they stand in the file. A
// string may be none, which differs from an empty one.
using Scalar = std::optional<std::string>;

struct Value {
  Scalar scalar;
  std::vector<Scalar> elements;  // where the identifier says that it is an array
};
Value Dword(std::uint32_t value);

struct Record {
  std::uint32_t id;
  Value value;
  std::vector<std::pair<std::uint32_t, Value>> properties;
  std::vector<Record> children;
};

struct Form {
  std::vector<navt::LayerType> layers;  // from the outermost to the innermost
  std::uint32_t crcInterval = 1020;
  std::uint32_t blockSize = 1024;
};

// `id` is the registry's role or the identifier of an object registry.
std::string WriteRegistry(std::uint32_t id, const Record& root, const Form& form = {},
                          bool several = false);

// A public key as a child of a registry. The library only looks for object registries that a key
// with a constraint names, so one is added to each: a list without parameters satisfies it.
Record KeyRecord(const PublicKey& key, std::uint32_t target, std::uint16_t number);
std::string KeyRegistry(std::uint32_t id,
                        const std::vector<std::pair<PublicKey, std::uint32_t>>& keys);
// Lists files by DigestForCatalogue.
std::string CatalogueRegistry(std::uint32_t id, const std::vector<std::string>& digests);

// The file beside a module that holds its registries; the third one may be empty.
std::string CompanionFile(const std::array<std::string, 3>& registries);

}  // namespace signing
