/*
 * Reads an entry's data from memory or through the host's file functions, then hashes it and
 * verifies its signature. OpenEntry picks a source by the node's kind; ComputeDigest pulls
 * portions from it until an empty one and keeps the scan, on which Digest and CheckSignature rely.
 * Sources report a failed read by throwing BadData, which ComputeDigest turns into a result code.
 */
#include "signature/entry.h"

#include <algorithm>

namespace navt {
namespace {

// The caller's buffer: all of the data, or a window that its function fills.
class BufferSource final : public Source {
 public:
  explicit BufferSource(const Node& entry)
      : m_buffer(entry.Own().Address<char>()),
        m_capacity(entry.DwordProperty(kSizeProperty)),
        m_refill(entry.AddressProperty<std::remove_pointer_t<navt_refill>>(kRefillProperty)),
        m_context(entry.AddressProperty<void>(kRefillContextProperty)) {}
  ~BufferSource() override {
    // Sent even when reading stopped early or threw, so the caller's function can always clean up.
    if (m_refill) m_refill(m_context, m_buffer, m_capacity, kFinished);
  }

  std::string_view Next() override {
    // Without a function the whole buffer is handed out once; the capacity is then 0, so the
    // second call returns the empty view that ends the reading.
    if (!m_refill) return {m_buffer, std::exchange(m_capacity, 0)};
    if (!m_isStarted && m_refill(m_context, m_buffer, m_capacity, kRewind) < 0) throw BadData();
    const int size = m_refill(m_context, m_buffer, m_capacity, kFill);
    // The first window must hold at least the 8 bytes of a registry header. Later ones may be
    // empty, which marks the end; a negative size fails in either case.
    const int least = m_isStarted ? 0 : static_cast<int>(kRegistryHeaderSize);
    if (size < least || static_cast<std::uint32_t>(size) > m_capacity) throw BadData();
    m_isStarted = true;
    return {m_buffer, static_cast<std::size_t>(size)};
  }

 private:
  enum Operation { kRewind = 1, kFill = 2, kFinished = 4 };

  char* m_buffer;
  std::uint32_t m_capacity;
  navt_refill m_refill;
  void* m_context;
  bool m_isStarted = false;
};

class FileSource final : public Source {
 public:
  FileSource(navt_files& files, const char* name) : m_files(files) {
    // The values are those that CreateFile takes on Windows.
    constexpr std::uint32_t kRead = 0x80000000, kShareRead = 1, kOpenExisting = 3,
                            kRandomAccess = 0x10000000;
    m_file = files.Open(name, kRead, kShareRead, nullptr, kOpenExisting, kRandomAccess, 0);
  }
  ~FileSource() override {
    if (IsOpen()) m_files.Close(m_file);
  }

  bool IsOpen() const { return m_file != -1; }

  // The size of the file, for which the buffer is made.
  std::uint32_t Start() {
    m_files.Seek(m_file, 0, nullptr, 0);
    const std::uint32_t size = m_files.Size(m_file, nullptr);
    // A file of 100 bytes gets a buffer of 100, one of 100000 gets 32767 and is read in several
    // portions.
    m_buffer.resize(std::min(size, kPortion));
    return size;
  }

  std::string_view Next() override {
    std::uint32_t size = 0;
    const auto capacity = static_cast<std::uint32_t>(m_buffer.size());
    if (!m_files.Read(m_file, m_buffer.data(), capacity, &size, nullptr)) throw BadData();
    // The view points into m_buffer, so the next call overwrites it. At the end of the file it is
    // empty.
    return std::string_view(m_buffer).substr(0, size);
  }

 private:
  static constexpr std::uint32_t kPortion = 32767;

  navt_files& m_files;
  std::intptr_t m_file;
  Bytes m_buffer;
};

navt_result OpenFile(const Context& context, const Node& node, navt_result openFailure,
                     SourcePtr* source) {
  if (!context.files) return NAVT_ERR_NO_IO;
  if (node.Value().empty()) return NAVT_ERR_SIGNATURE_INVALID;
  // The value is a view without a promised terminating zero, hence the copy; it lives until the
  // constructor has opened the file.
  auto file = std::make_unique<FileSource>(*context.files, Bytes(node.Value()).c_str());
  if (!file->IsOpen()) return openFailure;
  try {
    if (file->Start() == 0) return NAVT_ERR_EMPTY_OBJECT;
  } catch (const std::bad_alloc&) {
    return NAVT_ERR_NO_READ_BUFFER;
  }
  *source = std::move(file);
  return NAVT_OK;
}

}  // namespace

bool IsObject(const Node& node) {
  const std::uint16_t kind = KindOf(node.Id());
  return kind == kObjectFile || kind == kObjectBuffer || kind == kObjectValue;
}

bool IsRegistry(const Node& node) {
  const std::uint16_t kind = KindOf(node.Id());
  return kind == kRegistryFile || kind == kRegistryBuffer;
}

bool IsIndex(const Node& node) {
  const std::uint16_t kind = KindOf(node.Id());
  return kind == kIndexFile || kind == kIndexBuffer;
}

bool IsEntry(const Node& node) {
  return IsObject(node) || IsRegistry(node) || IsIndex(node) ||
         KindOf(node.Id()) == kIndexEntryKind;
}

navt_result OpenEntry(const Context& context, const Node& node, navt_result openFailure,
                      SourcePtr* source) {
  switch (KindOf(node.Id())) {
    case kObjectBuffer:
    case kRegistryBuffer:
    case kIndexBuffer:
      if (!node.Own().Address<char>() || node.DwordProperty(kSizeProperty) == 0) {
        return NAVT_ERR_BAD_BUFFER;
      }
      *source = std::make_unique<BufferSource>(node);
      return NAVT_OK;
    case kObjectFile:
    case kRegistryFile:
    case kIndexFile:
      return OpenFile(context, node, openFailure, source);
    // Object values and index entries end here, as they have no data to open.
    default:
      return NAVT_ST_NOT_VERIFIED;
  }
}

navt_result Entry::ComputeDigest(const Context& context) try {
  // A second call costs nothing, and an object value already holds its digest.
  if (m_scan || KindOf(m_node->Id()) == kObjectValue) return NAVT_OK;
  m_node->RemoveProperty(kSignerValueProperty);  // of what the entry held in an earlier call
  SourcePtr source;
  const navt_result result = OpenEntry(context, *m_node, NAVT_ERR_OPEN_OBJECT, &source);
  if (result != NAVT_OK) return result;

  FileScanner scanner;
  for (std::string_view data = source->Next(); !data.empty(); data = source->Next()) {
    scanner.Update(data);
  }
  FileScan scan = scanner.Finish();
  // Each parameter continues from the hash so far, so the order of the properties changes the
  // digest.
  for (const Cell& property : m_node->Properties()) {
    if (KindOf(property.Id()) == kParameterKind) scan.FoldInParameter(property.Value());
  }
  // Set only after everything was read: a failed attempt leaves no scan, and the next call reads
  // again.
  m_scan = scan;
  return NAVT_OK;
} catch (const BadData&) {
  return NAVT_ERR_SIGNATURE_INVALID;
}

// Without a scan this is the node's own value, which for a file entry is its name. Call
// ComputeDigest first and check its result.
std::string_view Entry::Digest() const { return m_scan ? View(m_scan->digest) : m_node->Value(); }

navt_result Entry::CheckSignature(Context& context, const Keys& keys) {
  if (KindOf(m_node->Id()) == kObjectValue) return NAVT_ERR_SIGNATURE_INVALID;
  const navt_result digestResult = ComputeDigest(context);
  if (digestResult != NAVT_OK) return digestResult;
  if (!HasSignature()) return NAVT_ERR_SIGNATURE_INVALID;
  // Stored before any key is tried, so it stays on the node even when verification fails.
  m_node->SetProperty(kSignerValueProperty, BytesOf(m_scan->signerValue));

  // Remains the answer when the list of keys is empty.
  navt_result result = NAVT_ERR_NO_KEYS;
  for (const Node* key : keys) {
    Bytes bytes(key->Value());
    result =
        VerifyRecord(context.verifier ? &*context.verifier : nullptr,
                     {m_scan->record.data(), m_scan->record.size()}, m_scan->signedDigest, bytes);
    if (result == NAVT_OK) {
      signer = key;
      break;
    }
  }
  return result;
}

std::optional<std::uint32_t> Entry::Attribute(std::uint16_t number) const {
  // Attribute 4, for example, is looked up as 0x2A5A0004. A missing one gives nullopt, which keeps
  // it apart from a stored 0.
  const Cell* const attribute = m_node->FindProperty(kAttributeProperties + number);
  return attribute ? std::optional(attribute->Dword()) : std::nullopt;
}

}  // namespace navt
