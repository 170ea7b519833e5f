#include "platform/qon/value_bytes.h"

#include <charconv>

namespace fake {
namespace {

using qon::variant_t;

template <class T>
bool ReadNumber(std::string_view bytes, variant_t& value) {
  T number{};
  if (bytes.size() != sizeof number) return false;
  std::memcpy(&number, bytes.data(), sizeof number);
  value = number;
  return true;
}

template <class T>
bool ReadUnits(std::string_view bytes, variant_t& value) {
  using Unit = typename T::value_type;
  if (bytes.size() % sizeof(Unit) != 0) return false;
  T units(bytes.size() / sizeof(Unit), Unit());
  if (!bytes.empty()) std::memcpy(units.data(), bytes.data(), bytes.size());
  value = std::move(units);
  return true;
}

}  // namespace

bool IsPlain(const variant_t& value) {
  switch (value.GetType()) {
    case variant_t::kObject:
    case variant_t::kRecord:
    case variant_t::kArray:
      return false;
    default:
      return true;
  }
}

std::string ToBytes(const variant_t& value) {
  return value.Visit([]<class T>(const T& v) -> std::string {
    if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, qon::DateValue>) {
      return {reinterpret_cast<const char*>(&v), sizeof v};
    } else if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, std::u16string> ||
                         std::is_same_v<T, qon::Blob>) {
      return {reinterpret_cast<const char*>(v.data()), v.size() * sizeof(*v.data())};
    } else {
      return {};
    }
  });
}

bool FromBytes(variant_t::Type type, std::string_view bytes, variant_t& value) {
  switch (type) {
    case variant_t::kEmpty:
      return value = {}, bytes.empty();
    case variant_t::kNull:
      return value = qon::Null(), bytes.empty();
    case variant_t::kBool:
      // Any other byte would be no bool.
      if (bytes.size() != 1 || (bytes[0] & ~1) != 0) return false;
      return value = bytes[0] == 1, true;
    case variant_t::kInt8:
      return ReadNumber<std::int8_t>(bytes, value);
    case variant_t::kInt16:
      return ReadNumber<std::int16_t>(bytes, value);
    case variant_t::kInt32:
      return ReadNumber<std::int32_t>(bytes, value);
    case variant_t::kInt64:
      return ReadNumber<std::int64_t>(bytes, value);
    case variant_t::kUInt8:
      return ReadNumber<std::uint8_t>(bytes, value);
    case variant_t::kUInt16:
      return ReadNumber<std::uint16_t>(bytes, value);
    case variant_t::kUInt32:
      return ReadNumber<std::uint32_t>(bytes, value);
    case variant_t::kUInt64:
      return ReadNumber<std::uint64_t>(bytes, value);
    case variant_t::kDouble:
      return ReadNumber<double>(bytes, value);
    case variant_t::kDate:
      return ReadNumber<qon::DateValue>(bytes, value);
    case variant_t::kText:
      return ReadUnits<std::string>(bytes, value);
    case variant_t::kWideText:
      return ReadUnits<std::u16string>(bytes, value);
    case variant_t::kBlob:
      return ReadUnits<qon::Blob>(bytes, value);
    default:
      return false;
  }
}

std::string ToHex(std::string_view bytes) {
  std::string text;
  text.reserve(2 * bytes.size());
  for (const unsigned char byte : bytes) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

std::optional<std::string> FromHex(std::string_view text) {
  std::string bytes(text.size() / 2, '\0');
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    std::uint8_t byte = 0;
    const char* begin = text.data() + 2 * i;
    if (std::from_chars(begin, begin + 2, byte, 16).ptr != begin + 2) return std::nullopt;
    bytes[i] = static_cast<char>(byte);
  }
  if (text.size() % 2 != 0) return std::nullopt;
  return bytes;
}

}  // namespace fake
