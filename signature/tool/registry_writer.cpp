#include "signature/tool/registry_writer.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

#include "signature/property_tree.h"

namespace signing {
namespace {

using navt::LayerType;

template <class T>
void Append(std::string& out, T value) {
  out.append(reinterpret_cast<const char*>(&value), sizeof value);
}

class TreeWriter {
 public:
  explicit TreeWriter(std::uint32_t crcInterval) : m_interval(crcInterval) {
    Append(m_out, navt::kTreeMagic);
    Append(m_out, std::uint32_t{1});
    Append(m_out, crcInterval);
    m_left = m_interval - std::min(m_interval, navt::kTreeHeaderSize);
  }

  void WriteRecord(const Record& record, bool hasSiblings) {
    const bool hasValue = record.value.scalar || !record.value.elements.empty();
    Put<std::uint8_t>((hasValue ? navt::kHasValue : 0) |
                      (record.children.empty() ? 0 : navt::kHasChildren) |
                      (hasSiblings ? navt::kHasSiblings : 0));
    Put(record.id);
    if (hasValue) PutValue(record.id, record.value);
    for (const auto& [id, value] : record.properties) {
      Put(id);
      PutValue(id, value);
    }
    Put(navt::kEndOfProperties);
    // The first child announces the others.
    for (std::size_t i = 0; i < record.children.size(); ++i) {
      WriteRecord(record.children[i], i == 0 && record.children.size() > 1);
    }
    if (record.children.size() > 1) Put(navt::kEndOfSiblings);
  }

  std::string Finish() {
    if (m_interval != 0 && m_crc != navt::kCrcStart) Append(m_out, m_crc);
    return std::move(m_out);
  }

 private:
  void Write(std::string_view bytes) {
    while (!bytes.empty()) {
      if (m_interval != 0 && m_left == 0) {
        Append(m_out, m_crc);
        m_crc = navt::kCrcStart;
        m_left = m_interval;
      }
      const auto part = bytes.substr(0, m_interval != 0 ? m_left : bytes.npos);
      m_out += part;
      m_crc = navt::Crc(m_crc, part);
      m_left -= static_cast<std::uint32_t>(part.size());
      bytes.remove_prefix(part.size());
    }
  }
  template <class T>
  void Put(T value) {
    Write({reinterpret_cast<const char*>(&value), sizeof value});
  }

  void PutScalar(std::uint8_t type, const Scalar& value) {
    if (type >= navt::kString && type <= navt::kByteArray) {
      Put(value ? static_cast<std::uint16_t>(value->size()) : navt::kNoString);
    }
    if (value) Write(*value);
  }

  void PutValue(std::uint32_t id, const Value& value) {
    const std::uint8_t type = navt::TypeOf(id);
    if (!(id & navt::kArrayFlag)) return PutScalar(type, value.scalar);
    const auto& elements = value.elements;
    Put(static_cast<std::uint16_t>(elements.size()));
    Put(std::uint16_t{1});
    if (type != navt::kBoolean) {
      for (const Scalar& element : elements) PutScalar(type, element);
      return;
    }
    std::string bits((elements.size() + 7) / 8, '\0');
    for (std::size_t i = 0; i < elements.size(); ++i) bits[i / 8] |= (*elements[i])[0] << i % 8;
    Write(bits);
  }

  std::string m_out;
  std::uint32_t m_interval;
  std::uint32_t m_left;
  std::uint32_t m_crc = navt::kCrcStart;
};

class Compressor {
 public:
  std::string Compress(std::string_view data) {
    Append(m_out, navt::kHistorySize);
    Append(m_out, std::uint16_t{0});
    Append(m_out, std::uint16_t{0});
    for (std::size_t at = 0; at < data.size();) {
      const auto [distance, length] = FindMatch(data, at);
      WriteItem(data[at], distance, length);
      for (const std::size_t end = at + std::max<std::size_t>(length, 1); at < end; ++at) {
        if (at + 3 <= data.size()) m_last[Key(data, at)] = at;
      }
    }
    PutBits({0, 1});
    m_out.append(3, '\0');
    return std::move(m_out);
  }

 private:
  struct Match {
    std::size_t distance = 0, length = 0;
  };

  static std::uint32_t Key(std::string_view data, std::size_t at) {
    std::uint32_t key = 0;
    std::memcpy(&key, data.data() + at, 3);
    return key;
  }

  // The latest place with the same three bytes.
  Match FindMatch(std::string_view data, std::size_t at) const {
    if (at + 3 > data.size()) return {};
    const auto found = m_last.find(Key(data, at));
    if (found == m_last.end() || at - found->second > navt::kHistorySize) return {};
    const std::size_t limit = std::min<std::size_t>(data.size() - at, 256);
    std::size_t length = 3;
    while (length < limit && data[found->second + length] == data[at + length]) ++length;
    return {at - found->second, length};
  }

  void WriteItem(char literal, std::size_t distance, std::size_t length) {
    if (length == 0) {
      PutBits({1});
      m_out += literal;
    } else if (length <= 5 && distance <= 256) {
      PutBits({0, 0, length - 2 >= 2, length % 2 != 0});
      m_out += static_cast<char>(256 - distance);
    } else {
      PutBits({0, 1});
      const std::size_t start = navt::kHistorySize - distance;
      const bool isShort = length <= 9;
      m_out += static_cast<char>(start);
      m_out += static_cast<char>(start >> 8 << 3 | (isShort ? length - 2 : 0));
      if (!isShort) m_out += static_cast<char>(length - 1);
    }
  }

  // A full control word is followed at once by room for the next.
  void PutBits(std::initializer_list<bool> bits) {
    for (const bool bit : bits) {
      m_out[m_control + m_count / 8] |= bit << m_count % 8;
      if (++m_count < 16) continue;
      m_count = 0;
      m_control = m_out.size();
      m_out.append(2, '\0');
    }
  }

  std::string m_out;
  std::unordered_map<std::uint32_t, std::size_t> m_last;
  std::size_t m_control = sizeof navt::kHistorySize + 2;
  int m_count = 0;
};

std::string CheckedBlocks(std::string_view data, std::uint32_t blockSize) {
  std::string out;
  Append(out, blockSize);
  Append(out, std::uint16_t{0});
  for (;;) {
    const std::string_view block = data.substr(0, blockSize);
    Append(out, navt::Crc(navt::kCrcStart, block));
    Append(out, static_cast<std::uint16_t>(block.size()));
    out += block;
    if (block.empty()) return out;
    data.remove_prefix(block.size());
  }
}

std::string Scramble(std::string data) {
  std::uint16_t word = navt::kScrambleSeed;
  for (std::size_t i = 0; i < data.size(); ++i) {
    data[i] ^= static_cast<char>(i % 2 == 0 ? word : word >> 8);
    if (i % 2 != 0) word = navt::NextScrambleWord(word);
  }
  return std::string(2, '\0') + data;
}

std::string LayerHeader(LayerType type) {
  std::string header(navt::kLayerMagic);
  Append(header, type);
  return header;
}

}  // namespace

Value Dword(std::uint32_t value) {
  return {std::string(reinterpret_cast<const char*>(&value), sizeof value), {}};
}

std::string WriteRegistry(std::uint32_t id, const Record& root, const Form& form, bool several) {
  TreeWriter writer(form.crcInterval);
  writer.WriteRecord(root, false);
  std::string data = LayerHeader(LayerType::kPlain) + writer.Finish();
  for (auto layer = form.layers.rbegin(); layer != form.layers.rend(); ++layer) {
    switch (*layer) {
      case LayerType::kCompressed:
        data = Compressor().Compress(data);
        break;
      case LayerType::kChecked:
        data = CheckedBlocks(data, form.blockSize);
        break;
      case LayerType::kScrambled:
        data = Scramble(std::move(data));
        break;
      default:
        continue;
    }
    data = LayerHeader(*layer) + data;
  }
  std::string file(navt::kRegistryMagic);
  Append(file, 1 | id << 8 | (several ? navt::kMultiRegistryFlag : 0));
  return file + data;
}

Record KeyRecord(const PublicKey& key, std::uint32_t target, std::uint16_t number) {
  constexpr std::uint32_t kConstraint = 0x09010001;
  return {navt::MakeId(navt::kKeyKind, number),
          {std::string(key.begin(), key.end()), {}},
          {{navt::kTargetProperty, Dword(target)}, {kConstraint, Dword(1)}},
          {}};
}

std::string KeyRegistry(std::uint32_t id,
                        const std::vector<std::pair<PublicKey, std::uint32_t>>& keys) {
  Record root{navt::kRegistryNode};
  for (const auto& [key, target] : keys) {
    root.children.push_back(
        KeyRecord(key, target, static_cast<std::uint16_t>(root.children.size() + 1)));
  }
  return WriteRegistry(id, root, {{LayerType::kChecked, LayerType::kCompressed}});
}

std::string CatalogueRegistry(std::uint32_t id, const std::vector<std::string>& digests) {
  const Value catalogue{{}, {digests.begin(), digests.end()}};
  return WriteRegistry(id, {navt::kRegistryNode, {}, {{navt::kCatalogueProperty, catalogue}}, {}},
                       {{LayerType::kChecked}});
}

std::string CompanionFile(const std::array<std::string, 3>& registries) {
  navt::CompanionHeader header{};
  std::copy(navt::kCompanionMagic.begin(), navt::kCompanionMagic.end(), header.magic);
  std::string blocks;
  for (std::size_t i = 0; i < registries.size(); ++i) {
    if (registries[i].empty()) continue;
    header.registries[i] = {static_cast<std::uint32_t>(sizeof header + blocks.size()),
                            static_cast<std::uint32_t>(registries[i].size())};
    blocks += registries[i];
  }
  return std::string(reinterpret_cast<const char*>(&header), sizeof header) + blocks;
}

}  // namespace signing
