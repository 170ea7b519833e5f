// Windows paths. The module knows no others; only the calls that reach the machine turn them into
// native ones, with NativePath. The drive root is a native folder whose "C/..." holds drive C: and
// whose "UNC/server/share/..." holds a network share. The environment variable WUD_DRIVE_ROOT names
// it, or a test does (platform/testing/drive_root.h).
#pragma once

#include <string>
#include <string_view>

namespace windows {

// The native path of an entry: that of an existing one whatever its case, otherwise the one that a
// new entry would get. Empty, with the last error set, for a path that names nothing: no such
// drive, a name that no file may have, a way out of the drive.
std::string NativePath(std::u16string_view path);

// The Windows path of something below the drive root; empty for anything else.
std::u16string WindowsPath(std::string_view nativePath);

// An absolute path with backslashes and without "." and "..", which never lead above its root. The
// file system isn't looked at, and a path that begins with "\\?\" stays as it is. Empty, with the
// last error set, for a path that cannot be.
std::u16string GetFullPathName(std::u16string_view path);

std::u16string GetCurrentDirectory();
// False, with the last error set, for anything but an existing folder.
bool SetCurrentDirectory(std::u16string_view path);

// Empty while no drives are configured. A new root starts in "C:\".
std::string GetDriveRoot();
void SetDriveRoot(std::string nativePath);

}  // namespace windows
