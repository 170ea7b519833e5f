// The host's storages: trees of named values, whether they lie in the registry, in an XML or in a
// JSON document, and the serialisers that put whole records into them.
//
//   const auto factory = GetInterface<IXmlStorageFactory>(locator);
//   factory->CreateXmlStorageFromFile(path, false, storage.Ref());
//   GetInterface<IStorageSerializer>(locator)->Serialize(storage.Get(), settings);
//   storage->Flush();
//
// Whoever reads a record gets it whole or not at all: after a failure it is as it was. Fields that
// the storage doesn't name keep their values, and names that the record doesn't know are ignored.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/qon/stream.h"
#include "qon/record.h"

namespace qon {

// What a storage holds, as a value: named members in their order. The members of a list have no
// names.
struct StorageContent {
  struct Member {
    std::string name;
    variant_t value;                       // a number, a text, a date or a blob
    std::shared_ptr<StorageContent> node;  // in place of the value
    bool operator==(const Member& other) const {
      return name == other.name && value == other.value && !node == !other.node &&
             (!node || *node == *other.node);
    }
  };
  SerialId type = 0;  // of the record that is written here; may be 0
  bool isList = false;
  std::vector<Member> members;

  bool operator==(const StorageContent&) const = default;
};

struct IStorage : IObject {
  static constexpr InterfaceId iid = 0x65507D12;
  // What isn't there: 0x80010103 for a node, 0x80010102 for a value.
  virtual result_t GetNode(const std::string& name, IStorage** out) { return eNotImplemented; }
  virtual result_t GetNode(std::size_t index, IStorage** out) { return eNotImplemented; }
  virtual result_t GetNodesCount(std::size_t& count) { return eNotImplemented; }
  // Opens a node for writing and makes it when it is missing.
  virtual result_t CreateNode(const std::string& name, IStorage** out) { return eNotImplemented; }
  virtual result_t RemoveNode(const std::string& name) { return eNotImplemented; }
  virtual result_t GetValue(const std::string& name, variant_t& value) { return eNotImplemented; }
  virtual result_t SetValue(const std::string& name, const variant_t& value) {
    return eNotImplemented;
  }
  // The nodes may be the storage's own: they are not to be changed.
  virtual result_t GetContent(StorageContent& content) { return eNotImplemented; }
  // Replaces everything that the storage holds.
  virtual result_t SetContent(const StorageContent& content) { return eNotImplemented; }
  // Completes the document: until then its text, file or stream is as it was.
  virtual result_t Flush() { return eNotImplemented; }
};

struct IRegistryStorageFactory : IObject {
  static constexpr InterfaceId iid = 0x65507D11;
  // The path begins with "hklm\"; a missing key is made when `create` is set.
  virtual result_t OpenStorage(const std::string& path, IStorage** out, bool create) {
    return eNotImplemented;
  }
};

// A storage that is not read-only may begin empty, without a file or with an empty text.
struct IXmlStorageFactory : IObject {
  static constexpr InterfaceId iid = 0x570372FA;
  // Flush replaces the text, which must live as long as a storage that is not read-only.
  virtual result_t CreateXmlStorageFromString(std::u16string& text, bool readOnly, IStorage** out) {
    return eNotImplemented;
  }
  virtual result_t CreateXmlStorageFromFile(const std::u16string& path, bool readOnly,
                                            IStorage** out) {
    return eNotImplemented;
  }
};

// A JSON document knows fewer types than the others: every text is wide, every number has 64 bits.
struct IJsonStorageFactory : IObject {
  static constexpr InterfaceId iid = 0x2D52630A;
  // Flush writes the document at the stream's position.
  virtual result_t CreateJsonStorage(IStream* stream, IStorage** out) { return eNotImplemented; }
  // Reads the document that begins at the stream's position.
  virtual result_t OpenJsonStorage(IStream* stream, IStorage** out) { return eNotImplemented; }
};

// A failed operation says where it failed in `error`, if there is one: "Object name: ScanFinished,
// Field name: threats, Index: 2".
struct IStorageSerializer : IObject {
  static constexpr InterfaceId iid = 0x16FB48D6;
  virtual result_t Serialize(IStorage* storage, const RecordRef& record,
                             std::string* error = nullptr) {
    return eNotImplemented;
  }
  virtual result_t Deserialize(IStorage* storage, const RecordRef& record,
                               std::string* error = nullptr) {
    return eNotImplemented;
  }
  // Makes the record of the type that was written; 0x80000076 when nobody declares that type.
  virtual result_t DeserializeAny(IStorage* storage, anyptr_t& record,
                                  std::string* error = nullptr) {
    return eNotImplemented;
  }
};

// The older way to the same two: a writer over a stream, which Flush completes, and a serialiser.
struct IJsonWriterFactory : IObject {
  static constexpr InterfaceId iid = 0xFA2D0570;
  virtual result_t CreateWriter(IStream* stream, IStorage** out) { return eNotImplemented; }
};
struct ISerializerFactory : IObject {
  static constexpr InterfaceId iid = 0xE2F30FB9;
  virtual result_t CreateSerializer(IStorageSerializer** out) { return eNotImplemented; }
};

struct IBinarySerializer : IObject {
  static constexpr InterfaceId iid = 0xED899BA5;
  virtual result_t CalculateBufferSize(const RecordRef& record, std::size_t& size,
                                       std::string* error = nullptr) {
    return eNotImplemented;
  }
  virtual result_t Serialize(const RecordRef& record, std::span<std::uint8_t> buffer,
                             std::string* error = nullptr) {
    return eNotImplemented;
  }
  virtual result_t Deserialize(std::span<const std::uint8_t> bytes, const RecordRef& record,
                               std::string* error = nullptr) {
    return eNotImplemented;
  }
};
struct IBinarySerializerFactory : IObject {
  static constexpr InterfaceId iid = 0xED899BA4;
  virtual result_t CreateSerializer(IBinarySerializer** out) { return eNotImplemented; }
};

// The record types that the process knows; 0x80000076 for others.
struct IMetaInfoProvider : IObject {
  static constexpr InterfaceId iid = 0xA53230CB;
  virtual result_t GetDescriptor(SerialId id, const TypeRecord** out) { return eNotImplemented; }
  // Records of different types are different; others are compared field by field.
  virtual result_t Compare(const RecordRef& a, const RecordRef& b, bool& equal) {
    return eNotImplemented;
  }
};
struct IDescriptorProvider : IMetaInfoProvider {
  using Base = IMetaInfoProvider;
  static constexpr InterfaceId iid = 0xFE7DA4E6;
};

}  // namespace qon
