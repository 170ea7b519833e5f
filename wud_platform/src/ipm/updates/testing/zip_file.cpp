/*
 * Builds a whole zip archive in memory as one string. Each item's header, name and data go to the
 * archive while its entry in the central directory grows beside it; the directory and the end
 * record follow after the last item. Claimed values go in unchecked, which lets a test make an
 * archive that contradicts itself.
 */
#include "wud_platform/src/ipm/updates/testing/zip_file.h"

#include <zlib.h>

#include <cstring>

namespace bl::ipm {
namespace {

class Bytes {
 public:
  template <class Number>
  Bytes& Put(Number number) {
    // Zip numbers are little-endian, so this relies on the machine's byte order being the same.
    text.append(reinterpret_cast<const char*>(&number), sizeof number);
    return *this;
  }
  Bytes& Put16(std::size_t number) { return Put(static_cast<std::uint16_t>(number)); }
  Bytes& Put32(std::size_t number) { return Put(static_cast<std::uint32_t>(number)); }
  std::string text;
};

// The negative window size gives raw deflate data, as zip wants it; deflateBound reserves room
// enough for one call with Z_FINISH.
std::string Deflate(const std::string& content) {
  z_stream stream{};
  deflateInit2(&stream, 9, Z_DEFLATED, -MAX_WBITS, 9, Z_DEFAULT_STRATEGY);
  std::string packed(deflateBound(&stream, content.size()), '\0');
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(content.data()));
  stream.avail_in = static_cast<uInt>(content.size());
  stream.next_out = reinterpret_cast<Bytef*>(packed.data());
  stream.avail_out = static_cast<uInt>(packed.size());
  deflate(&stream, Z_FINISH);
  packed.resize(stream.total_out);
  deflateEnd(&stream);
  return packed;
}

// What an item's own header and its entry in the directory have in common.
std::string CommonFields(const ZipItem& item, std::size_t packedSize) {
  const auto* const bytes = reinterpret_cast<const Bytef*>(item.content.data());
  const auto checksum = crc32(0, bytes, static_cast<uInt>(item.content.size()));
  Bytes fields;
  fields.Put16(20).Put16(0x800).Put16(item.isDeflated ? Z_DEFLATED : 0).Put32(0);
  fields.Put32(item.claimedChecksum.value_or(checksum)).Put32(packedSize);
  fields.Put32(item.claimedSize.value_or(item.content.size()));
  fields.Put16(item.name.size()).Put16(0);
  return fields.text;
}

}  // namespace

std::string MakeZip(const std::vector<ZipItem>& items) {
  Bytes archive, directory;
  for (const ZipItem& item : items) {
    const std::string packed = item.isDeflated ? Deflate(item.content) : item.content;
    const std::string common = CommonFields(item, packed.size());
    directory.Put32(0x02014B50).Put16(0x0314).text += common;
    // The Unix mode fills the upper half: 0120777 is 0xA1FF, stored as 0xA1FF0000.
    directory.Put16(0).Put16(0).Put16(0).Put32(std::uint32_t{item.unixMode} << 16);
    // The size is the offset of the item's own header, so it is taken before that is appended.
    directory.Put32(archive.text.size()).text += item.name;
    archive.Put32(0x04034B50).text += common + item.name + packed;
  }
  const std::size_t start = archive.text.size();
  archive.text += directory.text;
  archive.Put32(0x06054B50).Put16(0).Put16(0).Put16(items.size()).Put16(items.size());
  archive.Put32(directory.text.size()).Put32(start).Put16(0);
  return archive.text;
}

}  // namespace bl::ipm
