// A header with the flags for what follows, then each text with its length in units.
#include "platform/windows/shell_link.h"

#include <cstring>

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "platform/windows/native_file.h"

namespace windows {
namespace {

// Written and read as it lies in memory. The fields leave no gaps, and their sizes add up to 76
// bytes, or 0x4C.
struct Header {
  std::uint32_t size = 0x4C;
  std::uint8_t classId[16] = {0x01, 0x14, 0x02, 0, 0, 0, 0, 0, 0xC0, 0, 0, 0, 0, 0, 0, 0x46};
  // The texts are a path, a working folder, arguments and an icon, in UTF-16.
  std::uint32_t flags = 0x8 | 0x10 | 0x20 | 0x40 | 0x80;
  std::uint32_t attributes = 0;
  std::uint32_t times[6] = {};
  std::uint32_t fileSize = 0;
  std::int32_t iconIndex = 0;
  std::uint32_t showCommand = 1;
  std::uint32_t reserved[3] = {};
};
static_assert(sizeof(Header) == 0x4C);

// The length counts UTF-16 units, not bytes: "ab" is stored as 2 and then four bytes. The byte
// count is taken from the stored length, so that the two agree.
void AppendText(std::string& content, const std::u16string& text) {
  const auto length = static_cast<std::uint16_t>(text.size());
  content.append(reinterpret_cast<const char*>(&length), sizeof length);
  content.append(reinterpret_cast<const char*>(text.data()), 2 * std::size_t{length});
}

// Cuts one text off the front of `content`, so that repeated calls walk through the file. A length
// of 3 needs six more bytes; with fewer it fails, the length already being cut off.
bool TakeText(std::string_view& content, std::u16string& text) {
  std::uint16_t length = 0;
  if (content.size() < sizeof length) return false;
  std::memcpy(&length, content.data(), sizeof length);
  content.remove_prefix(sizeof length);
  if (content.size() < 2 * std::size_t{length}) return false;
  text.resize(length);
  // The bytes may stand at an odd address, which rules out reading them as char16_t in place.
  std::memcpy(text.data(), content.data(), 2 * std::size_t{length});
  content.remove_prefix(2 * std::size_t{length});
  return true;
}

}  // namespace

bool SaveShellLink(std::u16string_view file, const ShellLink& link) {
  Header header;
  header.iconIndex = link.iconIndex;
  std::string content(reinterpret_cast<const char*>(&header), sizeof header);
  // This order is the file's, not that of the struct's fields, and LoadShellLink has to keep the
  // same one.
  for (const auto* text : {&link.path, &link.workingFolder, &link.arguments, &link.icon}) {
    AppendText(content, *text);
  }
  return SaveFile(file, content);
}

bool LoadShellLink(std::u16string_view file, ShellLink& link) {
  const auto content = ReadWholeFile(file);
  if (!content) return false;
  Header header;
  std::string_view rest = *content;
  if (rest.size() < sizeof header) return Fail(ERROR_INVALID_DATA);
  std::memcpy(&header, rest.data(), sizeof header);
  rest.remove_prefix(sizeof header);
  // From here on `link` is changed, so a file that breaks off later leaves it partly filled.
  link.iconIndex = header.iconIndex;
  for (auto* text : {&link.path, &link.workingFolder, &link.arguments, &link.icon}) {
    if (!TakeText(rest, *text)) return Fail(ERROR_INVALID_DATA);
  }
  return true;
}

}  // namespace windows
