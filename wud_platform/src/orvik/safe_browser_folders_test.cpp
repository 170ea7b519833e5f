#include "wud_platform/src/orvik/safe_browser_folders.h"

#include <gtest/gtest.h>

#include <thread>

#include "common/system_owned.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/tracer.h"
#include "platform/windows/file_security.h"

namespace bl::orvik {
namespace {

constexpr const char16_t* kFolder = u"C:\\Trace\\S-1-5-21-1-2-3-1001";

bool IsOpenToAnybody(const char16_t* path) {
  windows::AccessList list;
  return windows::GetFileAccessList(path, list) && !list.empty();
}

TEST(SafeBrowserFolders, GiveNoAccessToWhatAUserPutsInTheirPlace) {
  fake::Machine machine;
  fake::DriveRoot drives;
  drives.MakeFolder(kFolder);
  // Just before the access is given.
  const auto tracer = qon::MakeObject<fake::Interruption>([&](std::string_view record) {
    if (record.find("Try give full access") == record.npos) return;
    ASSERT_TRUE(windows::RemoveDirectory(kFolder));
    drives.Link(kFolder, u"C:\\Windows");
  });
  AdjustProfileFolders(tracer.Get(), u"C:\\Trace");
  EXPECT_FALSE(IsOpenToAnybody(u"C:\\Windows"));

  ASSERT_TRUE(windows::RemoveDirectory(kFolder));
  drives.MakeFolder(kFolder);
  windows::SetFileOwner(u"C:\\Trace", *windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1002"));
  AdjustProfileFolders(nullptr, u"C:\\Trace");
  EXPECT_FALSE(IsOpenToAnybody(kFolder)) << "another user's";
  windows::SetFileOwner(u"C:\\Trace", *windows::ConvertStringSidToSid(windows::kLocalSystem));
  AdjustProfileFolders(nullptr, u"C:\\Trace");
  EXPECT_TRUE(IsOpenToAnybody(kFolder));
}

TEST(SafeBrowserFolders, GiveWhatOlderVersionsHaveLeftThereButNobodyElsesPrograms) {
  fake::Machine machine;
  fake::DriveRoot drives;
  const std::u16string folder(kFolder), program = u"C:\\Program Files\\program.exe";
  drives.Write(folder + u"\\Profile\\cookies", "");
  drives.Write(folder + u"\\log", "");
  drives.Write(program, "");
  drives.AddName(folder + u"\\program.exe", program);
  AdjustProfileFolders(nullptr, u"C:\\Trace");
  drives.AddName(folder + u"\\later.exe", program);
  drives.Write(folder + u"\\later", "");
  const struct {
    const char16_t* name;
    bool isGiven;
  } kEntries[] = {{u"", true},
                  {u"\\Profile", true},
                  {u"\\Profile\\cookies", true},
                  {u"\\log", true},
                  {u"\\later", true},
                  {u"\\program.exe", false},
                  {u"\\later.exe", false}};
  for (const auto& [name, isGiven] : kEntries) {
    EXPECT_EQ(IsOpenToAnybody((folder + name).c_str()), isGiven) << qon::ToUtf8(name);
  }
  EXPECT_FALSE(IsOpenToAnybody(program.c_str()));
}

// What the system owns is trusted in other places, such as that of configurations to be installed.
TEST(SafeBrowserFoldersThreads, AreTheirUsersWhereverHeMovesThem) {
  constexpr const char16_t* kElsewhere = u"C:\\Data\\PostponedAddConfiguration";
  const std::u16string sid(std::u16string_view(kFolder).substr(9));
  fake::Machine machine;
  fake::DriveRoot drives;
  drives.MakeFolder(u"C:\\Trace");
  drives.MakeFolder(u"C:\\Data");
  const windows::Sid user = *windows::ConvertStringSidToSid(sid);
  windows::SetFileAccessList(u"C:\\Data", {{user, 0x4}});
  std::atomic<int> moves = 0, thefts = 0;
  std::jthread thief([&](std::stop_token stop) {
    windows::ImpersonateLoggedOnUser({user});
    while (!stop.stop_requested()) {
      if (!windows::MoveFile(kFolder, kElsewhere)) continue;
      windows::Sid owner;
      if (!windows::GetFileOwner(kElsewhere, owner) || IsOfSystem(owner)) ++thefts;
      windows::RemoveDirectory(kElsewhere);
      ++moves;
    }
  });
  while (moves < 50) CreateUserFolder(nullptr, kFolder, sid);
  thief.request_stop();
  thief.join();
  EXPECT_EQ(thefts, 0);
}

// The keys of the system, for one, lie in folders that bear SIDs.
TEST(SafeBrowserFolders, AreNoOthersWhateverSomebodyPutsInThePlaceOfThoseAbove) {
  fake::Machine machine;
  fake::DriveRoot drives;
  drives.MakeFolder(u"C:\\Keys\\qiv\\S-1-5-18");
  drives.Link(u"C:\\SafeBrowser", u"C:\\Keys");
  drives.Link(u"C:\\Trace\\qiv", u"C:\\Keys\\qiv");
  for (const char16_t* folder : {u"C:\\SafeBrowser\\qiv", u"C:\\Trace\\qiv"}) {
    AdjustProfileFolders(nullptr, folder);
    EXPECT_FALSE(IsOpenToAnybody(u"C:\\Keys\\qiv\\S-1-5-18"));
  }
}

}  // namespace
}  // namespace bl::orvik
