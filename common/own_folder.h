// Folders in which only the service makes anything: users may read there. Windows lets them add
// files and folders everywhere below "C:\\ProgramData", and make a link of an empty folder to which
// they may write, whoever else has it open. What the service then writes, deletes or opens to
// others may lie anywhere.
#pragma once

#include <string>

#include "platform/windows/file.h"
#include "qon/result.h"

namespace bl {

// Any other place for a folder of the product has been chosen by an administrator. Users may keep
// files of their own there.
bool IsBelowProgramData(std::u16string path);

// Sees to it that there is such a folder, with the folders above it. To be called before anything
// is made or looked for in it; it costs little then. What is made in it inherits its rights. Former
// content stays, and may be a user's.
qon::result_t MakeOwnFolder(const std::u16string& path);

// Whether users can't change a file or folder, nor add to it.
bool IsOwn(const windows::File& entry);
// Gives a file that they could change until now the rights of a new one. One with a second name may
// be somebody else's, and is left alone.
void MakeOwnFile(const std::u16string& path);

// Makes the system the owner of a folder in which users go on making entries, too. An empty one
// goes, as does a link or a file in its place, and comes back with the first folder of the
// service's own in it, so that it can never become a link. An administrator may have moved the
// folder, and left a link of his own. Answers whether anything was a user's: he may have led what
// was made in it elsewhere.
enum class Links { kOfSystem, kNone };
bool TakeFromUser(const std::u16string& path, Links allowed = Links::kOfSystem);

}  // namespace bl
