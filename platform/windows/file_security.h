// Who files and folders belong to, and who may do what with them. Both stay with the file, whatever
// it is called later and whichever process asks. They stop whoever acts for a user from changing
// what isn't his, and from reading what a protected list keeps from him; the service may do
// everything.
//
// A path may lead through links. Who must not be led elsewhere opens the file itself, with
// FILE_FLAG_OPEN_REPARSE_POINT, and asks by it.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/windows/file.h"
#include "platform/windows/security.h"

namespace windows {

// Whoever has created it; otherwise the user in whose profile it lies, or the system.
bool GetFileOwner(std::u16string_view path, Sid& owner);
bool GetFileOwner(const File& file, Sid& owner);
bool SetFileOwner(std::u16string_view path, const Sid& owner);
// The service has SeRestorePrivilege, but must enable it to make somebody else the owner.
bool SetFileOwner(const File& file, const Sid& owner);

// To write to a file or its attributes, to add to a folder or remove from it, to delete it, to
// change its list or its owner: whoever has one of these can make of it what he wants.
inline constexpr std::uint32_t kRightsToChange = GENERIC_ALL | GENERIC_WRITE | 0xD0156;

// The list that is read ends with what the file has inherited, unless it was set as a protected
// one. A file inherits when it is made, and keeps that when it is moved. Setting the list of a
// folder changes the folder alone, as SetKernelObjectSecurity does. SetNamedSecurityInfo and
// SetSecurityInfo would hand it down to all that lies there, also to a file of somebody else that a
// user has given a second name there: they serve for no folder in which users make entries.
bool GetFileAccessList(std::u16string_view path, AccessList& list);
bool GetFileAccessList(const File& file, AccessList& list);
bool SetFileAccessList(std::u16string_view path, const AccessList& list, bool isProtected = false);
bool SetFileAccessList(const File& file, const AccessList& list, bool isProtected = false);
// The list that it would get from its folder if it were made now. CreatePrivateObjectSecurityEx
// works that out; what lies in it keeps its rights here, too.
bool InheritFileAccessList(const File& file);

}  // namespace windows
