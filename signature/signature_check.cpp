#include "signature/signature_check.h"

#include <array>
#include <limits>
#include <mutex>

#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/trace.h"
#include "qon/utf.h"
#include "signature/navt_session.h"

namespace signature {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;

constexpr const char* kSource = "check_navt_signature";

// A failed check is traced by its place and expression, then a message. The line is a fixed name of
// the place and doesn't follow the code.
result_t Checked(qon::ITracer* tracer, std::uint32_t line, const char* expression, result_t result,
                 std::string_view message = {}, std::u16string_view detail = {}) {
  if (QON_SUCCEEDED(result)) return result;
  return qon::TraceFailedResult(tracer, kSource, line, expression, result,
                                std::string(message) + qon::ToUtf8(detail));
}

bool Checked(qon::ITracer* tracer, std::uint32_t line, const char* expression, bool condition,
             std::string_view message = {}) {
  return qon::TraceFailedCheck(tracer, kSource, line, expression, condition, message);
}

// The library counts in 32 bits.
bool IsCheckable(std::uint64_t size) {
  return size > 0 && size <= std::numeric_limits<std::uint32_t>::max();
}

result_t Resize(qon::ITracer* tracer, Buffer& data, std::uint64_t size) {
  if (!IsCheckable(size)) {
    QON_TRACE(tracer, 300) << "signcheck\tInvalid file size";
    return qon::eInvalidSize;
  }
  try {
    data.resize(size);
  } catch (const std::bad_alloc&) {
    return qon::eOutOfMemory;
  }
  return qon::sOk;
}

// A file to be checked is opened without sharing. Checks on several threads may read the same one
// and must not shut each other out: each holds the file's lock meanwhile. Those who read other
// files hardly ever wait for it.
std::mutex& LockOfFile(std::u16string_view path) {
  static std::array<std::mutex, 64> locks;
  return locks[std::hash<std::u16string>()(MakeObjectName(path)) % locks.size()];
}

result_t ReadFile(qon::ITracer* tracer, std::u16string_view path, std::uint32_t share,
                  Buffer& data) {
  qon::File file;
  result_t result = Checked(
      tracer, 64,
      "file.Create(filePath.c_str(), qon::file_flags::ReadAccess, qon::file_flags::OpenExisting, "
      "qon::file_flags::Normal)",
      file.Open(path, qon::File::kRead | share, qon::File::kOpenExisting,
                windows::FILE_ATTRIBUTE_NORMAL),
      "signcheck\tCan not open file ", path);
  if (!QON_SUCCEEDED(result)) return result;
  std::uint64_t size = 0;
  result = Checked(tracer, 72, "file.GetSize(size)", file.GetSize(size),
                   "signcheck\tCan determine file size ", path);
  if (!QON_SUCCEEDED(result)) return result;
  result = Resize(tracer, data, size);
  if (!QON_SUCCEEDED(result)) return result;
  std::size_t read = 0;
  result = file.Read(data.data(), data.size(), read);
  if (read != data.size()) data.clear();  // a part says nothing of the whole
  return result;
}

result_t GetSize(qon::ITracer* tracer, qon::IStream* storage, std::uint64_t& size) {
  if (!storage) return qon::eInvalidArgument;
  const result_t result = Checked(tracer, 89, "storage->GetSize(size)", storage->GetSize(&size),
                                  "signcheck\tCan determine storage size ");
  if (!QON_SUCCEEDED(result) || size != 0) return result;
  QON_TRACE(tracer, 300) << "signcheck\tInvalid storage size";
  return qon::eInvalidSize;
}

// Hands a storage to the library piece by piece.
class StoragePortions {
 public:
  StoragePortions(qon::IStream& storage, std::uint64_t size, const std::function<bool()>& isWanted)
      : m_storage(storage), m_size(size), m_isWanted(isWanted) {}

  const Buffer& Window() const { return m_window; }
  // A failure when the library has not seen all that there is.
  result_t Result() const { return m_result; }

  static int Refill(void* self, void* buffer, std::uint32_t capacity, int operation) {
    constexpr int kRewind = 1, kFill = 2;
    auto& portions = *static_cast<StoragePortions*>(self);
    if (operation == kRewind) return portions.Rewind();
    return operation == kFill ? portions.Fill(static_cast<char*>(buffer), capacity) : 0;
  }

 private:
  // These answer -1 after a failure, as the library expects it.
  int Rewind() {
    m_position = 0;
    m_result =
        qon::Guard(nullptr, [this] { return m_storage.Seek(qon::IStream::kStart, 0, nullptr); });
    return QON_SUCCEEDED(m_result) ? 0 : -1;
  }

  int Fill(char* buffer, std::uint32_t capacity) {
    std::uint32_t size = 0;
    m_result = qon::Guard(nullptr, [&] { return Read(buffer, capacity, size); });
    m_position += size;
    const bool isEnd = size < capacity;
    if (isEnd && m_position != m_size && QON_SUCCEEDED(m_result)) m_result = qon::eInvalidSize;
    return QON_SUCCEEDED(m_result) ? static_cast<int>(size) : -1;
  }

  // A stream may hand out less than it is asked for.
  result_t Read(char* buffer, std::uint32_t capacity, std::uint32_t& size) {
    for (std::uint32_t read = 1; read > 0 && size < capacity; size += read) {
      if (m_isWanted && !m_isWanted()) return qon::eCancelled;
      const result_t result = m_storage.Read(buffer + size, capacity - size, &read);
      if (!QON_SUCCEEDED(result)) return result;
    }
    return qon::sOk;
  }

  static constexpr std::size_t kPortion = 256 << 10;

  qon::IStream& m_storage;
  const std::uint64_t m_size;
  const std::function<bool()>& m_isWanted;
  Buffer m_window = Buffer(kPortion);
  std::uint64_t m_position = 0;
  result_t m_result = qon::sOk;
};

// All of the data, or a window that `refill` fills.
struct SignedData {
  const Buffer& window;
  navt_refill refill = nullptr;
  void* refillContext = nullptr;
};

// The list refers to the buffer.
result_t AddBufferedRegistry(qon::ITracer* tracer, navt_list list, std::u16string_view path,
                             Buffer& data) {
  // A backup or an indexer may read the keys, too.
  const result_t result = ReadFile(tracer, path, qon::File::kShareRead, data);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 500) << "signcheck\tCannot add file: \"" << path << "\", result=" << result;
    return result;
  }
  if (data.empty()) {
    QON_TRACE(tracer, 500) << "signcheck\tCannot add file: \"" << path << "\", it is empty.";
    return qon::eInvalidSize;
  }
  navt_list_add_registry_buffer(list, 0, data.data(), static_cast<std::uint32_t>(data.size()),
                                nullptr, nullptr);
  return result;
}

Verdict CheckData(qon::ITracer* tracer, std::u16string_view rootKeyFilePath,
                  std::u16string_view intermediateKeysFilePath, std::u16string_view storageName,
                  const SignedData& data) {
  constexpr const char* kIsOk = "(!((navtResult)^0xe9ba5770))";
  if (!Checked(tracer, 125, "!storageName.empty()", !storageName.empty(),
               "signcheck\tInvalid storage name")) {
    return Verdict::kUndecided;
  }
  // The buffers outlive the lists that refer to them.
  Buffer ztpbvBuffer, operpbvBuffer;
  const NavtSession navt;
  if (!Checked(tracer, 134, "navt.IsValid()", navt.IsValid(),
               "signcheck\tCan not initialize NAVT library")) {
    return Verdict::kUndecided;
  }
  NavtList navtList;
  if (!Checked(tracer, 139, "navtList.IsValid()", navtList.IsValid(),
               "signcheck\tCan not create NAVT parameters list")) {
    return Verdict::kUndecided;
  }
  if (!QON_SUCCEEDED(Checked(
          tracer, 144, "AddBufferedRegistry(tracer, navtList, rootKeyFilePath, ztpbvBuffer)",
          AddBufferedRegistry(tracer, navtList.Get(), rootKeyFilePath, ztpbvBuffer))) ||
      !QON_SUCCEEDED(Checked(
          tracer, 146,
          "AddBufferedRegistry(tracer, navtList, intermediateKeysFilePath, operpbvBuffer)",
          AddBufferedRegistry(tracer, navtList.Get(), intermediateKeysFilePath, operpbvBuffer)))) {
    return Verdict::kUndecided;
  }
  if (!Checked(tracer, 151, kIsOk,
               navt_prepare_registries(navt.Get(), navtList.Get(), 0) == NAVT_OK,
               "signcheck\tRegistries are incorrect") ||
      !Checked(tracer, 153, "navtList.Reset()", navtList.Reset(),
               "signcheck\tCan not recreate NAVT parameters list")) {
    return Verdict::kUndecided;
  }
  const navt_entry object = navt_list_add_object_buffer(
      navtList.Get(), 0, data.window.data(), static_cast<std::uint32_t>(data.window.size()),
      data.refill, data.refillContext);
  const std::u16string name = MakeObjectName(storageName);
  const navt_result nameResult =
      navt_object_add_param(navtList.Get(), object, name.data(),
                            static_cast<std::uint32_t>(name.size() * sizeof(char16_t)));
  if (!Checked(tracer, 164, kIsOk, nameResult == NAVT_OK)) return Verdict::kUndecided;
  const navt_result result = navt_check_objects(navt.Get(), navtList.Get(), 0);
  if (Checked(tracer, 165, kIsOk, result == NAVT_OK)) return Verdict::kValid;
  return result == NAVT_ERR_NOT_TRUSTED ? Verdict::kForged : Verdict::kUndecided;
}

}  // namespace

std::u16string MakeObjectName(std::u16string_view path) {
  std::u16string name(path.substr(qon::filesystem::FindFolderPartEnd(path)));
  qon::filesystem::ToLowerInPlace(name);
  return name + u'\0';
}

result_t ReadFile(qon::ITracer* tracer, std::u16string_view path, Buffer& data) {
  std::scoped_lock lock(LockOfFile(path));
  return ReadFile(tracer, path, /*share=*/0, data);
}

Verdict CheckStorage(qon::ITracer* tracer, std::u16string_view rootKeyFilePath,
                     std::u16string_view intermediateKeysFilePath, std::u16string_view storageName,
                     qon::IStream* storage, const std::function<bool()>& isWanted) {
  const auto isRead = [&](result_t result) {
    return QON_SUCCEEDED(Checked(tracer, 183, "ReadStorage(tracer, storage, storageData)", result,
                                 "Failed read storage ", storageName));
  };
  std::uint64_t size = 0;
  if (!isRead(GetSize(tracer, storage, size))) return Verdict::kUndecided;
  StoragePortions portions(*storage, size, isWanted);
  const Verdict verdict = CheckData(tracer, rootKeyFilePath, intermediateKeysFilePath, storageName,
                                    {portions.Window(), &StoragePortions::Refill, &portions});
  return isRead(portions.Result()) ? verdict : Verdict::kUndecided;
}

bool CheckBufferSignature(qon::ITracer* tracer, std::u16string_view rootKeyFilePath,
                          std::u16string_view intermediateKeysFilePath,
                          std::u16string_view storageName, const Buffer& storage) {
  return Checked(tracer, 127, "!storage.empty()", IsCheckable(storage.size()),
                 "signcheck\tInvalid storage size") &&
         CheckData(tracer, rootKeyFilePath, intermediateKeysFilePath, storageName, {storage}) ==
             Verdict::kValid;
}

bool CheckFileSignature(qon::ITracer* tracer, std::u16string_view rootKeyFilePath,
                        std::u16string_view intermediateKeysFilePath,
                        std::u16string_view targetFilePath) {
  Buffer fileData;
  return QON_SUCCEEDED(Checked(tracer, 172, "ReadFile(tracer, targetFilePath, fileData)",
                               ReadFile(tracer, targetFilePath, fileData), "Failed read file ",
                               targetFilePath)) &&
         CheckBufferSignature(tracer, rootKeyFilePath, intermediateKeysFilePath, targetFilePath,
                              fileData);
}

bool CheckStorageSignature(qon::ITracer* tracer, std::u16string_view rootKeyFilePath,
                           std::u16string_view intermediateKeysFilePath,
                           std::u16string_view storageName, qon::IStream* storage) {
  return CheckStorage(tracer, rootKeyFilePath, intermediateKeysFilePath, storageName, storage) ==
         Verdict::kValid;
}

}  // namespace signature
