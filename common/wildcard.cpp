/*
 * Splits path and mask at the end of their folder parts, which keep their last separator, then
 * compares the folders and after that the names, without regard to case.
 */
#include "common/wildcard.h"

#include "platform/windows/text_case.h"
#include "qon/filesystem.h"

namespace bl {
namespace {

using qon::filesystem::FindFolderPartEnd;
using qon::filesystem::PathsEqual;

bool IsInFolder(std::u16string_view folder, std::u16string_view mask, std::u16string_view masked) {
  if (masked.empty()) return true;
  // Also keeps the subtraction below from wrapping round.
  if (folder.size() < masked.size()) return false;
  if (qon::filesystem::IsAbsolutePath(mask)) {
    const std::size_t wildcard = masked.find_first_of(u"*?");
    if (wildcard == masked.npos) return PathsEqual(folder, masked);
    // The comparison ends one character before the wildcard: in "C:\d*\" that is at 4, so the
    // first 3 characters, "C:\", have to agree.
    return PathsEqual(folder.substr(0, wildcard - 1), masked.substr(0, wildcard - 1));
  }
  // The mask's folder has to begin at a whole name: "sub\" fits the end of "x\sub\" but not of
  // "mysub\".
  const std::size_t begin = folder.size() - masked.size();
  return PathsEqual(folder.substr(begin), masked) &&
         (begin == 0 || qon::filesystem::IsSeparator(folder[begin - 1]));
}

}  // namespace

bool WildcardMatch(std::u16string_view path, std::u16string_view mask) {
  const std::u16string_view folder = path.substr(0, FindFolderPartEnd(path));
  const std::u16string_view masked = mask.substr(0, FindFolderPartEnd(mask));
  if (path.empty() || !IsInFolder(folder, mask, masked)) return false;
  const std::u16string_view name = path.substr(folder.size());
  const std::u16string_view maskedName = mask.substr(masked.size());
  if (maskedName.empty() || maskedName == u"*" || maskedName == u"*.*") return !name.empty();
  return MatchMask(name, maskedName, [](char16_t a, char16_t b) {
    return windows::ToUpper(a) == windows::ToUpper(b);
  });
}

}  // namespace bl
