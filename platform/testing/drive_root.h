// Drives of a test's own: a new native folder with the usual folders of a Windows machine, removed
// at the end. What the module stores, the registry too, lies below it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace fake {

class DriveRoot {
 public:
  // For the next life of a machine: the drives that another one has made, and removes.
  explicit DriveRoot(const DriveRoot* former = nullptr);
  ~DriveRoot();
  DriveRoot(const DriveRoot&) = delete;

  const std::string& Native() const { return m_native; }

  // Writes a file, with the folders above it.
  void Write(std::u16string_view path, std::string_view content);
  void MakeFolder(std::u16string_view path);
  // A symbolic link, which Windows shows as a reparse point.
  void Link(std::u16string_view path, std::u16string_view target);
  // A second name for a file, whose rights stay what they are.
  void AddName(std::u16string_view path, std::u16string_view file);
  // Shows a native file, such as a library that was built, at a Windows path.
  void LinkNative(std::u16string_view path, const std::string& target);

  // What GetDriveType and GetDiskFreeSpace answer from now on.
  void SetDriveType(char16_t drive, std::uint32_t type);
  void SetFreeSpace(std::uint64_t bytes);

 private:
  void ForgetDrives();

  std::string m_native;
  const std::string m_previous;
  const bool m_isOwn;
};

}  // namespace fake
