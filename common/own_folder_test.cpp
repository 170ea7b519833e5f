#include "common/own_folder.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "common/system_owned.h"
#include "platform/testing/drive_root.h"
#include "platform/windows/file_security.h"
#include "platform/windows/reparse_point.h"
#include "qon/filesystem.h"

namespace bl {
namespace {

using windows::File;

constexpr const char16_t* kFolder = u"C:\\ProgramData\\Maker\\Product\\Data";
constexpr const char16_t* kProduct = u"C:\\ProgramData\\Maker\\Product";
constexpr const char16_t* kElsewhere = u"C:\\Windows\\Keys";
constexpr std::uint32_t kShareAll =
    windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;

class OwnFolder : public ::testing::Test {
 protected:
  // As Windows lets users below it.
  OwnFolder() {
    constexpr std::uint32_t kAddAndWriteAttributes = 0x116;
    windows::SetFileAccessList(u"C:\\ProgramData", {{users, windows::GENERIC_READ, 3},
                                                    {users, kAddAndWriteAttributes, 2},
                                                    {service, windows::GENERIC_ALL, 3}});
    drives.Write(std::u16string(kElsewhere) + u"\\key", "secret");
  }

  template <class Act>
  auto AsUser(Act act) const {
    windows::ImpersonateLoggedOnUser({user});
    auto result = act();
    windows::RevertToSelf();
    return result;
  }
  File Hold(const std::u16string& path, std::uint32_t share) const {
    return AsUser([&] {
      File folder;
      folder.Open(path, windows::GENERIC_READ | windows::FILE_WRITE_ATTRIBUTES, share,
                  windows::OPEN_EXISTING, windows::FILE_FLAG_BACKUP_SEMANTICS);
      return folder;
    });
  }

  // Whatever he tries now.
  void ExpectOwn(const File& held) const {
    EXPECT_FALSE(AsUser([&] { return windows::SetReparsePoint(held, kElsewhere); }));
    EXPECT_FALSE(AsUser([&] {
      File folder;
      return folder.Open(kFolder, windows::FILE_WRITE_ATTRIBUTES, kShareAll, windows::OPEN_EXISTING,
                         windows::FILE_FLAG_BACKUP_SEMANTICS);
    }));
    const std::u16string made = std::u16string(kFolder) + u"\\made";
    EXPECT_FALSE(AsUser([&] { return windows::CreateDirectory(made); }));
    EXPECT_EQ(qon::filesystem::CheckIsDirectory(kFolder), qon::sOk);
    EXPECT_TRUE(windows::WriteFileAtomically(made, "news"));
    EXPECT_TRUE(AsUser([&] { return windows::ReadWholeFile(made) == "news"; }));
    EXPECT_FALSE(AsUser([&] { return windows::WriteFileAtomically(made, "forged"); }));
    windows::DeleteFile(made);
    File folder;
    windows::AccessList list;
    EXPECT_TRUE(OpenSystemOwned(kFolder, folder) && windows::GetFileAccessList(folder, list));
    const auto has = [&](const windows::Sid& who, std::uint32_t right) {
      return std::any_of(list.begin(), list.end(), [&](const windows::AccessEntry& entry) {
        return entry.user == who && entry.mask & right;
      });
    };
    EXPECT_TRUE(has(service, windows::GENERIC_ALL));
    EXPECT_TRUE(has(*windows::ConvertStringSidToSid(windows::kLocalSystem), windows::GENERIC_ALL));
    EXPECT_TRUE(has(users, windows::GENERIC_READ));
    EXPECT_EQ(windows::ReadWholeFile(std::u16string(kElsewhere) + u"\\key"), "secret");
  }

  fake::DriveRoot drives;
  const windows::Sid user = *windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1009");
  const windows::Sid users = *windows::ConvertStringSidToSid(windows::kUsers);
  const windows::Sid service = *windows::ConvertStringSidToSid(u"S-1-5-19");
};

TEST_F(OwnFolder, IsTheServicesWhateverAUserHasPutThere) {
  const auto byService = [](const std::u16string& path) {
    return qon::QON_SUCCEEDED(qon::filesystem::CreateDirectories(path));
  };
  struct Row {
    const char* what;
    std::function<bool()> plant;
    std::uint32_t share = kShareAll;
  };
  const Row rows[] = {
      {"nothing", [] { return true; }},
      {"an empty folder of the service's", [&] { return byService(kFolder); }},
      {"one that he holds", [&] { return byService(kFolder); }, windows::FILE_SHARE_READ},
      {"a full one of the service's",
       [&] { return byService(kFolder) && byService(std::u16string(kFolder) + u"\\old"); }},
      {"his own",
       [&] {
         return byService(kProduct) && AsUser([] { return windows::CreateDirectory(kFolder); });
       }},
      {"his own, with a folder of his",
       [&] {
         return byService(kProduct) && AsUser([] {
                  return windows::CreateDirectory(kFolder) &&
                         windows::CreateDirectory(std::u16string(kFolder) + u"\\his");
                });
       }},
      {"his own, full, that keeps all others out",
       [&] {
         return byService(kProduct) && AsUser([&] {
                  return windows::CreateDirectory(kFolder) &&
                         windows::CreateDirectory(std::u16string(kFolder) + u"\\his") &&
                         windows::SetFileAccessList(kFolder, {{user, windows::GENERIC_ALL}}, true);
                });
       }},
      {"a link",
       [&] {
         return byService(kFolder) && AsUser([&] {
                  return windows::SetReparsePoint(Hold(kFolder, kShareAll), kElsewhere);
                });
       }},
      {"a file", [&] {
         return byService(kProduct) && AsUser([] {
                  return windows::WriteFileAtomically(kFolder, "his") &&
                         windows::SetFileAttributes(kFolder, windows::FILE_ATTRIBUTE_READONLY);
                });
       }}};
  for (const Row& row : rows) {
    SCOPED_TRACE(row.what);
    ASSERT_TRUE(row.plant());
    const File held = Hold(kFolder, row.share);
    for (int start = 0; start < 2; ++start) {
      EXPECT_EQ(MakeOwnFolder(kFolder), qon::sOk);
      ExpectOwn(held);
    }
    // A new folder would be taken for something to install, or to show.
    windows::FileSearch search;
    windows::EntryData entry;
    const std::u16string kept = std::u16string(kFolder) + u"\\keep*";
    EXPECT_FALSE(search.FindFirst(kept, entry) &&
                 entry.attributes & windows::FILE_ATTRIBUTE_DIRECTORY);
    // Where all processes of the product write their traces.
    EXPECT_TRUE(AsUser(
        [] { return windows::WriteFileAtomically(std::u16string(kProduct) + u"\\trace", ""); }));
    EXPECT_EQ(qon::filesystem::RemoveAll(u"C:\\ProgramData\\Maker"), qon::sOk);
  }
}

TEST_F(OwnFolder, KeepsItsContentWhenThereIsNoHandleForIt) {
  ASSERT_EQ(MakeOwnFolder(kFolder), qon::sOk);
  drives.Write(std::u16string(kFolder) + u"\\settings", "the user's");
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit none{0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_FALSE(qon::QON_SUCCEEDED(MakeOwnFolder(kFolder)));
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_EQ(windows::ReadWholeFile(std::u16string(kFolder) + u"\\settings"), "the user's");
}

// Another service of the product may have made it, and may do so again.
TEST_F(OwnFolder, LeavesAServiceWhatItHasThere) {
  const std::u16string made = std::u16string(kFolder) + u"\\made";
  const windows::Sid updater = *windows::ConvertStringSidToSid(u"S-1-5-20");
  const auto write = [&] {
    windows::ImpersonateLoggedOnUser({updater});
    const bool isWritten = windows::WriteFileAtomically(made, "databases");
    windows::RevertToSelf();
    return isWritten;
  };
  ASSERT_TRUE(qon::QON_SUCCEEDED(qon::filesystem::CreateDirectories(kFolder)));
  windows::SetFileAccessList(kFolder, {{updater, windows::GENERIC_ALL, 3}});
  windows::SetFileOwner(kFolder, updater);
  ASSERT_TRUE(write());
  ASSERT_EQ(MakeOwnFolder(kFolder), qon::sOk);
  EXPECT_TRUE(write());
  EXPECT_EQ(RemoveForeign(made), qon::sOk);
  EXPECT_EQ(ReadSystemOwned(made), "databases");
  EXPECT_FALSE(AsUser([&] { return windows::WriteFileAtomically(made, "forged"); }));
}

// FAT32 says of all that it is everybody's.
TEST_F(OwnFolder, HasNothingOfUsersWhereTheDriveKnowsNoOwners) {
  const std::u16string made = std::u16string(kFolder) + u"\\made";
  const windows::Sid everybody = *windows::ConvertStringSidToSid(windows::kEveryone);
  drives.Write(made, "rules");
  for (const std::u16string& path : {std::u16string(kFolder), made}) {
    windows::SetFileOwner(path, everybody);
  }
  EXPECT_FALSE(TakeFromUser(kFolder));
  EXPECT_EQ(RemoveForeign(made), qon::sOk);
  EXPECT_EQ(ReadSystemOwned(made), "rules");
}

TEST_F(OwnFolder, TakesAFolderFromTheUserWhoHasMadeIt) {
  ASSERT_TRUE(AsUser([] {
    return windows::CreateDirectory(u"C:\\ProgramData\\Maker") &&
           windows::CreateDirectory(kProduct) &&
           windows::SetFileAccessList(kProduct, {}, /*isProtected=*/true);
  }));
  const File held = Hold(kProduct, kShareAll);
  TakeFromUser(u"C:\\ProgramData\\Maker");
  TakeFromUser(kProduct);
  EXPECT_EQ(MakeOwnFolder(kFolder), qon::sOk);
  ExpectOwn(held);
  EXPECT_FALSE(AsUser([&] { return windows::SetReparsePoint(held, kElsewhere); }));
  EXPECT_FALSE(AsUser([&] { return windows::MoveFile(kFolder, u"C:\\ProgramData\\his"); }));
  EXPECT_TRUE(AsUser(
      [] { return windows::WriteFileAtomically(std::u16string(kProduct) + u"\\trace", ""); }));
}

TEST_F(OwnFolder, MayLieBehindAnAdministratorsLinkButNotBehindAUsers) {
  constexpr const char16_t* kMaker = u"C:\\ProgramData\\Maker";
  for (const bool isUsers : {false, true}) {
    drives.MakeFolder(u"D:\\Moved");
    const auto link = [&] { return drives.Link(kMaker, u"D:\\Moved"), true; };
    EXPECT_TRUE(isUsers ? AsUser(link) : link());
    TakeFromUser(kMaker);
    EXPECT_EQ(MakeOwnFolder(kFolder), qon::sOk);
    EXPECT_EQ(qon::filesystem::CheckExists(u"D:\\Moved\\Product\\Data"),
              isUsers ? qon::sFalse : qon::sOk);
    qon::filesystem::RemoveAll(u"D:\\Moved");
    RemoveEntry(kMaker);
  }
}

// A drive may be gone, or the host not know a folder.
TEST_F(OwnFolder, IsNotMadeWhereNothingCanBe) {
  for (const char16_t* path : {u"Q:\\Product\\Data", u"%Unknown%\\Product\\Data", u""}) {
    EXPECT_FALSE(qon::QON_SUCCEEDED(MakeOwnFolder(path)));
  }
  EXPECT_EQ(qon::filesystem::CheckExists(u"%Unknown%"), qon::sFalse);
}

}  // namespace
}  // namespace bl
