/*
 * Fakes detected objects and the services that read them, all from memory. A DetectedObject
 * answers property queries and reads at an offset from the strings it was made with, and hands out
 * its UserContext as a further object. CreateProxy wraps such an object in an IoProxy, which adds
 * a position and so makes a stream of it. GetMd5 reads a stream to its end and hashes what came.
 * CodePath stands apart and works on the text of a path alone.
 */
#include "platform/testing/object_services.h"

#include <openssl/evp.h>

#include <algorithm>

#include "platform/testing/host_service.h"

namespace fake {
namespace {

const HostService<ObjectServices, product::IModuleMd5Provider, product::IFilePathCoder,
                  product::IIoProxyFactory>
    kService;

// Reads an object of the older framework. It must live as long.
class IoProxy final : public qon::Object<qon::IStream> {
 public:
  explicit IoProxy(tessel::IoObject& io) : m_io(io) {}
  qon::result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
    // Zero beforehand, so a ReadAt that fails without setting it leaves the position where it was.
    std::uint32_t done = 0;
    const qon::result_t result = m_io.ReadAt(m_position, buffer, count, done);
    m_position += done;
    *read = done;
    // A result that isn't negative becomes sOk, and the caller learns of a short read from the
    // count alone.
    return result < 0 ? result : qon::sOk;
  }
  qon::result_t Seek(std::uint32_t, std::int64_t offset, std::uint64_t*) override {
    m_position = offset;
    return qon::sOk;
  }

 private:
  tessel::IoObject& m_io;
  std::uint64_t m_position = 0;
};

}  // namespace

tessel::result_t UserContext::AccessProperty(tessel::PropertyId id,
                                             tessel::PropertyAccess& access) {
  if (id == tessel::user_context::kIsInMemory) return tessel::AccessValue(isInMemory, access);
  // A text that was never set reads as empty, not as an unknown property, because the lookup adds
  // an empty entry for it.
  return tessel::AccessText(m_texts[id], access);
}

tessel::result_t DetectedObject::AccessProperty(tessel::PropertyId id,
                                                tessel::PropertyAccess& access) {
  if (id == kName) return tessel::AccessText(m_name, access);
  if (id == tessel::detected_object::kParent) return tessel::AccessValue(m_parent, access);
  // All bits of kObjectProperty must be set in the id; each id that passes gets the same context.
  if ((id & tessel::kObjectProperty) != tessel::kObjectProperty) return kUnknownProperty;
  tessel::Object* object = &context;
  return tessel::AccessValue(object, access);
}

tessel::result_t DetectedObject::GetSize(std::uint64_t& size) {
  size = claimedSize == kOwnSize ? m_content.size() : claimedSize;
  return qon::sOk;
}

tessel::result_t DetectedObject::ReadAt(std::uint64_t offset, void* buffer, std::uint32_t size,
                                        std::uint32_t& read) {
  // string::copy throws when it starts beyond the end, so the offset is capped. With 10 bytes of
  // content, offset 8 and size 4 give 2 bytes and kEndOfData; offset 50 starts at 10 and gives
  // none.
  const std::size_t start = std::min<std::size_t>(offset, m_content.size());
  read = static_cast<std::uint32_t>(m_content.copy(static_cast<char*>(buffer), size, start));
  return read < size ? kEndOfData : qon::sOk;
}

ObjectServices::ObjectServices() = default;
ObjectServices::~ObjectServices() = default;

qon::result_t ObjectServices::GetMd5(qon::IStream* file, std::array<std::uint8_t, 16>& md5) {
  std::string content;
  char buffer[4096];
  // The 1 only lets the loop begin. The append runs after each successful read and before the test
  // for zero, so the last, empty read adds nothing. Reading starts wherever the stream stands.
  for (std::uint32_t read = 1; read != 0; content.append(buffer, read)) {
    const qon::result_t result = file->Read(buffer, sizeof buffer, &read);
    if (!qon::QON_SUCCEEDED(result)) return result;
  }
  const int isDone =
      EVP_Digest(content.data(), content.size(), md5.data(), nullptr, EVP_md5(), nullptr);
  return isDone ? qon::sOk : qon::eUnspecified;
}

qon::result_t ObjectServices::CodePath(const std::u16string& path, std::u16string& coded,
                                       std::uint32_t& kind) {
  constexpr std::uint32_t kOnDrive = 1;
  // C:\a.zip becomes \a.zip with kind 1. A bare C: is too short, and a network path has no colon
  // in second place; both are refused.
  if (path.size() < 3 || path[1] != u':') return qon::eInvalidPathName;
  coded = path.substr(2);
  kind = kOnDrive;
  return qon::sOk;
}

qon::result_t ObjectServices::CreateProxy(std::uint32_t objectType, tessel::Object* object,
                                          std::uint32_t, qon::IStream** proxy) {
  auto* io = dynamic_cast<tessel::IoObject*>(object);
  // A null object fails here too, as dynamic_cast gives null for null. On success Detach leaves
  // the proxy's reference to the caller.
  if (objectType != kIoObject || !io) return qon::eInvalidType;
  *proxy = qon::MakeObject<IoProxy>(*io).Detach();
  return qon::sOk;
}

}  // namespace fake
