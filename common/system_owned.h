// A user can put anything where he may write, and lead a path elsewhere by a link in it. Who acts
// on what he finds on the disk with more than the user's rights asks first whom it belongs to.
#pragma once

#include <optional>
#include <string>

#include "platform/windows/file.h"
#include "platform/windows/security.h"
#include "qon/result.h"

namespace bl {

// The system itself, its installer and administrators.
bool IsOfSystem(const windows::Sid& user);
// Whoever logs on, or a group of such users. Other parts of the product may run as other services.
bool MayBeUser(const windows::Sid& user);
// Whether what has this owner was made by such a user. FAT32 knows no owners, and says of all that
// it is everybody's, which nobody can say of a file on other drives.
bool IsUsers(const windows::Sid& owner);

// Opens an existing file, with the flag for it also a folder, but never a link. Whatever somebody
// puts in its place, this stays what was opened.
bool OpenItself(const std::u16string& path, std::uint32_t access, std::uint32_t share,
                windows::File& entry, std::uint32_t flags = 0);

// Opens a file or folder that is no user's. False for anything else, and for links. Nobody can put
// something else in its place while it is open.
bool OpenSystemOwned(const std::u16string& path, windows::File& entry);
// What such a file holds.
std::optional<std::string> ReadSystemOwned(const std::u16string& path,
                                           std::uint64_t maximum = ~std::uint64_t{0});

// All rights for those, also to what is made in a folder.
windows::AccessList GetAccessOfSystem();
// Whether users may change it, or what is made in it.
bool IsOpenToOthers(const windows::File& entry);
// From now on others can't even open such a file or folder, nor what is made in it. Whoever has
// opened a file without sharing keeps the service out. A file with a second name stays as it is:
// that may be a program that everybody needs.
bool CloseToOthers(const std::u16string& path);
// Replaces a file as a whole, which others never can open.
bool WriteClosedToOthers(const std::u16string& path, std::string_view content);

// What is written to such a file is written to another one, too, which may be anybody's.
bool HasSecondName(const std::u16string& file);

// Users may add files where the product keeps its own. Who puts one there before the service makes
// it could change it for ever. A link counts as foreign, and what is not there doesn't.
bool IsForeign(const std::u16string& path);
qon::result_t RemoveForeign(const std::u16string& path);

// A file, a link, or a folder with all that is in it; never what a link leads to.
qon::result_t RemoveEntry(const std::u16string& path);

}  // namespace bl
