// The hash GOST R 34.11-94 with the S-boxes of the standard's test parameters. Its step function
// encrypts the four quarters of the running value with GOST 28147-89 under four keys; the four run
// side by side, so that their table look-ups overlap.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace navt {

// Eight boxes of 16 values; the first one substitutes the lowest four bits.
using SBoxes = std::array<std::array<std::uint8_t, 16>, 8>;

// For each byte of a word its two substituted halves, already rotated to where they belong.
using HashTables = std::array<std::array<std::uint32_t, 256>, 4>;

constexpr HashTables ExpandSBoxes(const SBoxes& boxes) {
  HashTables tables{};
  for (int byte = 0; byte < 4; ++byte) {
    for (int value = 0; value < 256; ++value) {
      const std::uint32_t pair = boxes[2 * byte + 1][value >> 4] << 4 | boxes[2 * byte][value & 15];
      const std::uint32_t word = pair << 8 * byte;
      tables[byte][value] = word << 11 | word >> 21;
    }
  }
  return tables;
}

// id-GostR3411-94-TestParamSet
inline constexpr HashTables kTestParameters = ExpandSBoxes({{
    {4, 10, 9, 2, 13, 8, 0, 14, 6, 11, 1, 12, 7, 15, 5, 3},
    {14, 11, 4, 12, 6, 13, 15, 10, 2, 3, 8, 1, 0, 7, 5, 9},
    {5, 8, 1, 13, 10, 3, 4, 2, 14, 15, 12, 7, 6, 0, 9, 11},
    {7, 13, 10, 1, 0, 8, 9, 15, 14, 4, 6, 12, 11, 2, 5, 3},
    {6, 12, 7, 1, 5, 15, 13, 8, 4, 10, 9, 14, 0, 3, 11, 2},
    {4, 11, 10, 0, 7, 2, 1, 13, 3, 6, 8, 5, 9, 12, 15, 14},
    {13, 11, 4, 1, 3, 15, 5, 9, 0, 10, 14, 7, 6, 8, 2, 12},
    {1, 15, 13, 0, 5, 7, 10, 4, 9, 2, 3, 14, 6, 11, 8, 12},
}});

using Digest = std::array<char, 32>;
inline std::string_view View(const Digest& digest) { return {digest.data(), digest.size()}; }

class GostHash {
 public:
  explicit GostHash(const Digest& start = {}, const HashTables& tables = kTestParameters);

  void Update(std::string_view data);
  // The hash is used up afterwards; copy it before to go on.
  Digest Finish();

 private:
  using Block = std::array<std::uint64_t, 4>;  // the lowest quarter first

  void Step(const Block& block);
  void TakeBlocks(const char* data, std::size_t count);

  const HashTables* m_tables;
  Block m_value;
  Block m_sum{};
  std::uint64_t m_length = 0;
  std::array<char, 32> m_rest;
};

}  // namespace navt
