#include "wud_platform/src/orvik/safe_browser_folders.h"

#include <gtest/gtest.h>

#include <thread>

#include "common/system_owned.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/file_security.h"

namespace bl::orvik {
namespace {

using windows::File;

const std::u16string kAll = u"C:\\ProgramData\\Traces\\SafeBrowser", kProduct = kAll + u"\\qiv",
                     kSid = u"S-1-5-21-1-2-3-1001", kFolder = kProduct + u"\\" + kSid,
                     kCookies = kFolder + u"\\Profile\\cookies";

class SafeBrowserFolders : public ::testing::Test {
 protected:
  // As Windows lets users below it.
  SafeBrowserFolders() {
    constexpr std::uint32_t kAddAndWriteAttributes = 0x116;
    const windows::Sid users = *windows::ConvertStringSidToSid(windows::kUsers);
    windows::SetFileAccessList(
        u"C:\\ProgramData", {{users, windows::GENERIC_READ, 3}, {users, kAddAndWriteAttributes, 2}},
        /*isProtected=*/true);
  }

  template <class Act>
  static auto As(const windows::Sid& who, Act act) {
    windows::ImpersonateLoggedOnUser({who});
    auto result = act();
    windows::RevertToSelf();
    return result;
  }
  static bool MayWrite(const windows::Sid& who, const std::u16string& path) {
    return As(who, [&] {
      File file;
      return file.Open(path, windows::GENERIC_READ | windows::GENERIC_WRITE, 7,
                       windows::OPEN_ALWAYS);
    });
  }
  static void Start(bool isFirst = true) { AdjustProfileFolders(nullptr, kProduct, isFirst); }

  fake::Machine machine;
  fake::DriveRoot drives;
  const windows::Sid user = *windows::ConvertStringSidToSid(kSid);
  const windows::Sid other = *windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1002");
};

TEST_F(SafeBrowserFolders, OfOlderVersionsServeTheirUsersAsBefore) {
  const auto giveRights = [&] {
    return windows::SetFileAccessList(kFolder, {{user, windows::GENERIC_ALL, 3}});
  };
  struct Row {
    const char* what;
    std::function<bool()> install;
    bool isFirstStart;
  };
  const Row rows[] = {
      {"the service has made all, and given him the rights",
       [&] {
         return drives.MakeFolder(kFolder), giveRights() && (drives.Write(kCookies, "his"), true);
       },
       true},
      {"the folder is his",
       [&] {
         drives.MakeFolder(kFolder);
         return windows::SetFileOwner(kFolder, user) && giveRights() && As(user, [] {
                  return windows::CreateDirectory(kFolder + u"\\Profile") &&
                         windows::WriteFileAtomically(kCookies, "his");
                });
       },
       false}};
  for (const Row& row : rows) {
    SCOPED_TRACE(row.what);
    ASSERT_TRUE(row.install());
    for (const bool isFirst : {row.isFirstStart, false}) {
      Start(isFirst);
      EXPECT_TRUE(MayWrite(user, kCookies));
      EXPECT_TRUE(MayWrite(user, kFolder + u"\\new"));
      EXPECT_FALSE(MayWrite(other, kFolder + u"\\others"));
      EXPECT_FALSE(As(other, [] { return windows::ReadWholeFile(kFolder + u"\\new"); }));
      EXPECT_FALSE(As(other, [] { return windows::CreateDirectory(kProduct + u"\\others"); }));
    }
    EXPECT_EQ(windows::ReadWholeFile(kCookies), "his");
    EXPECT_EQ(RemoveEntry(kAll), qon::sOk);
  }
}

TEST_F(SafeBrowserFolders, KeepTheirContentOnADriveThatKnowsNoOwners) {
  drives.Write(kCookies, "his");
  windows::SetFileOwner(kFolder, *windows::ConvertStringSidToSid(windows::kEveryone));
  EnsureUserFolder(nullptr, kFolder, kSid);
  EXPECT_EQ(windows::ReadWholeFile(kCookies), "his");
}

// He may only read them, and has put them among his own.
TEST_F(SafeBrowserFolders, GiveNobodyElsesFilesToTheirUser) {
  const std::u16string secrets = u"C:\\Secrets", program = secrets + u"\\program.exe";
  drives.Write(program, "");
  drives.MakeFolder(kFolder);
  drives.AddName(kFolder + u"\\a.exe", program);
  drives.Link(kFolder + u"\\link", secrets);
  Start();
  EXPECT_TRUE(MayWrite(user, kFolder + u"\\new"));
  EXPECT_FALSE(MayWrite(user, program));
}

// The keys of the system, for one, lie in folders that bear SIDs.
TEST_F(SafeBrowserFolders, AreNoOthersWhateverAUserHasPutInThePlaceOfThoseAbove) {
  const std::u16string keys = u"C:\\Keys\\qiv\\" + kSid;
  for (const std::u16string& link : {kAll, kProduct}) {
    drives.MakeFolder(keys);
    drives.MakeFolder(u"C:\\ProgramData\\Traces");
    if (link == kProduct) drives.MakeFolder(kAll);
    drives.Link(link, link == kAll ? u"C:\\Keys" : u"C:\\Keys\\qiv");
    Start();
    EnsureUserFolder(nullptr, kFolder, kSid);
    EXPECT_FALSE(MayWrite(user, keys + u"\\key"));
    EXPECT_TRUE(MayWrite(user, kFolder + u"\\new"));
    EXPECT_EQ(RemoveEntry(kAll), qon::sOk);
  }
}

// What the system owns is trusted in other places.
using SafeBrowserFoldersThreads = SafeBrowserFolders;
TEST_F(SafeBrowserFoldersThreads, AreTheirUsersWhereverHeMovesThem) {
  const std::u16string elsewhere = u"C:\\ProgramData\\Elsewhere";
  std::atomic<int> moves = 0, thefts = 0;
  std::jthread thief([&](std::stop_token stop) {
    windows::ImpersonateLoggedOnUser({user});
    while (!stop.stop_requested()) {
      if (!windows::MoveFile(kFolder, elsewhere)) continue;
      windows::Sid owner;
      if (!windows::GetFileOwner(elsewhere, owner) || IsOfSystem(owner)) ++thefts;
      windows::RemoveDirectory(elsewhere);
      ++moves;
    }
  });
  while (moves < 50) EnsureUserFolder(nullptr, kFolder, kSid);
  thief.request_stop();
  thief.join();
  EXPECT_EQ(thefts, 0);
}

}  // namespace
}  // namespace bl::orvik
