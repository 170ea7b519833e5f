/*
 * Moves property values in and out through a tessel::PropertyAccess, whose mode, cursor, size,
 * codePage and total carry both the request and the answer. AccessText serves one text property:
 * reads go on to WriteProperty, writes are decoded on the spot. SetText builds such a write
 * request and hands it to another object.
 */
#include "wud_platform/bl/property_access.h"

namespace bl {
namespace {
constexpr std::int32_t kUtf16 = 1200;
}  // namespace

qon::result_t WriteProperty(tessel::PropertyAccess& access, const void* data, std::uint32_t size) {
  // Counted even when nothing is copied, so a null cursor asks for the size: "ab" adds 6 bytes,
  // two units and the terminator.
  access.total += size;
  if (!access.cursor) return qon::sOk;
  // The size is that of the whole buffer, not of the rest behind the cursor, hence the comparison
  // with the running total.
  if (access.size < access.total) return qon::eBufferTooSmall;
  if (size != 0) std::memcpy(access.cursor, data, size);
  access.cursor += size;
  return qon::sOk;
}

qon::result_t AccessText(std::u16string& text, tessel::PropertyAccess& access) {
  using tessel::PropertyAccess;
  switch (access.mode) {
    case PropertyAccess::kGet: {
      // With its terminator; nothing for an empty text.
      const auto size = text.empty() ? 0 : static_cast<std::uint32_t>(2 * text.size() + 2);
      return WriteProperty(access, text.c_str(), size);
    }
    case PropertyAccess::kTextType:
      access.codePage = kUtf16;
      return qon::sOk;
    case PropertyAccess::kNothing:
      return qon::sOk;
    default:
      break;
  }
  if (!access.cursor && access.size != 0) return qon::eInvalidArgument;
  std::u16string value;
  if (access.codePage == kUtf16) {
    // An odd last byte is dropped: 5 bytes give 2 units.
    value.resize(access.size / 2);
    if (!value.empty()) std::memcpy(value.data(), access.cursor, 2 * value.size());
  } else {
    for (std::uint32_t i = 0; i < access.size; ++i) {
      value += static_cast<unsigned char>(access.cursor[i]);
    }
  }
  // The sender may count the terminator in or leave it out; the text ends at the first null unit.
  if (const auto end = value.find(u'\0'); end != value.npos) value.resize(end);
  text = std::move(value);
  access.total += access.size;
  return qon::sOk;
}

qon::result_t SetText(tessel::Object& object, tessel::PropertyId id, std::u16string text) {
  tessel::PropertyAccess access;
  // Points into this function's own copy, which lives only until the call returns.
  access.cursor = reinterpret_cast<char*>(text.data());
  access.size = static_cast<std::uint32_t>(2 * text.size());
  access.codePage = kUtf16;
  access.mode = tessel::PropertyAccess::kSet;
  return object.AccessProperty(id, access);
}

}  // namespace bl
