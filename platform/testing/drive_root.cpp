/*
 * Makes a temporary native folder serve as the drives and fills it by Windows paths, which
 * NativeOrThrow translates. The constructor remembers the root that was set before, and the
 * destructor puts it back, so objects whose lives overlap must end in the reverse order of their
 * making. Failures to write, create or link are thrown, so a test stops at its setup.
 */
#include "platform/testing/drive_root.h"

#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "platform/windows/fs_redirection.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"

namespace fake {
namespace {

constexpr std::u16string_view kFolders[] = {
    u"C:\\Program Files",     u"C:\\Program Files (x86)", u"C:\\ProgramData",  u"C:\\Users",
    u"C:\\Windows\\System32", u"C:\\Windows\\SysWOW64",   u"C:\\Windows\\Temp"};

// A test names the machine's own folders, whatever this process finds in their place.
std::string NativeOrThrow(std::u16string_view path) {
  void* redirection = nullptr;
  const bool isRedirected = windows::Wow64DisableWow64FsRedirection(redirection);
  std::string native = windows::NativePath(path);
  // Reverted only if it was turned off here, and before the throw below, so a bad path does not
  // leave it off.
  if (isRedirected) windows::Wow64RevertWow64FsRedirection(redirection);
  if (native.empty()) throw std::invalid_argument("not a path on a drive");
  return native;
}

}  // namespace

DriveRoot::DriveRoot(const DriveRoot* former)
    : m_previous(windows::GetDriveRoot()), m_isOwn(!former) {
  // Both objects now use one folder. The former one removes it, so it has to outlive this one.
  if (former) {
    m_native = former->m_native;
    windows::SetDriveRoot(m_native);
    return;
  }
  m_native = (std::filesystem::temp_directory_path() / "drives.XXXXXX").string();
  // mkdtemp replaces the six X in place, so m_native then holds the real name.
  if (!mkdtemp(m_native.data())) throw std::runtime_error("no temporary folder for the drives");
  windows::SetDriveRoot(m_native);
  for (const std::u16string_view folder : kFolders) MakeFolder(folder);
}

DriveRoot::~DriveRoot() {
  ForgetDrives();
  windows::SetDriveRoot(m_previous);
  if (!m_isOwn) return;
  // With an error code remove_all reports failure without throwing, which would end the program in
  // a destructor.
  std::error_code ignored;
  std::filesystem::remove_all(m_native, ignored);
}

void DriveRoot::Write(std::u16string_view path, std::string_view content) {
  const std::string native = NativeOrThrow(path);
  std::filesystem::create_directories(std::filesystem::path(native).parent_path());
  std::ofstream file(native, std::ios::binary);
  // Flushed before the check, as a full disk may show only then and the stream's destructor would
  // keep quiet about it.
  if (!file.write(content.data(), content.size()).flush()) {
    throw std::runtime_error("cannot write " + native);
  }
}

void DriveRoot::MakeFolder(std::u16string_view path) {
  std::filesystem::create_directories(NativeOrThrow(path));
}

void DriveRoot::Link(std::u16string_view path, std::u16string_view target) {
  LinkNative(path, NativeOrThrow(target));
}

void DriveRoot::LinkNative(std::u16string_view path, const std::string& target) {
  const std::string native = NativeOrThrow(path);
  std::filesystem::create_directories(std::filesystem::path(native).parent_path());
  // Throws if the path exists already. The target need not exist.
  std::filesystem::create_symlink(target, native);
  windows::GiveLink(native, windows::GetThreadUser());
}

void DriveRoot::AddName(std::u16string_view path, std::u16string_view file) {
  windows::KeepInherited(NativeOrThrow(file));
  // Unlike Write and LinkNative, this makes no folders: the one for the new name must be there, or
  // it throws.
  std::filesystem::create_hard_link(NativeOrThrow(file), NativeOrThrow(path));
}

}  // namespace fake
