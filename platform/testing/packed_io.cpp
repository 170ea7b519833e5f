/*
 * Packs content in zlib's format and serves packed files to the host as plain streams. Pack makes
 * what a test puts on the disk. PackedIOFactory::Open reads such a file whole, Unpack inflates it
 * in memory, and an UnpackedStream then owns the result, so the file is no longer needed once Open
 * returns.
 */
#include "platform/testing/packed_io.h"

#include <zlib.h>

#include "platform/qon/packed_io.h"
#include "platform/qon/win32_result.h"
#include "platform/testing/host_service.h"
#include "platform/windows/file.h"

namespace fake {
namespace {

// 64 MiB, the limit given for reading the packed file and also the largest buffer that Unpack
// tries.
constexpr std::size_t kMaximum = 64 << 20;

class UnpackedStream final : public qon::Object<qon::IStream> {
 public:
  explicit UnpackedStream(std::string content) : m_content(std::move(content)) {}
  qon::result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
    // Seek never lets the position pass the end, so copy can't throw here. At the end it gives 0
    // bytes, still with sOk.
    const std::size_t size = m_content.copy(static_cast<char*>(buffer), count, m_position);
    m_position += size;
    if (read) *read = static_cast<std::uint32_t>(size);
    return qon::sOk;
  }
  qon::result_t Seek(std::uint32_t origin, std::int64_t offset, std::uint64_t* position) override {
    const std::size_t base = origin == kPosition ? m_position
                             : origin == kEnd    ? m_content.size()
                                                 : 0;
    // A negative offset wraps in unsigned arithmetic: from position 4, -3 gives 1, while -6 gives
    // a huge number and is refused like anything past the end. The end itself is allowed.
    if (base + offset > m_content.size()) return qon::eInvalidArgument;
    m_position = base + offset;
    if (position) *position = m_position;
    return qon::sOk;
  }
  qon::result_t GetSize(std::uint64_t* size) override {
    *size = m_content.size();
    return qon::sOk;
  }

 private:
  const std::string m_content;
  std::size_t m_position = 0;
};

bool Unpack(const std::string& packed, std::string& content) {
  // The format doesn't tell the unpacked size, so the buffer grows until it fits: 100 packed bytes
  // try 1,400, then 5,600, then 22,400. The added 1,000 keeps the first size above zero, without
  // which multiplying would never end the loop.
  for (std::size_t size = 4 * packed.size() + 1'000; size <= kMaximum; size *= 4) {
    content.resize(size);
    uLongf length = size;
    const int result = uncompress(reinterpret_cast<Bytef*>(content.data()), &length,
                                  reinterpret_cast<const Bytef*>(packed.data()), packed.size());
    content.resize(length);
    // Only a buffer that is too small is worth another try; damaged data ends the loop at once.
    if (result != Z_BUF_ERROR) return result == Z_OK;
  }
  return false;
}

class PackedIOFactory final : public qon::Object<qon::IPackedIOFactory> {
 public:
  qon::result_t Open(const std::u16string& path, std::uint32_t, std::uint32_t,
                     qon::IStream** stream) override {
    const auto packed = windows::ReadWholeFile(path, kMaximum);
    if (!packed) return Win32Result(windows::GetLastError());
    std::string content;
    if (!Unpack(*packed, content)) return qon::eInvalidArgument;
    *stream = qon::MakeObject<UnpackedStream>(std::move(content)).Detach();
    return qon::sOk;
  }
};

const HostService<PackedIOFactory, qon::IPackedIOFactory> kService;

}  // namespace

std::string Pack(std::string_view content) {
  // compressBound is the worst case, so the buffer can't be too small; the resize below cuts it to
  // what was written.
  std::string packed(compressBound(content.size()), '\0');
  uLongf length = packed.size();
  compress(reinterpret_cast<Bytef*>(packed.data()), &length,
           reinterpret_cast<const Bytef*>(content.data()), content.size());
  packed.resize(length);
  return packed;
}

}  // namespace fake
