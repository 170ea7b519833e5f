/*
 * Reads the content of an object through tessel::IoObject, either to hash it with MD5 and SHA-256
 * in one pass or to look for the headers of a Windows executable. The object comes from the
 * caller, who may get it from OpenFileObject. ReadAll drives the hashing chunk by chunk, while the
 * image check uses Block, which reads up to 64 KiB from one offset. Failures travel back as result
 * codes.
 */
#include "object_content.h"

#include <openssl/evp.h>

#include <cstring>

#include "platform/tessel/property.h"
#include "qon/result.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;

constexpr std::uint32_t kHashChunk = 0x20000;
constexpr std::uint32_t kImageBlock = 0x10000;

// Needs g_root to be set. An object of another type than T fails the cast and is deleted by its
// first owner, and `out` keeps what it had. Without release() both owners would delete the object.
template <class T>
result_t Create(std::uint32_t classId, std::unique_ptr<T, CloseObject>& out) {
  tessel::IRoot* const root = g_root;
  if (!root) return qon::eInvalidArgument;
  std::unique_ptr<tessel::Object> object = root->CreateObject(classId);
  T* const typed = dynamic_cast<T*>(object.get());
  if (!typed) return qon::eNotFound;
  object.release();
  out.reset(typed);
  return qon::sOk;
}

// Hands the content over in chunks, from the start to the end.
template <class Consume>
result_t ReadAll(tessel::IoObject& io, std::uint64_t& size, const Consume& consume) {
  const auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(kHashChunk);
  // `size` is both the offset of the next read and the count of bytes consumed so far. For 0x20001
  // bytes the reads start at 0, at 0x20000 and, unless the end was reported by then, at 0x20001.
  for (size = 0;;) {
    std::uint32_t read = 0;
    const result_t result = io.ReadAt(size, buffer.get(), kHashChunk, read);
    if (!QON_SUCCEEDED(result)) {
      TraceFormatted(nullptr, 300, "stat\tFailed to read file: %terr", result);
      return result;
    }
    if (read == 0) return qon::sOk;
    const result_t consumed = consume(std::span<const std::uint8_t>(buffer.get(), read));
    if (!QON_SUCCEEDED(consumed)) return consumed;
    size += read;
    // Checked after the chunk is consumed, since the last bytes may arrive together with
    // kEndOfData.
    if (result == tessel::IoObject::kEndOfData) return qon::sOk;
  }
}

// A block of the object, of which only what was read may be looked at.
struct Block {
  std::unique_ptr<std::uint8_t[]> data =
      std::make_unique_for_overwrite<std::uint8_t[]>(kImageBlock);
  std::uint32_t size = 0;

  result_t Read(tessel::IoObject& io, std::uint64_t offset) {
    // A read that fails without setting the count then leaves an empty block, not the size of the
    // previous one.
    size = 0;
    return io.ReadAt(offset, data.get(), kImageBlock, size);
  }
  bool Holds(std::uint32_t position, std::string_view text) const {
    return position + text.size() <= size &&
           std::memcmp(data.get() + position, text.data(), text.size()) == 0;
  }
};

}  // namespace

// The properties are set before Init. `io` is replaced only when the whole chain has succeeded;
// otherwise `file` closes the unfinished object and `io` keeps what it had.
result_t OpenFileObject(std::u16string_view path, OpenedObject& io) {
  OpenedObject file;
  result_t result = Create(tessel::IoObject::kFileClass, file);
  if (!QON_SUCCEEDED(result)) return result;
  const std::uint32_t read = 1, existing = 1;
  result = tessel::SetText(*file, tessel::IoObject::kName, std::u16string(path));
  if (QON_SUCCEEDED(result)) result = SetValue(*file, tessel::IoObject::kAccessMode, read);
  if (QON_SUCCEEDED(result)) result = SetValue(*file, tessel::IoObject::kOpenMode, existing);
  if (QON_SUCCEEDED(result)) result = file->Init();
  if (QON_SUCCEEDED(result)) io = std::move(file);
  return result;
}

result_t ComputeDigests(tessel::IoObject* io, ContentDigests& digests) {
  if (!io) return qon::eInvalidArgument;
  ContentDigests computed;
  // The claimed size is merely recorded: reading goes on until the data ends, so the two sizes may
  // differ.
  result_t result = io->GetSize(computed.claimedSize);
  if (!QON_SUCCEEDED(result)) {
    TraceFormatted(nullptr, 300, "stat\tFailed to query object size: %terr", result);
    return result;
  }
  std::unique_ptr<tessel::HashObject, CloseObject> md5;
  result = Create(tessel::HashObject::kMd5Class, md5);
  if (QON_SUCCEEDED(result)) result = md5->Init();
  if (!QON_SUCCEEDED(result)) {
    TraceFormatted(nullptr, 300, "stat\tFailed to create MD5 hash engine: %terr", result);
    return result;
  }
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> sha256(EVP_MD_CTX_new(),
                                                                       &EVP_MD_CTX_free);
  if (!sha256 || EVP_DigestInit_ex(sha256.get(), EVP_sha256(), nullptr) != 1) {
    return qon::eOutOfMemory;
  }

  result = ReadAll(*io, computed.readSize, [&](std::span<const std::uint8_t> chunk) {
    const result_t added = md5->Add(chunk);
    if (!QON_SUCCEEDED(added)) {
      TraceFormatted(nullptr, 300, "stat\tFailed to update MD5 hash: %terr", added);
    }
    EVP_DigestUpdate(sha256.get(), chunk.data(), chunk.size());
    return added;
  });
  // A failed read comes here too, after ReadAll has traced it, so that it leaves two lines.
  if (!QON_SUCCEEDED(result)) {
    TraceFormatted(nullptr, 300, "stat\tFailed to calculate MD5 hash: %terr", result);
    return result;
  }
  result = md5->GetDigest(computed.md5);
  if (!QON_SUCCEEDED(result)) {
    TraceFormatted(nullptr, 300, "stat\tFailed to get MD5 hash: %terr", result);
    return result;
  }
  EVP_DigestFinal_ex(sha256.get(), computed.sha256.data(), nullptr);
  digests = computed;
  return qon::sOk;
}

result_t IsExecutableImage(tessel::IoObject* io, bool& isImage) {
  constexpr std::uint32_t kOldHeaderSize = 64, kNewHeaderPlace = 60, kNewHeaderSize = 248;
  isImage = false;
  if (!io) return qon::eInvalidArgument;
  Block block;
  result_t result = block.Read(*io, 0);
  if (!QON_SUCCEEDED(result)) {
    TraceFormatted(nullptr, 300, "stat\tFailed to read from file");
    return result;
  }
  // Content too short or of another kind is an answer, not a failure: sOk with isImage still
  // false.
  if (block.size < kOldHeaderSize || !block.Holds(0, "MZ")) return qon::sOk;
  std::int32_t newHeader;
  std::memcpy(&newHeader, block.data.get() + kNewHeaderPlace, sizeof newHeader);
  if (newHeader < 0) return qon::sOk;

  // Splits the offset into the start of a block and a place in it: 0x1FF00 gives position 0xFF00
  // and a read at 0x10000.
  const std::uint32_t position = newHeader % kImageBlock;
  result = block.Read(*io, newHeader - position);
  if (!QON_SUCCEEDED(result)) return result;
  isImage = block.size >= kNewHeaderSize && block.Holds(position, std::string_view("PE\0\0", 4));
  return qon::sOk;
}

}  // namespace bl
