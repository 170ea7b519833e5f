// The serialisers of all formats, and the record types that they know.
#include "platform/qon/document.h"
#include "platform/qon/record_content.h"
#include "platform/qon/storage_factories.h"

namespace fake {
namespace {

using qon::objptr_t;
using qon::QON_SUCCEEDED;
using qon::RecordRef;
using qon::result_t;
using qon::StorageContent;

class Serializers final
    : public qon::Object<qon::IStorageSerializer, qon::IBinarySerializer, qon::ISerializerFactory,
                         qon::IBinarySerializerFactory> {
 public:
  result_t Serialize(qon::IStorage* storage, const RecordRef& record, std::string* error) override {
    if (!storage) return qon::eInvalidArgument;
    StorageContent content;
    const result_t result = ToContent(record, content, error);
    return QON_SUCCEEDED(result) ? storage->SetContent(content) : result;
  }

  result_t Deserialize(qon::IStorage* storage, const RecordRef& record,
                       std::string* error) override {
    return Read(storage, record, error);
  }

  result_t DeserializeAny(qon::IStorage* storage, qon::anyptr_t& record,
                          std::string* error) override {
    return Read(storage, record, error);
  }

  result_t CalculateBufferSize(const RecordRef& record, std::size_t& size,
                               std::string* error) override {
    StorageContent content;
    const result_t result = ToContent(record, content, error);
    if (QON_SUCCEEDED(result)) size = ToBinary(content).size();
    return result;
  }

  result_t Serialize(const RecordRef& record, std::span<std::uint8_t> buffer,
                     std::string* error) override {
    StorageContent content;
    const result_t result = ToContent(record, content, error);
    if (!QON_SUCCEEDED(result)) return result;
    const std::string bytes = ToBinary(content);
    if (bytes.size() > buffer.size()) return qon::eBufferTooSmall;
    std::copy(bytes.begin(), bytes.end(), buffer.begin());
    return qon::sOk;
  }

  result_t Deserialize(std::span<const std::uint8_t> bytes, const RecordRef& record,
                       std::string* error) override {
    StorageContent content;
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const result_t result = FromBinary(text, content);
    return QON_SUCCEEDED(result) ? FromContent(content, record, error) : result;
  }

  result_t CreateSerializer(qon::IStorageSerializer** out) override {
    AddRef();
    *out = this;
    return qon::sOk;
  }
  result_t CreateSerializer(qon::IBinarySerializer** out) override {
    AddRef();
    *out = this;
    return qon::sOk;
  }

 private:
  template <class Record>
  static result_t Read(qon::IStorage* storage, Record& record, std::string* error) {
    if (!storage) return qon::eInvalidArgument;
    StorageContent content;
    const result_t result = storage->GetContent(content);
    return QON_SUCCEEDED(result) ? FromContent(content, record, error) : result;
  }
};

class DescriptorProvider final : public qon::Object<qon::IDescriptorProvider> {
 public:
  result_t GetDescriptor(qon::SerialId id, const qon::TypeRecord** out) override {
    *out = qon::FindType(id);
    return *out ? qon::sOk : qon::eMetaInformationNotFound;
  }

  result_t Compare(const RecordRef& a, const RecordRef& b, bool& equal) override {
    StorageContent contentOfA, contentOfB;
    result_t result = ToContent(a, contentOfA);
    if (QON_SUCCEEDED(result)) result = ToContent(b, contentOfB);
    equal = QON_SUCCEEDED(result) && contentOfA == contentOfB;
    return result;
  }
};

}  // namespace

objptr_t<qon::IStorageSerializer> CreateSerializers() { return qon::MakeObject<Serializers>(); }

objptr_t<qon::IDescriptorProvider> CreateDescriptorProvider() {
  return qon::MakeObject<DescriptorProvider>();
}

}  // namespace fake
