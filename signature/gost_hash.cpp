/*
 * Turns a stream of bytes into a digest, 32 bytes at a time. Update collects whole blocks, and
 * TakeBlocks passes each to Step and adds it to a running sum. Finish pads what is left, then
 * steps over the length and last over the sum. Step derives four keys from the running value and
 * the block, encrypts the value under them and mixes the outcome with both.
 */
#include "signature/gost_hash.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace navt {
namespace {

static_assert(std::endian::native == std::endian::little, "blocks are read as they lie in memory");

using Block = std::array<std::uint64_t, 4>;
using Key = std::array<std::uint32_t, 8>;

Block Xor(const Block& a, const Block& b) {
  return {a[0] ^ b[0], a[1] ^ b[1], a[2] ^ b[2], a[3] ^ b[3]};
}

// The quarters move down by one, and the sum of the two lowest becomes the top one.
Block Shift(const Block& y) { return {y[1], y[2], y[3], y[0] ^ y[1]}; }

// Word k of the key consists of byte k of each quarter.
Key Transpose(const Block& w) {
  constexpr std::uint64_t kBytes = 0x00FF00FF00FF00FF, kPairs = 0x0000FFFF0000FFFF;
  // Transposes a table of bytes in two rounds: first the bytes of neighbouring quarters are
  // paired, even and odd ones apart, then the pairs of both halves are joined. Each result holds
  // two key words four apart, such as 0 and 4.
  const std::uint64_t evenLow = (w[0] & kBytes) | (w[1] & kBytes) << 8;
  const std::uint64_t evenHigh = (w[2] & kBytes) | (w[3] & kBytes) << 8;
  const std::uint64_t oddLow = (w[0] >> 8 & kBytes) | (w[1] & ~kBytes);
  const std::uint64_t oddHigh = (w[2] >> 8 & kBytes) | (w[3] & ~kBytes);
  const std::uint64_t words04 = (evenLow & kPairs) | (evenHigh & kPairs) << 16;
  const std::uint64_t words26 = (evenLow >> 16 & kPairs) | (evenHigh & ~kPairs);
  const std::uint64_t words15 = (oddLow & kPairs) | (oddHigh & kPairs) << 16;
  const std::uint64_t words37 = (oddLow >> 16 & kPairs) | (oddHigh & ~kPairs);
  const auto low = [](std::uint64_t pair) { return static_cast<std::uint32_t>(pair); };
  const auto high = [](std::uint64_t pair) { return static_cast<std::uint32_t>(pair >> 32); };
  return {low(words04),  low(words15),  low(words26),  low(words37),
          high(words04), high(words15), high(words26), high(words37)};
}

std::array<Key, 4> MakeKeys(const Block& value, const Block& block) {
  constexpr Block kThirdConstant = {0xFF00FF00FF00FF00, 0x00FF00FF00FF00FF, 0xFF0000FF00FFFF00,
                                    0xFF00FFFF000000FF};
  std::array<Key, 4> keys;
  Block u = value;
  Block v = block;
  keys[0] = Transpose(Xor(u, v));
  for (int i = 1; i < 4; ++i) {
    u = Shift(u);
    // Only the third key has a constant other than zero, so the other turns add none.
    if (i == 2) u = Xor(u, kThirdConstant);
    v = Shift(Shift(v));
    keys[i] = Transpose(Xor(u, v));
  }
  return keys;
}

// All four quarters, each under its own key.
Block Encrypt(const Block& value, const std::array<Key, 4>& keys, const HashTables& tables) {
  std::array<std::uint32_t, 4> a, b;
  for (int i = 0; i < 4; ++i) {
    a[i] = static_cast<std::uint32_t>(value[i]);
    b[i] = static_cast<std::uint32_t>(value[i] >> 32);
  }
  const auto round = [&](std::array<std::uint32_t, 4>& to, const std::array<std::uint32_t, 4>& from,
                         int word) {
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      const std::uint32_t t = from[i] + keys[i][word];
      to[i] ^= tables[0][t & 0xFF] ^ tables[1][t >> 8 & 0xFF] ^ tables[2][t >> 16 & 0xFF] ^
               tables[3][t >> 24];
    }
  };
  // Three passes use the key words upwards and the last eight rounds downwards, 32 rounds in all.
  // The halves take turns as the target, which saves swapping them.
  for (int pass = 0; pass < 3; ++pass) {
    for (int word = 0; word < 8; word += 2) {
      round(b, a, word);
      round(a, b, word + 1);
    }
  }
  for (int word = 7; word > 0; word -= 2) {
    round(b, a, word);
    round(a, b, word - 1);
  }
  Block result;
  // The last round does not swap the halves, so a, just written, is the upper one.
  for (int i = 0; i < 4; ++i) result[i] = std::uint64_t{a[i]} << 32 | b[i];
  return result;
}

// Moves a shift register of sixteen 16-bit words on by `Steps` words. Each new word is the sum of
// words 0, 1, 2, 3, 12 and 15; four come out at once, as a running sum.
template <int Steps>
Block Mix(const Block& start) {
  // Whole groups of four are computed, and the result is cut out at the right word. For 61 steps
  // that is 16 groups, and the result starts 16 bits into words[15].
  constexpr int kQuads = (Steps + 3) / 4;
  std::array<std::uint64_t, 4 + kQuads> words;
  std::copy(start.begin(), start.end(), words.begin());
#pragma GCC unroll 16
  for (int i = 0; i < kQuads; ++i) {
    const std::uint64_t low = words[i], next = words[i + 1], last = words[i + 3];
    // Each 16-bit lane first sums the five words that are already known. The sixth, word 15, is
    // for the second lane the new word just made by the first, and so on, hence the running sum by
    // the two shifts. The old word 15 starts that chain, so it goes into all four lanes.
    std::uint64_t sum =
        low ^ (low >> 16 | next << 48) ^ (low >> 32 | next << 32) ^ (low >> 48 | next << 16) ^ last;
    sum ^= sum << 16;
    sum ^= sum << 32;
    words[i + 4] = sum ^ (last >> 48) * 0x0001000100010001;
  }
  Block result;
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    constexpr int kFirst = Steps / 4, kShift = Steps % 4 * 16;
    result[i] = words[kFirst + i];
    // Without this condition a multiple of four steps would shift by 64 bits, which is undefined.
    if constexpr (kShift != 0) {
      result[i] = result[i] >> kShift | words[kFirst + i + 1] << (64 - kShift);
    }
  }
  return result;
}

// Adds modulo 2^256: the carry out of the top word is dropped.
void Add(Block& sum, const Block& block) {
  unsigned __int128 carry = 0;
  for (int i = 0; i < 4; ++i) {
    carry += static_cast<unsigned __int128>(sum[i]) + block[i];
    sum[i] = static_cast<std::uint64_t>(carry);
    carry >>= 64;
  }
}

}  // namespace

GostHash::GostHash(const Digest& start, const HashTables& tables) : m_tables(&tables) {
  std::memcpy(&m_value, &start, sizeof m_value);
}

void GostHash::Step(const Block& block) {
  const Block encrypted = Encrypt(m_value, MakeKeys(m_value, block), *m_tables);
  m_value = Mix<61>(Xor(m_value, Mix<1>(Xor(block, Mix<12>(encrypted)))));
}

void GostHash::TakeBlocks(const char* data, std::size_t count) {
  for (; count > 0; --count, data += sizeof(Block)) {
    Block block;
    // The data may start at any address, so the block is copied and not read in place.
    std::memcpy(&block, data, sizeof block);
    Step(block);
    Add(m_sum, block);
  }
}

void GostHash::Update(std::string_view data) {
  // The number of waiting bytes follows from the length, so it must be taken before the length
  // grows. After 40 bytes 8 are waiting; of 30 more, 24 complete the block and 6 wait, as 70 % 32
  // says.
  const std::size_t held = m_length % m_rest.size();
  m_length += data.size();
  if (held > 0) {
    const std::size_t part = std::min(data.size(), m_rest.size() - held);
    std::copy_n(data.begin(), part, m_rest.begin() + held);
    data.remove_prefix(part);
    if (held + part < m_rest.size()) return;
    TakeBlocks(m_rest.data(), 1);
  }
  const std::size_t blocks = data.size() / m_rest.size();
  TakeBlocks(data.data(), blocks);
  data.remove_prefix(blocks * m_rest.size());
  std::copy(data.begin(), data.end(), m_rest.begin());
}

Digest GostHash::Finish() {
  const std::size_t held = m_length % m_rest.size();
  if (held > 0) {
    std::fill(m_rest.begin() + held, m_rest.end(), 0);
    TakeBlocks(m_rest.data(), 1);
  }
  // The length counts bits, without the padding. Its top three bits would be lost in the shift, so
  // they go into the second word. These two steps bypass TakeBlocks, since the sum covers the
  // message alone.
  Step({m_length << 3, m_length >> 61});
  Step(m_sum);
  Digest digest;
  std::memcpy(&digest, &m_value, sizeof digest);
  return digest;
}

}  // namespace navt
