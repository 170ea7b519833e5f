#include "reporting/writer/reports_folder.h"

#include <filesystem>

#include "platform/testing/database.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/tracer.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "qon/filesystem.h"
#include "reporting/writer/reports_database.h"

namespace bl::reporting {
namespace {

constexpr const char16_t* kFolder = u"C:\\Report\\Database";
constexpr const char16_t* kForeign = u"C:\\Windows\\Data";

void LinkFolder(fake::DriveRoot& drives) { drives.Link(kFolder, kForeign); }
void LinkToNothing(fake::DriveRoot& drives) { drives.Link(kFolder, u"C:\\Windows\\none"); }
void LinkFile(fake::DriveRoot& drives) {
  drives.Link(u"C:\\Report\\Database\\reports.db", u"C:\\Windows\\Data\\reports.db");
}
void LinkLog(fake::DriveRoot& drives) {
  drives.Link(u"C:\\Report\\Database\\reports.db-wal", u"C:\\Windows\\Data\\reports.db");
}
void PutFileInPlaceOfFolder(fake::DriveRoot& drives) { drives.Write(kFolder, ""); }
void PutFolderInPlaceOfFile(fake::DriveRoot& drives) {
  drives.MakeFolder(u"C:\\Report\\Database\\reports.db\\folder");
}
void PutFolderInPlaceOfLog(fake::DriveRoot& drives) {
  drives.MakeFolder(u"C:\\Report\\Database\\reports.db-wal");
  drives.Link(u"C:\\Report\\Database\\reports.db-wal\\link", kForeign);
}
void GiveSecondName(fake::DriveRoot& drives) {
  drives.MakeFolder(kFolder);
  std::filesystem::create_hard_link(windows::NativePath(u"C:\\Windows\\Data\\reports.db"),
                                    windows::NativePath(u"C:\\Report\\Database\\reports.db"));
}

TEST(ReportsFolder, LeadsNowhereElse) {
  for (const auto& leadElsewhere :
       {&LinkFolder, &LinkToNothing, &LinkFile, &LinkLog, &PutFileInPlaceOfFolder,
        &PutFolderInPlaceOfFile, &PutFolderInPlaceOfLog, &GiveSecondName}) {
    fake::Machine machine;
    fake::DriveRoot drives;
    drives.Write(u"C:\\Windows\\Data\\reports.db", "foreign");
    leadElsewhere(drives);
    const ReportsDbModel model{u"1.0", {}};
    ReportsDatabase database(model, u"C:\\Report\\Database\\reports.db", nullptr,
                             [](const std::u16string&) {});
    EXPECT_TRUE(database.MakeReady());
    database.Clear();
    database.SetDamaged();
    EXPECT_TRUE(database.MakeReady());
    EXPECT_EQ(qon::filesystem::CheckIsDirectory(kFolder), qon::sOk);
    EXPECT_EQ(windows::ReadWholeFile(u"C:\\Windows\\Data\\reports.db"), "foreign");
    EXPECT_EQ(std::filesystem::directory_iterator(windows::NativePath(kForeign))->path().filename(),
              "reports.db");
    EXPECT_EQ(qon::filesystem::CheckExists(u"C:\\Windows\\none"), qon::sFalse);
  }
}

// Whoever may change the folder does so at the worst moment.
TEST(ReportsFolder, LeadsNowhereElseWhenItIsTurnedWhileItIsMadeReady) {
  const struct {
    const char* moment;
    void (*leadElsewhere)(fake::DriveRoot&);
  } turns[] = {{"Database not exists", &LinkFolder},
               {"reports.db is none of the reports", &LinkFile}};
  for (const auto& [moment, leadElsewhere] : turns) {
    fake::Machine machine;
    fake::DriveRoot drives;
    drives.Write(u"C:\\Windows\\Data\\reports.db", "");
    leadElsewhere(drives);
    const auto tracer = qon::MakeObject<fake::Interruption>([&](std::string_view record) {
      if (record.find(moment) != record.npos) leadElsewhere(drives);
    });
    const ReportsDbModel model{u"1.0", {}};
    ReportsDatabase database(model, u"C:\\Report\\Database\\reports.db", tracer.Get(),
                             [](const std::u16string&) {});
    EXPECT_FALSE(database.MakeReady()) << moment;
    EXPECT_TRUE(windows::ReadWholeFile(u"C:\\Windows\\Data\\reports.db")->empty()) << moment;
    windows::AccessList list;
    EXPECT_TRUE(windows::GetFileAccessList(kForeign, list) && list.empty()) << moment;
  }
}

// Some programs that make backups link files instead of copying them.
TEST(ReportsFolder, KeepsReportsThatHaveASecondName) {
  fake::Machine machine;
  fake::DriveRoot drives;
  const ReportsDbModel model{u"1.0", {}};
  const auto ignore = [](const std::u16string&) {};
  const std::u16string path = u"C:\\Report\\Database\\reports.db";
  const std::string file = windows::NativePath(path);
  for (const bool isKilled : {false, true}) {
    ReportsDatabase former(model, path, nullptr, ignore);
    ASSERT_TRUE(former.MakeReady());
    former.Connection()->Exec("insert into TaskEvent values (NULL, 1, 2, 3)");
    if (!isKilled) former.Close();
    drives.MakeFolder(u"C:\\Backup");
    drives.MakeFolder(path + u"-copy\\folder");  // somebody is in the way
    for (const char* side : {"", "-wal", "-shm"}) {
      const std::string copy = windows::NativePath(u"C:\\Backup\\reports.db") + side;
      std::filesystem::remove(copy);
      if (std::filesystem::exists(file + side))
        std::filesystem::create_hard_link(file + side, copy);
    }
    ReportsDatabase database(model, path, nullptr, ignore);
    EXPECT_TRUE(database.MakeReady());
    EXPECT_EQ(fake::QueryDatabase(path, "select count(*) from TaskEvent"), isKilled ? "2" : "1");
    EXPECT_EQ(std::filesystem::hard_link_count(file), 1u);
  }
}

// Who keeps it to himself can turn it at any moment.
TEST(ReportsFolder, IsNotUsedWhileSomebodyElseHoldsIt) {
  fake::Machine machine;
  fake::DriveRoot drives;
  drives.MakeFolder(kFolder);
  drives.MakeFolder(kForeign);
  windows::File held;
  ASSERT_TRUE(held.Open(kFolder, windows::GENERIC_READ, 0, windows::OPEN_EXISTING,
                        windows::FILE_FLAG_BACKUP_SEMANTICS));
  const auto tracer = qon::MakeObject<fake::Interruption>([&](std::string_view record) {
    if (!record.starts_with("SqliteDb created") || !held.IsOpen()) return;
    held.Close();
    if (windows::RemoveDirectory(kFolder)) LinkFolder(drives);
  });
  const ReportsDbModel model{u"1.0", {}};
  ReportsDatabase database(model, u"C:\\Report\\Database\\reports.db", tracer.Get(),
                           [](const std::u16string&) {});
  database.MakeReady();
  EXPECT_TRUE(std::filesystem::is_empty(windows::NativePath(kForeign)));
  held.Close();
  EXPECT_TRUE(database.MakeReady());
}

// Elsewhere the system's ownership of what he moves there would be trusted.
TEST(ReportsFolder, CannotBeMovedByWhoeverHasMadeItBeforeTheFirstStart) {
  fake::Machine machine;
  fake::DriveRoot drives;
  const windows::Token user{*windows::ConvertStringSidToSid(u"S-1-5-21-1")};
  drives.MakeFolder(kFolder);
  for (const char16_t* folder : {u"C:\\Report", kFolder}) {
    windows::SetFileOwner(folder, user.user);
    windows::SetFileAccessList(folder, {{user.user, windows::GENERIC_ALL}});
  }
  SecureReportsFolder(u"C:\\Report\\Database\\reports.db", nullptr);
  windows::ImpersonateLoggedOnUser(user);
  EXPECT_FALSE(windows::MoveFile(u"C:\\Report", u"C:\\Windows.old"));
  EXPECT_FALSE(windows::MoveFile(kFolder, u"C:\\Report\\Data"));
  windows::RevertToSelf();
}

TEST(ReportsFolder, ThatIsMadeAnewIsReadByWhoeverIsLoggedOn) {
  fake::Machine machine;
  fake::DriveRoot drives;
  drives.MakeFolder(kForeign);
  drives.Link(kFolder, kForeign);
  SecureReportsFolder(u"C:\\Report\\Database\\reports.db", nullptr);
  windows::AccessList list;
  ASSERT_TRUE(windows::GetFileAccessList(kFolder, list));
  const windows::Sid users = *windows::ConvertStringSidToSid(windows::kInteractive);
  EXPECT_EQ(list.back(),
            (windows::AccessEntry{users, windows::GENERIC_READ, windows::OBJECT_INHERIT_ACE}));
  ASSERT_TRUE(windows::GetFileAccessList(kForeign, list));
  EXPECT_TRUE(list.empty());
}

}  // namespace
}  // namespace bl::reporting
