// Makes what the signature library verifies: keys, signatures and signed files (the layout is in
// signature/file_format.h).
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "signature/gost_hash.h"

namespace signing {

using PrivateKey = std::array<char, 32>;
using PublicKey = std::array<char, 64>;  // x and y, big-endian

// From the system's random source.
PrivateKey MakeKey();
PublicKey PublicKeyOf(const PrivateKey& key);

// r and s. The number that a signature needs once comes from the key and the digest, so that no bad
// random source can give the key away; the same input gives the same signature.
std::array<char, 64> Sign(const navt::Digest& digest, const PrivateKey& key);

// The data with its signature block. `name` is the file's name where one is asked for when the file
// is checked, as signature::MakeObjectName gives it; `value` is kept with the signature.
std::string SignFile(std::string_view data, const PrivateKey& key, std::u16string_view name = {},
                     std::uint64_t value = 0);

// The digest by which a catalogue lists a file.
std::string DigestForCatalogue(std::string_view file, std::u16string_view name = {});

std::string ToHex(std::string_view bytes);
// Throws std::invalid_argument for anything but pairs of digits.
std::string FromHex(std::string_view digits);

}  // namespace signing
