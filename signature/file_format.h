// The layout of signed files, which the library reads and the signing tool writes. All integers are
// little-endian.
//
// Signed file: the data, then a signature block of 102 bytes that nothing follows.
//
//     8   a 64-bit value of the signer's (the tool writes the time of signing)
//     4   marker "#ZTs"
//    88   signature text
//     2   "\r\n"
//
// The signature covers everything before the marker: the data, for a registry its header with the
// role, too, and the signer's value. The digest by which a catalogue lists a file covers the whole
// file. Both end in the same way: each parameter of the object (the file's name in lower-case
// UTF-16 with its terminating zero) is hashed by itself with the hash so far as starting vector. A
// name can therefore never be moved into the data or out of it.
//
// Signature text: 66 bytes (1, 64, r, s; r and s big-endian) as 88 characters of 6 bits each, least
// significant bits first.
//
// Registry: magic "ZTrg", a dword (bits 0-7 version 1, bits 8-30 the registry's identifier, bit 31
// set when several registries with this identifier may stand side by side), then stream layers.
// Each begins with a header of 6 bytes, "ZTsw" and its type, and parameters:
//
//     0, 3  none: the tree stream follows
//     1     compressed: 4 bytes history size, 2 bytes unused
//     2     checked blocks: 4 bytes maximum size, 2 bytes unused; each block is its CRC (4), its
//           length (2) and its data, and a block of length 0 ends them
//     4     scrambled: 2 bytes unused; 16-bit words XORed with the states of a shift register
//
// Tree stream: AD AD, version 1 (4), CRC interval (4), the record of the root. Behind every
// interval (the first one counts these 10 bytes, but its CRC leaves them out) and at the end stands
// the CRC of the bytes since the last one; an interval of 0 means none.
//
// Record of a node: flags (1), identifier (4), the value, properties (identifier and value each),
// the end mark, then the first child and the following siblings as the flags say. The last sibling
// is followed by FF.
#pragma once

#include <zlib.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace navt {

inline constexpr std::string_view kSignatureMarker = "#ZTs";
inline constexpr std::string_view kSignatureEnd = "\r\n";
inline constexpr std::string_view kSignatureCharacters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
inline constexpr std::size_t kSignatureTextSize = 88;
inline constexpr std::size_t kRecordSize = 94;
inline constexpr std::size_t kSignatureBlockSize = 8 + kRecordSize;
inline constexpr std::size_t kHashSize = 32;
inline constexpr std::size_t kKeySize = 64;
inline constexpr std::size_t kSignatureSize = 64;

inline constexpr std::string_view kRegistryMagic = "ZTrg";
inline constexpr std::size_t kRegistryHeaderSize = 8;
inline constexpr std::uint32_t kMultiRegistryFlag = 0x80000000;

// The registries with a fixed role; any other identifier names an object registry.
inline constexpr std::uint32_t kAnchorRegistry = 0x7FFFFE;
inline constexpr std::uint32_t kRootRegistry = 0x7FFFFC;
inline constexpr std::uint32_t kIntermediateRegistry = 0x7FFFFA;
inline constexpr std::uint32_t kIndexRegistry = 0x7FFFF7;

inline constexpr std::string_view kLayerMagic = "ZTsw";
enum class LayerType : std::uint16_t {
  kPlain = 0,
  kCompressed = 1,
  kChecked = 2,
  kPlainToo = 3,
  kScrambled = 4,
};
inline constexpr std::uint32_t kHistorySize = 8192;

inline constexpr std::uint16_t kTreeMagic = 0xADAD;
inline constexpr std::uint32_t kTreeHeaderSize = 10;
enum RecordFlags : std::uint8_t { kHasValue = 1, kHasChildren = 2, kHasSiblings = 4 };
inline constexpr std::uint8_t kEndOfSiblings = 0xFF;
inline constexpr std::uint16_t kNoString = 0xFFFF;

// The identifiers that a registry is read by. A key is a node of kind 0x2A1E with the 64 bytes of
// the public key; its target is the identifier of the registries (or objects) that it may sign.
// Its properties of class 1 to 3 limit it to lists whose parameters are equal.
inline constexpr std::uint32_t kRegistryNode = 0x01160000;
inline constexpr std::uint16_t kKeyKind = 0x2A1E;
inline constexpr std::uint32_t kTargetProperty = 0x091E0001;
inline constexpr std::uint32_t kMultiRegistryProperty = 0x011E0002;
inline constexpr std::uint32_t kCatalogueProperty = 0x6A140000;
inline constexpr std::uint16_t kIndexEntryKind = 0x090D;

// The companion file of a module holds its registries.
inline constexpr std::string_view kCompanionMagic = "ZTFS";
struct CompanionHeader {
  struct Block {
    std::uint32_t offset, size;
  };
  char magic[4];
  std::uint32_t unused;
  Block registries[3];
  char unusedToo[40];
};
static_assert(sizeof(CompanionHeader) == 72);

// CRC-32 (IEEE 802.3, reflected) without the usual inversion at the end.
inline constexpr std::uint32_t kCrcStart = 0xFFFFFFFF;
inline std::uint32_t Crc(std::uint32_t crc, std::string_view bytes) {
  return ~static_cast<std::uint32_t>(
      crc32_z(~crc, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

// The words that a scrambled layer is XORed with.
inline constexpr std::uint16_t kScrambleSeed = 0x5A54;
constexpr std::uint16_t NextScrambleWord(std::uint16_t s) {
  return static_cast<std::uint16_t>(s >> 1 | ((s ^ s >> 1) & 1) << 15);
}

}  // namespace navt
