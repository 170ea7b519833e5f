/*
 * Checks on a simulated drive that what stands at the paths of the reports neither leads the
 * service to foreign files nor costs reports already written. The tests lay out links, folders,
 * owners or access lists, run SecureReportsFolder directly or through ReportsDatabase::MakeReady,
 * and then look at the drive. Two of them also choose the moment: one lets a user act through the
 * tracer while the database is made ready, the other kills a forked process at a counted call.
 */
#include "reporting/writer/reports_folder.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "platform/testing/database.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/tracer.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "platform/windows/reparse_point.h"
#include "qon/filesystem.h"
#include "reporting/writer/reports_database.h"

namespace bl::reporting {
namespace {

constexpr const char16_t* kFolder = u"C:\\Report\\Database";
constexpr const char16_t* kForeign = u"C:\\Windows\\Data";

void LinkFolder(fake::DriveRoot& drives) { drives.Link(kFolder, kForeign); }
// The target is missing on purpose: if the link were followed, it would be created, and the test
// looks for that.
void LinkToNothing(fake::DriveRoot& drives) { drives.Link(kFolder, u"C:\\Windows\\none"); }
void LinkFile(fake::DriveRoot& drives) {
  drives.Link(u"C:\\Report\\Database\\reports.db", u"C:\\Windows\\Data\\reports.db");
}
// The log's link leads to a foreign database, not to a log, so that writing through it would
// change the content the test compares.
void LinkLog(fake::DriveRoot& drives) {
  drives.Link(u"C:\\Report\\Database\\reports.db-wal", u"C:\\Windows\\Data\\reports.db");
}
void PutFileInPlaceOfFolder(fake::DriveRoot& drives) { drives.Write(kFolder, ""); }
void PutFolderInPlaceOfFile(fake::DriveRoot& drives) {
  drives.MakeFolder(u"C:\\Report\\Database\\reports.db\\folder");
}
// The link lies one level down: removing the folder must delete the link itself and leave what is
// behind it.
void PutFolderInPlaceOfLog(fake::DriveRoot& drives) {
  drives.MakeFolder(u"C:\\Report\\Database\\reports.db-wal");
  drives.Link(u"C:\\Report\\Database\\reports.db-wal\\link", kForeign);
}
// A hard link has no target that could be recognised. Only the count of names tells that writing
// to this file would change the foreign one.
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
    // Clearing and repairing touch the files again, so the foreign file has to survive these as
    // well, not only the first start.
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

// He may add folders wherever Windows lets him, and make links of those that are empty.
TEST(ReportsFolder, LeadsNowhereElseWhateverAUserDoesWhileItIsMadeReady) {
  constexpr std::uint32_t kLook = windows::GENERIC_READ;
  // Windows lets a handle with FILE_WRITE_ATTRIBUTES turn an empty folder into a link. With kLook
  // the user can only keep the folder open and be in the way.
  constexpr std::uint32_t kTurn = kLook | windows::FILE_WRITE_ATTRIBUTES;
  const struct {
    bool isThere;
    std::uint32_t access = 0;
    std::uint32_t share = 0;
  } rows[] = {{false}, {true, kTurn, 7}, {true, kTurn, 0}, {true, kLook, 0}};
  for (const auto& [isThere, access, share] : rows) {
    SCOPED_TRACE(testing::Message() << isThere << ' ' << std::hex << access << ' ' << share);
    fake::Machine machine;
    fake::DriveRoot drives;
    const windows::Token user{*windows::ConvertStringSidToSid(u"S-1-5-21-1")};
    const windows::Sid users = *windows::ConvertStringSidToSid(windows::kUsers);
    windows::SetFileAccessList(u"C:\\", {{users, 0x116, windows::CONTAINER_INHERIT_ACE}});
    drives.MakeFolder(kForeign);
    if (isThere) drives.MakeFolder(kFolder);
    const auto open = [](windows::File& folder, std::uint32_t access, std::uint32_t share) {
      return folder.Open(kFolder, access, share, windows::OPEN_EXISTING,
                         windows::FILE_FLAG_BACKUP_SEMANTICS);
    };
    windows::File held;
    // The user's turn, handed to the tracer so that it comes in the midst of MakeReady. He tries
    // to turn the folder he holds, then to make it anew in case it has just been removed, and
    // finally to put a folder where the database belongs. Which of these succeed depends on the
    // row and the moment, so no result is checked.
    const auto attack = [&](std::string_view) {
      windows::ImpersonateLoggedOnUser(user);
      windows::SetReparsePoint(held, kForeign);
      windows::File made;
      if (windows::CreateDirectory(kFolder) && open(made, kTurn, 7)) {
        windows::SetReparsePoint(made, kForeign);
      }
      windows::CreateDirectory(std::u16string(kFolder) + u"\\reports.db");
      windows::RevertToSelf();
    };
    // Opened before the service starts, because Windows checks rights only when a handle is
    // opened: what he holds now keeps its access after the folder's access list has changed.
    if (isThere) {
      windows::ImpersonateLoggedOnUser(user);
      EXPECT_TRUE(open(held, access, share));
      windows::RevertToSelf();
    }
    const auto tracer = qon::MakeObject<fake::Interruption>(attack);
    const ReportsDbModel model{u"1.0", {}};
    ReportsDatabase database(model, u"C:\\Report\\Database\\reports.db", tracer.Get(),
                             [](const std::u16string&) {});
    EXPECT_TRUE(database.MakeReady());
    // A single file in here would show that the service has followed one of his links.
    EXPECT_TRUE(std::filesystem::is_empty(windows::NativePath(kForeign)));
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
  // The second round goes on with the database of the first, hence 2 rows instead of 1. As it
  // doesn't close the former connection, its row may still be in `-wal`, which then has to be
  // taken over together with the database.
  for (const bool isKilled : {false, true}) {
    ReportsDatabase former(model, path, nullptr, ignore);
    ASSERT_TRUE(former.MakeReady());
    former.Connection()->Exec("insert into TaskEvent values (NULL, 1, 2, 3)");
    if (!isKilled) former.Close();
    drives.MakeFolder(u"C:\\Backup");
    drives.MakeFolder(path + u"-copy\\folder");  // somebody is in the way
    for (const char* side : {"", "-wal", "-shm"}) {
      const std::string copy = windows::NativePath(u"C:\\Backup\\reports.db") + side;
      // The name left by the first round has to go, or create_hard_link would fail because it
      // exists.
      std::filesystem::remove(copy);
      if (std::filesystem::exists(file + side))
        std::filesystem::create_hard_link(file + side, copy);
    }
    ReportsDatabase database(model, path, nullptr, ignore);
    EXPECT_TRUE(database.MakeReady());
    EXPECT_EQ(fake::QueryDatabase(path, "select count(*) from TaskEvent"), isKilled ? "2" : "1");
    // One name means that the service now writes to a file of its own and the backup keeps the old
    // one.
    EXPECT_EQ(std::filesystem::hard_link_count(file), 1u);
  }
}

// Kills the process with one of its calls.
class Fuse final : public fake::CallLog {
 public:
  // With 3 the third call is the last one. With 0 the count goes to -1 at once and misses the 0,
  // which is why `live` itself kills a process that is to die later, after its change.
  explicit Fuse(int calls) : m_left(calls) {}
  void Add(std::string) override {
    if (--m_left == 0) kill(getpid(), SIGKILL);
  }

 private:
  int m_left;
};

TEST(ReportsFolder, KeepsThemWhereverTheirWayToAFileOfTheirOwnIsInterrupted) {
  constexpr int kLater = 0, kNever = 1'000'000;
  const ReportsDbModel model{u"1.0", {}};
  const std::u16string path = u"C:\\Report\\Database\\reports.db";
  int calls = 0;
  // Each round starts on a fresh drive and dies one call later than the one before, until a run
  // gets through alive. So the interruption has been tried at every call up to the end.
  for (bool isInterrupted = true; isInterrupted;) {
    ++calls;
    fake::DriveRoot drives;
    // It is killed with one of its calls, later or never.
    const auto live = [&](int killed, const std::string& change) {
      // In a process of its own, since SIGKILL would end the test as well. It runs no destructors,
      // so the files stay as they were at that call.
      const pid_t process = fork();
      if (process == 0) {
        const fake::Machine machine(std::make_shared<Fuse>(killed));
        ReportsDatabase database(model, path, nullptr, [](const std::u16string&) {});
        database.MakeReady();
        database.Connection()->Exec(change);
        if (killed == kLater) kill(getpid(), SIGKILL);
        database.Close();
        // Leaves at once, without running what the child has inherited from the test program for
        // its exit.
        _exit(0);
      }
      int status = 0;
      waitpid(process, &status, 0);
      return WIFSIGNALED(status);
    };
    // Numbers 1 to 2000 give 2000 rows, and the killed process below adds one that may be only in
    // the log. The 2001 expected at the end therefore covers both files.
    live(kNever,
         "with recursive N(n) as (select 1 union all select n+1 from N where n<2000) "
         "insert into TaskEvent select n,1,2,3 from N");
    live(kLater, "insert into TaskEvent values (NULL, 1, 2, 3)");
    // The second name is what makes the next start replace the file by one of its own, the way
    // that is to be interrupted.
    drives.AddName(u"C:\\Backup.db", path);
    isInterrupted = live(calls, "");
    live(kNever, "");
    EXPECT_EQ(fake::QueryDatabase(path, "select count(*) from TaskEvent"), "2001") << calls;
  }
  // Without this the test would also pass if hardly any calls were counted and the loop ended at
  // once.
  EXPECT_GT(calls, 4);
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
  // The returned handle is dropped here, so the moves below have to fail because of owner and
  // rights, not because the folder is open.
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
  EXPECT_TRUE(std::any_of(list.begin(), list.end(), [&](const windows::AccessEntry& entry) {
    // OBJECT_INHERIT_ACE passes the right on to files made in the folder later, such as the
    // database.
    return entry.user == users && entry.mask & windows::GENERIC_READ &&
           entry.flags & windows::OBJECT_INHERIT_ACE;
  }));
  // The rights must have gone to the new folder and not through the link to its former target.
  ASSERT_TRUE(windows::GetFileAccessList(kForeign, list));
  EXPECT_TRUE(list.empty());
}

}  // namespace
}  // namespace bl::reporting
