/*
 * Tries ownership and access lists on a fake machine with its own drives. The tests set up files
 * as the service, and those about a user's limits then impersonate him, make their calls and
 * revert before looking at what is left. Many go through a table of paths or calls with the
 * expected result, and print the path or row that fails. The last two work on open files, where
 * the access asked for at opening decides, and where a change of name must not lead elsewhere.
 */
#include "platform/windows/file_security.h"

#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/last_error.h"
#include "platform/windows/process_memory.h"
#include "platform/windows/reparse_point.h"

namespace windows {
namespace {

class FileSecurity : public testing::Test {
 protected:
  // A failed call shows as "nobody", so that a table of owners can hold missing files too.
  static std::u16string OwnerOf(std::u16string_view path) {
    Sid owner;
    return GetFileOwner(path, owner) ? ConvertSidToStringSid(owner) : u"nobody";
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  // Taken from the machine, which therefore has to be declared before it.
  const Sid user = machine->sessions[0].user;
  const std::u16string userText = ConvertSidToStringSid(user);
};

TEST_F(FileSecurity, FilesInheritWhenTheyAreMade) {
  drives.Write(u"C:\\Reports\\old", "");
  drives.MakeFolder(u"C:\\Reports\\Folder");
  const Sid group = *ConvertStringSidToSid(kInteractive);
  const AccessEntry entry{group, GENERIC_ALL, OBJECT_INHERIT_ACE};
  // What the subfolder should hold: the entry is meant for files, so a folder carries it without
  // being subject to it, only to hand it down.
  const AccessEntry handedOn{group, GENERIC_ALL, OBJECT_INHERIT_ACE | INHERIT_ONLY_ACE};
  // The other case and the backslash at the end must still reach the same folder. The call also
  // writes down that "old" and "Folder" inherited nothing, which is why their lists stay empty
  // below.
  ASSERT_TRUE(SetFileAccessList(u"C:\\reports\\", {entry}));
  drives.Write(u"C:\\Reports\\Sub\\reports.db", "");
  drives.Write(u"C:\\Reports\\moved", "");
  drives.Write(u"C:\\Reports\\protected", "");
  // The entry has to go along to a folder that doesn't hand it down.
  ASSERT_TRUE(MoveFile(u"C:\\Reports\\moved", u"C:\\Windows\\moved"));
  ASSERT_TRUE(SetFileAccessList(u"C:\\Reports\\protected", {}, /*isProtected=*/true));
  const std::pair<const char16_t*, AccessList> kLists[] = {
      {u"C:\\Reports", {entry}},
      {u"C:\\Reports\\old", {}},
      {u"C:\\Reports\\Folder", {}},
      {u"C:\\Reports\\Sub", {handedOn}},
      {u"C:\\Reports\\Sub\\reports.db", {entry}},
      {u"C:\\Windows\\moved", {entry}},
      {u"C:\\Reports\\protected", {}}};
  for (const auto& [path, expected] : kLists) {
    AccessList list;
    EXPECT_TRUE(GetFileAccessList(path, list) && list == expected) << qon::ToUtf8(path);
  }
}

TEST_F(FileSecurity, BelongsToWhoeverMadeTheFile) {
  drives.MakeFolder(u"C:\\Users\\User\\Desktop");
  // The folder belongs to the system, so without this entry the user could make nothing in it.
  ASSERT_TRUE(SetFileAccessList(u"C:\\Windows\\Temp", {{user, GENERIC_ALL}}));
  // The place suggests the user as owner, so this shows that the maker is written down where he
  // differs.
  ASSERT_TRUE(WriteFileAtomically(u"C:\\Users\\User\\Desktop\\service", ""));
  ASSERT_TRUE(ImpersonateLoggedOnUser({user}));
  ASSERT_TRUE(WriteFileAtomically(u"C:\\Windows\\Temp\\user", ""));
  ASSERT_TRUE(CreateDirectory(u"C:\\Windows\\Temp\\folder"));
  RevertToSelf();
  // Renamed by the service, the folder still belongs to the user who made it.
  ASSERT_TRUE(MoveFile(u"C:\\Windows\\Temp\\folder", u"C:\\Windows\\moved"));
  drives.Link(u"C:\\link", u"C:\\Windows\\moved");
  // Nobody is noted as the maker of the desktop folder, so its place in the profile decides. The
  // link gives the owner of the folder it leads to.
  const std::pair<const char16_t*, std::u16string_view> owners[] = {
      {u"C:\\Users\\User\\Desktop", userText},
      {u"C:\\Users\\User\\Desktop\\service", kLocalSystem},
      {u"C:\\Users\\Somebody", u"nobody"},
      {u"C:\\Windows\\Temp", kLocalSystem},
      {u"C:\\Windows\\Temp\\user", userText},
      {u"C:\\Windows\\moved", userText},
      {u"C:\\link", userText}};
  for (const auto& [path, owner] : owners) EXPECT_EQ(OwnerOf(path), owner) << qon::ToUtf8(path);
}

TEST_F(FileSecurity, KeepsAUserFromWhatIsNotHis) {
  drives.MakeFolder(u"C:\\Users\\User\\Desktop");
  drives.Write(u"C:\\Windows\\hosts", "old");
  // These links lie in a folder that the user owns, yet what they lead to isn't his. The last one
  // leads to a file that doesn't exist, where opening would make one in C:\Windows.
  drives.Link(u"C:\\Users\\User\\folder", u"C:\\Windows");
  drives.Link(u"C:\\Users\\User\\file", u"C:\\Windows\\hosts");
  drives.Link(u"C:\\Users\\User\\new", u"C:\\Windows\\new");
  const auto create = [](const char16_t* path, Disposition disposition) {
    File file;
    return file.Open(path, GENERIC_WRITE, 0, disposition);
  };
  ASSERT_TRUE(ImpersonateLoggedOnUser({user}));
  // Both direct ways and ways through the links must end in ERROR_ACCESS_DENIED, not just in some
  // failure.
  const std::function<bool()> refused[] = {
      [] { return WriteFileAtomically(u"C:\\Windows\\hosts", "new"); },
      [] { return WriteFileAtomically(u"C:\\Users\\User\\folder\\hosts", "new"); },
      [&] { return create(u"C:\\Users\\User\\file", CREATE_ALWAYS); },
      [&] { return create(u"C:\\Users\\User\\new", CREATE_ALWAYS); },
      [&] { return create(u"C:\\Windows\\new", CREATE_NEW); },
      [] { return DeleteFile(u"C:\\Windows\\hosts"); },
      [] { return MoveFile(u"C:\\Windows\\hosts", u"C:\\Users\\User\\hosts"); },
      [] { return CopyFile(u"C:\\Windows\\hosts", u"C:\\Windows\\copy"); },
      [] { return CreateDirectory(u"C:\\Windows\\folder"); },
      [] { return RemoveDirectory(u"C:\\Windows\\Temp"); },
      [] { return SetFileAccessList(u"C:\\Windows", {}); },
  };
  int row = 0;
  for (const auto& call : refused) {
    EXPECT_FALSE(call()) << row;
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED) << row;
    ++row;
  }
  // Reading is allowed, as no protected list covers the file. The copy then belongs to the user,
  // who may open it for writing.
  EXPECT_TRUE(CopyFile(u"C:\\Windows\\hosts", u"C:\\Users\\User\\Desktop\\hosts"));
  EXPECT_TRUE(create(u"C:\\Users\\User\\Desktop\\hosts", OPEN_EXISTING));
  // Takes away the link by the right to its folder; the content checked below shows that the
  // target stayed.
  EXPECT_TRUE(DeleteFile(u"C:\\Users\\User\\file"));
  RevertToSelf();
  EXPECT_EQ(ReadWholeFile(u"C:\\Windows\\hosts"), "old");
  // Neither the dangling link nor the direct attempt may have left a new file.
  EXPECT_EQ(GetFileAttributes(u"C:\\Windows\\new"), INVALID_FILE_ATTRIBUTES);
}

// What a name stands for comes first: only who would make a new entry needs the folder's leave.
TEST_F(FileSecurity, TellsAUserWhatIsThereBeforeWhatHeMay) {
  drives.Write(u"C:\\Windows\\hosts", "");
  drives.Write(u"C:\\Windows\\used", "");
  drives.MakeFolder(u"C:\\Closed");
  // Empty and protected, the list lets no user in; only the service and the owner, here the
  // system, still read it.
  ASSERT_TRUE(SetFileAccessList(u"C:\\Closed", {}, /*isProtected=*/true));
  File used;
  // Stays open for the whole test without sharing deletion. A user who may not delete or move the
  // file must hear that, and not that it is in use.
  ASSERT_TRUE(used.Open(u"C:\\Windows\\used", GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING));
  const auto open = [](const char16_t* path, std::uint32_t access, Disposition disposition) {
    File file;
    return file.Open(path, access, FILE_SHARE_READ, disposition);
  };
  ASSERT_TRUE(ImpersonateLoggedOnUser({user}));
  FileData data;
  // A missing file gives ERROR_FILE_NOT_FOUND as long as the call wouldn't make it. With
  // OPEN_ALWAYS it would, so the folder's refusal shows. A missing folder comes before any
  // refusal, even below the closed one.
  const std::pair<std::function<bool()>, std::uint32_t> cases[] = {
      {[&] { return open(u"C:\\Windows\\none", GENERIC_READ, OPEN_EXISTING); },
       ERROR_FILE_NOT_FOUND},
      {[&] { return open(u"C:\\Windows\\none", GENERIC_WRITE, TRUNCATE_EXISTING); },
       ERROR_FILE_NOT_FOUND},
      {[&] { return open(u"C:\\Windows\\none", GENERIC_WRITE, OPEN_ALWAYS); }, ERROR_ACCESS_DENIED},
      {[&] { return open(u"C:\\Windows\\none\\a", GENERIC_WRITE, CREATE_ALWAYS); },
       ERROR_PATH_NOT_FOUND},
      {[&] { return open(u"C:\\Windows\\hosts", GENERIC_WRITE, CREATE_NEW); }, ERROR_FILE_EXISTS},
      {[] { return CreateDirectory(u"C:\\Windows\\Temp"); }, ERROR_ALREADY_EXISTS},
      {[] { return CreateDirectory(u"C:\\Windows\\none\\a"); }, ERROR_PATH_NOT_FOUND},
      {[] { return DeleteFile(u"C:\\Windows\\none"); }, ERROR_FILE_NOT_FOUND},
      {[] { return DeleteFile(u"C:\\Windows\\used"); }, ERROR_ACCESS_DENIED},
      {[] { return MoveFile(u"C:\\Windows\\none", u"C:\\Windows\\a"); }, ERROR_FILE_NOT_FOUND},
      {[] { return MoveFile(u"C:\\Windows\\used", u"C:\\Users\\a"); }, ERROR_ACCESS_DENIED},
      {[] { return CopyFile(u"C:\\Windows\\none", u"C:\\Windows\\a"); }, ERROR_FILE_NOT_FOUND},
      {[] { return CopyFile(u"C:\\Windows\\hosts", u"C:\\Windows\\none\\a"); },
       ERROR_PATH_NOT_FOUND},
      {[] { return WriteFileAtomically(u"C:\\Windows\\none\\a", ""); }, ERROR_PATH_NOT_FOUND},
      {[&] { return FileSearch().FindFirst(u"C:\\Closed\\none\\*", data); }, ERROR_PATH_NOT_FOUND},
      {[&] { return FileSearch().FindFirst(u"C:\\Closed\\*", data); }, ERROR_ACCESS_DENIED},
  };
  int row = 0;
  for (const auto& [call, error] : cases) {
    EXPECT_FALSE(call()) << row;
    EXPECT_EQ(GetLastError(), error) << row;
    ++row;
  }
  RevertToSelf();
}

TEST_F(FileSecurity, KeepsAUserFromReadingWhatIsClosedToHim) {
  drives.MakeFolder(u"C:\\Windows\\Minidump");
  for (const bool isClosed : {false, true}) {
    // The second round needs a file of its own: setting the protected list writes down the open
    // inheritance of "a", which would stay readable. "b" is made afterwards and takes the
    // protection from the folder.
    const char16_t* const dump =
        isClosed ? u"C:\\Windows\\Minidump\\b" : u"C:\\Windows\\Minidump\\a";
    ASSERT_TRUE(SetFileAccessList(u"C:\\Windows\\Minidump", {}, isClosed));
    drives.Write(dump, "dump");
    ASSERT_TRUE(ImpersonateLoggedOnUser({user}));
    EntryData data;
    // Not equal to isClosed means that the search succeeds exactly when the folder is open.
    EXPECT_NE(FileSearch().FindFirst(u"C:\\Windows\\Minidump\\*", data), isClosed);
    EXPECT_NE(ReadWholeFile(dump).has_value(), isClosed);
    RevertToSelf();
  }
}

TEST_F(FileSecurity, AnOpenFileAllowsWhatItWasOpenedFor) {
  drives.Write(u"C:\\file", "");
  File file;
  Sid owner;
  AccessList list;
  const Sid system = *ConvertStringSidToSid(kLocalSystem);
  ASSERT_TRUE(file.Open(u"C:\\file", GENERIC_WRITE, 0, OPEN_EXISTING));
  // Opening for writing also lets one read the owner and the list, but not change them.
  EXPECT_TRUE(GetFileOwner(file, owner) && GetFileAccessList(file, list));
  // Both calls run, since the second is tried only after the first has failed. The error checked
  // next is that of the second.
  EXPECT_FALSE(SetFileAccessList(file, {}) || SetFileOwner(file, system));
  EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
  ASSERT_TRUE(file.Open(u"C:\\file", WRITE_DAC | WRITE_OWNER, 0, OPEN_EXISTING));
  EXPECT_FALSE(GetFileOwner(file, owner) || GetFileAccessList(file, list));
  // The test runs as the system, so naming the system as owner needs no privilege; naming the user
  // does, until it is enabled.
  EXPECT_TRUE(SetFileAccessList(file, {}) && SetFileOwner(file, system));
  EXPECT_FALSE(SetFileOwner(file, user));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_OWNER);
  EnablePrivilege(u"SeRestorePrivilege");
  EXPECT_TRUE(SetFileOwner(file, user));
}

// Between two calls a user may put a link in the place of his folder.
TEST_F(FileSecurity, AnOpenFileIsNotExchangedForALink) {
  // One flag admits folders, the other opens a link itself instead of what it leads to.
  constexpr std::uint32_t kItself = FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT;
  drives.MakeFolder(u"C:\\folder");
  File folder, link;
  // Opened before the exchange, so that this object stands for the real folder whatever its name
  // leads to later.
  ASSERT_TRUE(folder.Open(u"C:\\folder", WRITE_DAC, 0, OPEN_EXISTING, kItself));
  ASSERT_TRUE(MoveFile(u"C:\\folder", u"C:\\moved"));
  drives.Link(u"C:\\folder", u"C:\\Windows");
  FileData data;
  ASSERT_TRUE(link.Open(u"C:\\folder", WRITE_DAC, 0, OPEN_EXISTING, kItself) && link.GetData(data));
  EXPECT_TRUE(data.attributes & FILE_ATTRIBUTE_REPARSE_POINT);
  // Whether this succeeds doesn't matter. What counts is the last check, that the list of
  // C:\Windows is still empty.
  SetFileAccessList(link, {{user, GENERIC_READ}});
  const AccessList full{{user, GENERIC_ALL}};
  // Must reach the folder under its new name, though a link now has the old one.
  ASSERT_TRUE(SetFileAccessList(folder, full));
  AccessList list;
  EXPECT_TRUE(GetFileAccessList(u"C:\\moved", list) && list == full);
  EXPECT_TRUE(GetFileAccessList(u"C:\\Windows", list) && list.empty());
}

}  // namespace
}  // namespace windows
