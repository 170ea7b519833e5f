/*
 * Turns the bytes of a registry into a tree, or into an error code when they do not hold together.
 * ReadRegistry checks the fixed header, ReadTree stacks one decoding source for each layer until
 * it meets a plain one, and TreeReader then pulls the nodes through that stack by way of
 * TreeStream, which takes the CRCs out. One budget is shared by the decompressors and the tree, so
 * nested layers do not multiply what may be spent. Bad input is thrown as BadData at any depth and
 * becomes an error code only in ReadRegistry.
 */
#include "signature/registry_reader.h"

#include "signature/file_format.h"

namespace navt {
namespace {

// No honest registry comes near these; they keep others from using up the stack and the time.
constexpr std::size_t kMaximumLayers = 8;
constexpr std::size_t kMaximumProperties = 1024;
constexpr int kMaximumDepth = 32;

// What one registry may cost in all, in bytes: what its compressed layers make, each of which may
// make a hundred bytes of one, and the memory for its tree.
class Budget {
 public:
  void Spend(std::size_t bytes) {
    // Compared before the subtraction, so that the unsigned rest cannot wrap around.
    if (bytes > m_left) throw BadData();
    m_left -= bytes;
  }

 private:
  std::size_t m_left = 64 << 20;
};

// Hands on the contents of blocks, each stored as a CRC, a 16-bit size and that many bytes. A
// block of size 0 ends the layer, and so does the end of the input where a block would begin.
class CheckedBlocks final : public Source {
 public:
  explicit CheckedBlocks(ByteReader lower) : m_lower(lower) {
    // The layer states its own limit for the size of a block; the 16 bits behind it are skipped.
    m_maximum = m_lower.Read<std::uint32_t>();
    m_lower.Read<std::uint16_t>();
  }

  std::string_view Next() override {
    if (m_ended || m_lower.IsAtEnd()) return {};
    const auto crc = m_lower.Read<std::uint32_t>();
    const auto size = m_lower.Read<std::uint16_t>();
    if (size > m_maximum) throw BadData();
    m_ended = size == 0;
    std::string_view block = m_lower.Take(size);
    // Take may stop where the lower layer's piece ends. What it gave is copied before reading on,
    // as that may replace the bytes the view points to. A block in one piece is passed on without
    // a copy.
    if (block.size() < size) {
      m_joined.assign(block);
      m_joined.resize(size);
      m_lower.Read(m_joined.data() + block.size(), size - block.size());
      block = m_joined;
    }
    // The CRC of the closing empty block is read but not compared.
    if (!m_ended && Crc(kCrcStart, block) != crc) throw BadData();
    return block;
  }

 private:
  ByteReader m_lower;
  Bytes m_joined;
  std::uint32_t m_maximum = 0;
  bool m_ended = false;
};

// Expands literals and matches into a window that holds the last kHistorySize bytes in front of
// the new portion, so that a match can reach back into earlier portions.
class Decompressor final : public Source {
 public:
  Decompressor(ByteReader lower, Budget& budget)
      : m_lower(lower), m_budget(budget), m_window(kHistorySize + kPortion, 0) {
    // The stream names its own history, which limits the distances; the window holds no more than
    // kHistorySize of it.
    m_history = std::min(m_lower.Read<std::uint32_t>(), kHistorySize);
    m_lower.Read<std::uint16_t>();
    m_control = m_lower.Read<std::uint16_t>();
  }

  std::string_view Next() override {
    // Makes room by moving the history to the front. This overwrites the view that the previous
    // call returned.
    if (m_end > kHistorySize) {
      std::copy(m_window.begin() + (m_end - kHistorySize), m_window.begin() + m_end,
                m_window.begin());
      m_end = kHistorySize;
    }
    const std::size_t start = m_end;
    while (!m_ended && m_end + kLongestMatch <= m_window.size()) DecodeItem();
    // The loop stops only at the end of the layer or with a nearly full window, so an empty
    // portion means the end.
    m_budget.Spend(m_end - start);
    return std::string_view(m_window).substr(start, m_end - start);
  }

 private:
  static constexpr std::size_t kPortion = 16384;
  // A length byte of 255 makes 256 bytes, the most that one item can. Next keeps that much room
  // free before each item, so CopyMatch need not look at the window's end.
  static constexpr std::size_t kLongestMatch = 256;

  // The next control word is fetched with the last bit of this one, before the item's own bytes.
  bool TakeBit() {
    const bool bit = m_control & 1;
    m_control >>= 1;
    if (--m_bits == 0) {
      m_control = m_lower.Read<std::uint16_t>();
      m_bits = 16;
    }
    return bit;
  }

  void DecodeItem() {
    // Bit 1 announces a literal byte, bits 0 and 1 a long match, bits 0 and 0 a short one with two
    // more bits for a length of 2 to 5.
    if (TakeBit()) {
      m_window[m_end++] = m_lower.Read<char>();
    } else if (TakeBit()) {
      DecodeLongMatch();
    } else {
      // Read in a statement of its own, as the operands of a sum have no fixed order. The length
      // must also be complete before the distance byte is read, since its last bit may fetch a
      // control word that stands in front of that byte.
      const int high = TakeBit();
      const int length = 2 + 2 * high + TakeBit();
      CopyMatch(256 - m_lower.Read<std::uint8_t>(), length);
    }
  }

  void DecodeLongMatch() {
    const auto low = m_lower.Read<std::uint8_t>();
    const auto high = m_lower.Read<std::uint8_t>();
    // Five bits of the second byte and the eight of the first form an offset from 0 to 8191: 0xF8
    // and 0xFF give 7936 + 255.
    const std::size_t distance = kHistorySize - ((high & 0xF8) * 32 + low);
    // The three low bits give lengths from 3 to 9; when they are 0, a length byte follows.
    if (high & 7) return CopyMatch(distance, (high & 7) + 2);
    const auto length = m_lower.Read<std::uint8_t>();
    // A length byte of 0 ends the layer, 1 makes no output, and a greater one copies one byte more
    // than it says.
    m_ended = length == 0;
    if (length > 1) CopyMatch(distance, length + 1);
  }

  // Byte by byte: a match that overlaps its own output repeats it.
  void CopyMatch(std::size_t distance, std::size_t length) {
    // A match may reach neither before the first byte made nor beyond the stated history. With
    // distance 1 and length 3, an "a" is followed by three more.
    if (distance > std::min(m_end, m_history)) throw BadData();
    for (; length > 0; --length, ++m_end) m_window[m_end] = m_window[m_end - distance];
  }

  ByteReader m_lower;
  Budget& m_budget;
  Bytes m_window;
  std::size_t m_end = 0;
  std::size_t m_history;
  std::uint16_t m_control;
  int m_bits = 16;
  bool m_ended = false;
};

// Combines each byte by exclusive or with half of a running word, the low half first; after the
// high half comes the next word. The position within the word outlasts a call, so portions of odd
// length fit together.
class Descrambler final : public Source {
 public:
  explicit Descrambler(ByteReader lower) : m_lower(lower) { m_lower.Read<std::uint16_t>(); }

  std::string_view Next() override {
    m_plain.assign(m_lower.Take(kPortion));
    for (char& byte : m_plain) {
      byte ^= static_cast<char>(m_isHighByte ? m_word >> 8 : m_word);
      if (m_isHighByte) m_word = NextScrambleWord(m_word);
      m_isHighByte = !m_isHighByte;
    }
    return m_plain;
  }

 private:
  static constexpr std::size_t kPortion = 16384;

  ByteReader m_lower;
  Bytes m_plain;
  std::uint16_t m_word = kScrambleSeed;
  bool m_isHighByte = false;
};

// The bytes of a tree, less the CRCs that stand among them.
class TreeStream {
 public:
  explicit TreeStream(ByteReader input) : m_input(input) {
    if (m_input.Read<std::uint16_t>() != kTreeMagic) throw BadData();
    if (m_input.Read<std::uint32_t>() != 1) throw BadData();
    m_interval = m_input.Read<std::uint32_t>();
    // The first interval counts the header, although its bytes do not enter the CRC. An interval
    // shorter than the header leaves 0, so that a CRC is expected at once; an interval of 0 means
    // that there are none.
    m_left = m_interval == 0 ? SIZE_MAX : m_interval - std::min(m_interval, kTreeHeaderSize);
  }

  void Read(void* out, std::size_t size) {
    auto* at = static_cast<char*>(out);
    // A value may lie across several pieces, even with a CRC between them.
    while (size > m_piece.size() - m_used) {
      at = std::copy(m_piece.begin() + m_used, m_piece.end(), at);
      size -= m_piece.size() - m_used;
      TakePiece();
    }
    std::copy_n(m_piece.begin() + m_used, size, at);
    m_used += size;
  }
  template <class T>
  T Read() {
    T value;
    Read(&value, sizeof value);
    return value;
  }

  void Finish() {
    if (m_interval == 0) return;
    const std::uint32_t crc = Crc(m_crc, m_piece.substr(0, m_used));
    if (crc == kCrcStart) return;
    // The CRC of the last, unfinished interval stands right behind the tree. Its bytes may already
    // lie in the current piece, wholly or in part; the rest comes from the input.
    const std::string_view rest = m_piece.substr(m_used, sizeof crc);
    std::uint32_t stored = 0;
    std::copy(rest.begin(), rest.end(), reinterpret_cast<char*>(&stored));
    m_input.Read(reinterpret_cast<char*>(&stored) + rest.size(), sizeof crc - rest.size());
    if (stored != crc) throw BadData();
  }

 private:
  // Pieces end where a CRC stands, so that one call checks each.
  void TakePiece() {
    // Read comes here only with the piece used up, so all of it counts.
    if (m_interval != 0) m_crc = Crc(m_crc, m_piece);
    if (m_left == 0) {
      if (m_input.Read<std::uint32_t>() != m_crc) throw BadData();
      m_crc = kCrcStart;
      m_left = m_interval;
    }
    m_piece = m_input.Take(m_left);
    m_used = 0;
    // The input has ended although the tree asks for more.
    if (m_piece.empty()) throw BadData();
    m_left -= m_piece.size();
  }

  ByteReader m_input;
  std::string_view m_piece;
  std::size_t m_used = 0;
  std::size_t m_left;
  std::uint32_t m_interval;
  std::uint32_t m_crc = kCrcStart;
};

class TreeReader {
 public:
  TreeReader(ByteReader input, Budget& budget) : m_stream(input), m_budget(budget) {}

  NodePtr Read() {
    const std::uint8_t flags = ReadFlags(m_stream.Read<std::uint8_t>());
    if (flags & kHasSiblings) throw BadData();
    NodePtr root = Node::Create(m_stream.Read<Identifier>());
    // Create also answers null when no context is registered for trees.
    if (!root) throw BadData();
    ReadContent(*root, flags, 0);
    m_stream.Finish();
    return root;
  }

 private:
  static std::uint8_t ReadFlags(std::uint8_t byte) {
    if (byte > (kHasValue | kHasChildren | kHasSiblings)) throw BadData();
    return byte;
  }

  void ReadContent(Node& node, std::uint8_t flags, int depth) {
    if (flags & kHasValue) ReadValue(node.Own());
    for (;;) {
      const Identifier id = Plain(m_stream.Read<Identifier>());
      // Two identifiers end the properties, the second being 0x09000001.
      if (id == kEndOfProperties || id == MakeId(kDword << 8, 1)) break;
      Cell* const property = node.AddProperty(id);
      // Null means a repeated identifier or a name of the node's own cell. The property is already
      // in the list here, so 1024 pass and one more is refused.
      if (!property || node.Properties().size() > kMaximumProperties) throw BadData();
      m_budget.Spend(sizeof(Cell));
      ReadValue(*property);
    }
    if (flags & kHasChildren) ReadChildren(node, depth + 1);
  }

  // Any sibling may announce further ones, each list with its own end: they are counted, as tens of
  // thousands of them must not nest.
  void ReadChildren(Node& parent, int depth) {
    // The root's children have depth 1, so 32 levels below the root pass.
    if (depth > kMaximumDepth) throw BadData();
    int openLists = 0;
    // A child that announces siblings, two that do not and one end mark take openLists through 1,
    // 1, 1 and 0. A single child that announces none has no end mark behind it.
    do {
      const auto byte = m_stream.Read<std::uint8_t>();
      if (byte == kEndOfSiblings && openLists > 0) {
        --openLists;
        continue;
      }
      const std::uint8_t flags = ReadFlags(byte);
      m_budget.Spend(sizeof(Node));
      Node* const child = parent.CreateChild(m_stream.Read<Identifier>());
      // Refuses a second child with the same identifier.
      if (!child) throw BadData();
      ReadContent(*child, flags, depth);
      if (flags & kHasSiblings) ++openLists;
    } while (openLists > 0);
  }

  void ReadValue(Cell& cell) {
    const std::uint8_t type = TypeOf(cell.Id());
    if (cell.Id() & kArrayFlag) return ReadArray(cell, type);
    // These types take no bytes from the stream, whatever the flags say, and the cell stays
    // without a value.
    if (type <= kNothing || type >= kFirstTypeWithoutValue) return;
    cell.Set(ReadScalar(type));
  }

  void ReadArray(Cell& cell, std::uint8_t type) {
    if (type <= kNothing) throw BadData();
    const auto count = m_stream.Read<std::uint16_t>();
    const auto growthStep = m_stream.Read<std::uint16_t>();
    // Charged before the first element is read, so a large count cannot take memory beyond the
    // budget.
    m_budget.Spend(count * sizeof(Bytes));
    std::uint8_t bits = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
      if (type == kBoolean) {
        // Booleans are packed eight to a byte, the lowest bit first: element 9 is the second bit
        // of the second byte.
        bits = i % 8 == 0 ? m_stream.Read<std::uint8_t>() : bits >> 1;
        cell.Insert(BytesOf(std::uint32_t{bits} & 1));
      } else {
        cell.Insert(ReadScalar(type));
      }
    }
    // With a count of 0, this is what turns the cell into an array.
    cell.SetGrowthStep(growthStep);  // only now: no element that is read takes room for others
  }

  // Valid until the next call; without data for a string that is none.
  std::string_view ReadScalar(std::uint8_t type) {
    std::size_t size = WidthOf(type);
    if (size == 0) {
      size = m_stream.Read<std::uint16_t>();
      // For strings this length stands for having no value; a byte array may really be that long.
      if (size == kNoString && type != kByteArray) return {};
    }
    m_budget.Spend(size);
    m_value.resize(size);
    m_stream.Read(m_value.data(), size);
    // One byte in the stream, but four in memory, the width that Cell::Dword expects.
    if (type == kBoolean) m_value.resize(4);
    return m_value;
  }

  // In the stream; 0 for what tells its own length.
  static std::size_t WidthOf(std::uint8_t type) {
    switch (type) {
      case 2:
      case 6:
      case 7:
      case kBoolean:
        return 1;
      case 3:
      case 4:
      case 8:
        return 2;
      case 5:
      case kDword:
      case 14:
      case 15:
      case kAddress:
        return 4;
      case 11:
      case 12:
      case 16:
      case 17:
        return 8;
      case 13:
        return 16;
      case kString:
      case kWideString:
      case kByteArray:
        return 0;
      default:
        // Without a width there is no telling where the next item begins.
        throw BadData();
    }
  }

  static constexpr std::uint8_t kFirstTypeWithoutValue = 43;

  TreeStream m_stream;
  Budget& m_budget;
  Bytes m_value;
};

SourcePtr MakeLayer(LayerType type, const ByteReader& lower, Budget& budget) {
  switch (type) {
    case LayerType::kCompressed:
      return std::make_unique<Decompressor>(lower, budget);
    case LayerType::kChecked:
      return std::make_unique<CheckedBlocks>(lower);
    case LayerType::kScrambled:
      return std::make_unique<Descrambler>(lower);
    default:
      throw BadData();
  }
}

NodePtr ReadTree(ByteReader input) {
  Budget budget;
  // Owns the sources until the tree is read, as each draws on the one before. They are held by
  // pointer, so they stay in place when the vector grows.
  Vector<SourcePtr> layers;
  for (;;) {
    char magic[4];
    input.Read(magic, sizeof magic);
    if (std::string_view(magic, sizeof magic) != kLayerMagic) throw BadData();
    const auto type = input.Read<LayerType>();
    if (type == LayerType::kPlain || type == LayerType::kPlainToo) {
      return TreeReader(input, budget).Read();
    }
    // Eight layers pass besides the plain one, which is not counted.
    if (layers.size() == kMaximumLayers) throw BadData();
    layers.push_back(MakeLayer(type, input, budget));
    // The next layer's header is already read through the layer just added.
    input = ByteReader(*layers.back());
  }
}

}  // namespace

navt_result ReadRegistry(Source& source, std::uint32_t expected, NodePtr* tree) try {
  ByteReader input(source);
  char magic[4];
  input.Read(magic, sizeof magic);
  if (std::string_view(magic, sizeof magic) != kRegistryMagic) return NAVT_ERR_BAD_MAGIC;
  const auto header = input.Read<std::uint32_t>();
  // The lowest byte is the version and the 23 bits above it are the id: 0x00002A01 is version 1
  // and id 42.
  const std::uint32_t id = header >> 8 & 0x7FFFFF;
  if ((header & 0xFF) != 1) return NAVT_ERR_BAD_VERSION;
  if (expected != 0 && id != expected) return NAVT_ERR_WRONG_ID;
  // A caller that passes no place for a tree gets only the header checked.
  if (!tree) return NAVT_OK;

  // Built in a local pointer, so the caller's stays as it was when reading fails.
  NodePtr root = ReadTree(input);
  root->AddProperty(kTargetProperty, BytesOf(id));
  if (header & kMultiRegistryFlag) {
    root->AddProperty(kMultiRegistryProperty);
  } else {
    // The flag is told by the property's presence alone, so one that the tree brought along must
    // go.
    root->RemoveProperty(kMultiRegistryProperty);
  }
  *tree = std::move(root);
  return NAVT_OK;
} catch (const BadData&) {
  return NAVT_ERR_READ;
} catch (const std::bad_alloc&) {
  // Running out of memory is answered with a code as well, not passed on as an exception.
  return NAVT_ERR_READ;
}

}  // namespace navt
