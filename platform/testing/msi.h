// The patches that the Windows Installer has installed, and what it answers:
//
//   machine->Part<fake::Msi>().installed[u"{…}"] = u"C:\\Windows\\Installer\\1.msp";
//
// What is applied stands among the machine's calls: "MsiApplyPatch C:\\a.msp EXTERNAL_UI=1". A test
// writes its patches with WritePatch.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

namespace fake {

class DriveRoot;

struct Msi {
  std::map<std::u16string, std::u16string> installed;  // the local package, by the patch's code
  std::uint32_t uiLevel = 5;
  std::uint32_t uiError = 0;
  std::uint32_t applyError = 0;
  std::function<void()> whileApplying;
};

struct Patch {
  std::string revision;  // begins with the code
  std::string productCode;
  std::string sequence;
};
void WritePatch(DriveRoot& drives, std::u16string_view path, const Patch& patch);

}  // namespace fake
