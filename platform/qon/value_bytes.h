// A plain value as its type and its bytes, as the registry and the binary form keep it.
#pragma once

#include <string>

#include "qon/variant.h"

namespace fake {

// Objects, records and arrays are no plain values.
bool IsPlain(const qon::variant_t& value);

std::string ToBytes(const qon::variant_t& value);
// False for a size that the type doesn't have.
bool FromBytes(qon::variant_t::Type type, std::string_view bytes, qon::variant_t& value);

// Blobs where only text can stand.
std::string ToHex(std::string_view bytes);
std::optional<std::string> FromHex(std::string_view text);

}  // namespace fake
