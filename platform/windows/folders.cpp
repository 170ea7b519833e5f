/*
 * Answers where the well-known folders are. A folder set on the machine state wins over the
 * built-in layout, which depends on the user for the desktop and local application data and on the
 * machine's bitness for some others. Inside, an empty string means "none"; the public functions
 * turn it into ERROR_PATH_NOT_FOUND.
 */
#include "platform/windows/folders.h"

#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"

namespace windows {
namespace {

std::u16string GetProfile(const Sid& user) {
  std::u16string name, domain;
  if (!LookupAccountSid(user, name, domain)) return {};
  // Accounts of this domain, such as the system's own, have no folder below C:\Users.
  if (domain == u"NT AUTHORITY") return u"C:\\Windows\\System32\\config\\systemprofile";
  return u"C:\\Users\\" + name;
}

std::u16string GetFolder(std::uint32_t csidl, const Sid& user) {
  const bool is64Bit = Is64BitMachine();
  switch (csidl) {
    case CSIDL_DESKTOP:
    case CSIDL_LOCAL_APPDATA: {
      const std::u16string profile = GetProfile(user);
      // Without this check an unknown user would get "\Desktop", which looks like a valid path.
      if (profile.empty()) return {};
      return profile + (csidl == CSIDL_DESKTOP ? u"\\Desktop" : u"\\AppData\\Local");
    }
    case CSIDL_COMMON_PROGRAMS:
      return u"C:\\ProgramData\\Microsoft\\Windows\\Start Menu\\Programs";
    case CSIDL_COMMON_APPDATA:
      return u"C:\\ProgramData";
    case CSIDL_WINDOWS:
      return u"C:\\Windows";
    case CSIDL_SYSTEM:
      return u"C:\\Windows\\System32";
    case CSIDL_SYSTEMX86:
      return is64Bit ? u"C:\\Windows\\SysWOW64" : u"C:\\Windows\\System32";
    case CSIDL_PROGRAM_FILES:
      return is64Bit ? u"C:\\Program Files (x86)" : u"C:\\Program Files";
    default:
      return {};
  }
}

}  // namespace

std::u16string SHGetFolderPath(std::uint32_t csidl, const Token* token) {
  LockedMachine machine;
  const auto set = machine->folders.find(csidl);
  const std::u16string folder = set != machine->folders.end()
                                    ? set->second
                                    : GetFolder(csidl, token ? token->user : GetThreadUser());
  if (folder.empty()) SetLastError(ERROR_PATH_NOT_FOUND);
  return folder;
}

std::u16string GetTempPath() {
  // The temporary LockedMachine lives to the end of this statement, so the copy is made under the
  // lock.
  std::u16string folder = LockedMachine()->tempFolder;
  if (folder.empty()) SetLastError(ERROR_PATH_NOT_FOUND);
  return folder;
}

}  // namespace windows
