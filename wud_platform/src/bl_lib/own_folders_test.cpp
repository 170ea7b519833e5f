#include "own_folders.h"

#include <gtest/gtest.h>

#include "common/own_folder.h"
#include "common/system_owned.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/environment.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/windows/file_security.h"

namespace bl {
namespace {

// Somebody acts in the middle of the first call that it is told of.
struct Interruption final : fake::CallLog {
  void Add(std::string) override {
    if (act) std::exchange(act, nullptr)();
  }
  std::function<void()> act;
};

TEST(OwnFolders, AreSecureWhateverAUserPutsAboveThemMeanwhile) {
  constexpr const char16_t* kTraces = u"C:\\ProgramData\\Morvath Lab\\Traces";
  constexpr const char16_t* kHis = u"C:\\ProgramData\\Morvath Lab\\Traces\\his";
  const windows::Token user{*windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1009")};
  fake::DriveRoot drives;
  const std::function<void()> plants[] = {
      [&] { drives.Link(kTraces, u"C:\\Windows\\Temp"); },
      [&] { windows::WriteFileAtomically(kTraces, ""); },
      [&] { windows::CreateDirectory(kTraces) && windows::CreateDirectory(kHis); },
  };
  for (const auto& plant : plants) {
    SCOPED_TRACE(&plant - plants);
    const auto log = std::make_shared<Interruption>();
    const fake::Machine machine(log);
    const fake::Host host;
    windows::SetFileAccessList(u"C:\\ProgramData",
                               {{*windows::ConvertStringSidToSid(windows::kUsers), 6, 2}});
    drives.MakeFolder(u"C:\\ProgramData\\Morvath Lab");
    log->act = [&] {
      windows::ImpersonateLoggedOnUser(user);
      plant();
      windows::RevertToSelf();
    };
    SecureOwnFolders(host.Locator(), nullptr);
    EXPECT_FALSE(log->act);
    for (const char16_t* folder : {u"", u"\\SafeBrowser", u"\\SafeBrowser\\qiv"}) {
      windows::File held;
      EXPECT_TRUE(OpenSystemOwned(kTraces + std::u16string(folder), held));
      EXPECT_EQ(IsOwn(held), *folder != 0);
    }
    RemoveEntry(u"C:\\ProgramData\\Morvath Lab");
  }
}

// The support may have advised any folder for the traces, or a whole drive.
TEST(OwnFolders, TakeNothingFromAUserWhereAnAdministratorHasChosenThem) {
  const windows::Sid user = *windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1009");
  const windows::AccessList rights = {{user, windows::GENERIC_ALL, 3}};
  for (const std::u16string chosen : {u"C:\\Temp", u"D:\\"}) {
    fake::DriveRoot drives;
    const fake::Machine machine;
    const fake::Host host;
    host.environment->Set(u"DataRoot", chosen + u"\\Product");
    host.environment->Set(u"TraceRoot", chosen);
    drives.Write(chosen + u"\\letter.txt", "");
    ASSERT_TRUE(windows::SetFileOwner(chosen, user) && windows::SetFileAccessList(chosen, rights));
    SecureOwnFolders(host.Locator(), nullptr);
    windows::Sid owner;
    windows::AccessList left;
    EXPECT_TRUE(windows::GetFileOwner(chosen, owner) && windows::GetFileAccessList(chosen, left));
    EXPECT_EQ(owner, user);
    EXPECT_EQ(left, rights);
  }
}

// He could put it there before the first start of this version.
TEST(OwnFolders, LeaveTheUpdaterNoListOfSitesThatIsAUsers) {
  const std::u16string sites = u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Data\\updcfg.xml";
  fake::DriveRoot drives;
  const fake::Machine machine;
  const fake::Host host;
  for (const std::u16string_view owner : {u"S-1-5-21-1-2-3-1009", u"S-1-5-19"}) {
    drives.Write(sites, "<sites_list/>");
    windows::SetFileOwner(sites, *windows::ConvertStringSidToSid(owner));
    SecureOwnFolders(host.Locator(), nullptr);
    EXPECT_EQ(windows::ReadWholeFile(sites).has_value(), owner == u"S-1-5-19");
  }
}

}  // namespace
}  // namespace bl
