#include "reporting/writer/reports_database.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/testing/power_cuts.h"
#include "platform/testing/tracer.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "qon/filesystem.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/updater.h"
#include "reporting/writer/reports_folder.h"

// For one question about the reports, the one of this number, the system has no memory.
static std::atomic<int> s_failingQuestion{0};

extern "C" int lstat(const char* path, struct stat* status) noexcept {
  const bool isMeant = std::string_view(path).ends_with("/reports.db");
  if (!isMeant || --s_failingQuestion != 0) {
    return fstatat(AT_FDCWD, path, status, AT_SYMLINK_NOFOLLOW);
  }
  errno = ENOMEM;
  return -1;
}

namespace bl::reporting {
namespace {

using sqlite_wrappers::SqliteDb;
using ::testing::Contains;

constexpr const char16_t* kFolder = u"C:\\Report\\Database";
constexpr const char16_t* kPath = u"C:\\Report\\Database\\reports.db";
constexpr std::uint64_t kDayOfMilliseconds = 86'400'000;
const windows::Sid kUsers = *windows::ConvertStringSidToSid(windows::kInteractive);

class ReportsDatabaseTest : public testing::Test {
 protected:
  void Add(int events, const std::u16string& description = {}) {
    sqlite_wrappers::Savepoint changes(*database.Connection());
    NetworkAttackEvent attack;
    attack.attackDescription = description;
    UpdaterFileDownloadedEvent download;
    for (int i = 0; i < events; ++i) {
      const auto operations =
          i % 2 ? model.MakeOperations({}, attack) : model.MakeOperations({}, download);
      for (const DbOperation& operation : operations) operation(*database.Connection());
    }
    changes.Release();
  }
  std::string Query(const std::string& sql) const {
    return qon::ToUtf8(database.Connection()->Prepare(sql).Step().GetColumnText16(0));
  }
  int Events() const { return std::stoi(Query("select count(*) from TaskEvent")); }
  void ApplyLimits(const ReportsLimits& limits) {
    EXPECT_TRUE(database.ApplyLimits(limits, [] { return true; }));
  }
  // Leaves it to users as former versions did: they may do all there.
  void LeaveToUsers() {
    database.Close();
    const windows::AccessEntry all{kUsers, windows::GENERIC_ALL, windows::OBJECT_INHERIT_ACE};
    windows::SetFileAccessList(kFolder, {all}, /*isProtected=*/true);
    for (const auto& file : std::filesystem::directory_iterator(windows::NativePath(kFolder))) {
      windows::SetFileAccessList(windows::WindowsPath(file.path().string()), {all}, true);
    }
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  const qon::objptr_t<fake::Tracer> tracer = qon::MakeObject<fake::Tracer>();
  const ReportsDbModel model{u"1.0", {}};
  std::vector<std::u16string> isProtected;
  ReportsDatabase database{model, kPath, tracer.Get(),
                           [this](const std::u16string& path) { isProtected.push_back(path); }};
};

TEST_F(ReportsDatabaseTest, UsersOnlyReadWhatIsInTheFolder) {
  // As Windows has it for what is made below.
  windows::SetFileAccessList(u"C:\\", {{kUsers, 6, windows::CONTAINER_INHERIT_ACE},
                                       {kUsers, 0x1200A9, windows::OBJECT_INHERIT_ACE}});
  const auto rightsOf = [](const std::u16string& path) {
    windows::AccessList list;
    EXPECT_TRUE(windows::GetFileAccessList(path, list));
    std::uint32_t rights = 0;
    for (const windows::AccessEntry& entry : list) {
      if (entry.user == kUsers) rights |= entry.mask;
    }
    return rights;
  };
  const auto expectReading = [&](const char* state) {
    for (const char16_t* side : {u"", u"\\reports.db", u"\\reports.db-wal", u"\\reports.db-shm"}) {
      const std::uint32_t rights = rightsOf(kFolder + std::u16string(side));
      EXPECT_TRUE(rights & windows::GENERIC_READ) << state;
      EXPECT_FALSE(rights & windows::kRightsToChange) << state;
    }
  };
  EXPECT_TRUE(database.MakeReady());
  expectReading("new");
  EXPECT_THAT(isProtected, Contains(kPath + std::u16string(u"-wal")));
  EXPECT_THAT(isProtected, Contains(kPath));
  LeaveToUsers();
  EXPECT_TRUE(database.MakeReady());
  expectReading("of a former version");

  database.Close();
  windows::SetFileAccessList(kFolder, {}, /*isProtected=*/true);
  EXPECT_TRUE(database.MakeReady());
  EXPECT_EQ(rightsOf(kFolder), 0u);  // somebody wants it so
}

// One window stays open over all that, the other one since a former version.
TEST_F(ReportsDatabaseTest, UsersReadAllReportsWhateverTheServiceDoes) {
  const auto read = [](const fake::DatabaseUser& user) {
    return user.Query("select count(*) from TaskEvent");
  };
  database.MakeReady();
  Add(1);
  LeaveToUsers();
  const fake::DatabaseUser former(kPath);
  EXPECT_EQ(read(former), "1");
  ASSERT_TRUE(database.MakeReady());
  const fake::DatabaseUser window(kPath);
  int reports = 1;
  const auto expectAll = [&](const char* state) {
    const std::string all = std::to_string(reports);
    EXPECT_EQ(read(former), all) << state;
    EXPECT_EQ(read(window), all) << state;
    EXPECT_EQ(read(fake::DatabaseUser(kPath)), all) << state;
  };
  for (int life = 0; life < 3; ++life) {
    ASSERT_TRUE(database.MakeReady());
    Add(2), reports += 2;
    expectAll("written");
    database.Clear(), reports = 0;
    expectAll("cleared");
    Add(2), reports += 2;
    database.Close();
    expectAll("stopped");
    const pid_t service = fork();
    if (service == 0) {
      database.MakeReady();
      Add(2);
      kill(getpid(), SIGKILL);
    }
    waitpid(service, nullptr, 0), reports += 2;
    expectAll("killed");
  }
}

TEST_F(ReportsDatabaseTest, UsersReadWhileNobodyElseDoes) {
  for (const bool isKilled : {false, true}) {
    const pid_t service = fork();
    if (service == 0) {
      database.MakeReady();
      Add(2);
      if (!isKilled) database.Close();
      kill(getpid(), SIGKILL);
    }
    waitpid(service, nullptr, 0);
    const std::string expected = isKilled ? "4" : "2";
    EXPECT_EQ(fake::QueryDatabaseAsUser(kPath, "select count(*) from TaskEvent"), expected);
    EXPECT_EQ(fake::QueryDatabaseAsUser(kPath, "select count(*) from TaskEvent"), expected);
  }
}

// FAT32 says of each file that it is everybody's, whatever anybody sets.
TEST_F(ReportsDatabaseTest, AKilledRunKeepsItsReportsOnADriveWithoutRights) {
  const auto tracerOfDrive = qon::MakeObject<fake::Interruption>([](std::string_view) {
    for (const char16_t* side : {u"", u"\\reports.db", u"\\reports.db-wal"}) {
      const std::u16string path = kFolder + std::u16string(side);
      windows::SetFileOwner(path, *windows::ConvertStringSidToSid(windows::kEveryone));
    }
  });
  ReportsDatabase service(model, kPath, tracerOfDrive.Get(), [](const std::u16string&) {});
  for (int i = 0; i < 3; ++i) {
    const pid_t run = fork();
    if (run == 0) {
      service.MakeReady();
      service.Connection()->Exec("insert into TaskEvent values (NULL, 1, 2, 3)");
      kill(getpid(), SIGKILL);
    }
    waitpid(run, nullptr, 0);
  }
  EXPECT_EQ(fake::QueryDatabase(kPath, "select count(*) from TaskEvent"), "3");
}

// Anybody may leave a log that takes minutes to be read. What is refused then is no damage, however
// often it comes.
TEST_F(ReportsDatabaseTest, TheProductEndsWithoutReadingALongLog) {
  database.MakeReady();
  const std::string file = windows::NativePath(kPath);
  database.Connection()->Exec("pragma wal_autocheckpoint=0");
  for (int i = 0; i < 20; ++i) Add(1'000);
  std::filesystem::copy(file + "-wal", file + ".log");
  database.Close();
  std::filesystem::rename(file + ".log", file + "-wal");
  int reads = 0, most = 100;
  ReportsDatabase other(
      model, kPath, nullptr, [](const std::u16string&) {}, [&] { return ++reads > most; });
  for (int i = 0; i < 3; ++i) {
    EXPECT_FALSE(other.MakeReady());
    EXPECT_LT(std::exchange(reads, 0), 200);
    clock.Advance(11 * 60 * 1000);
  }
  most = 1'000'000;
  EXPECT_TRUE(other.MakeReady());
  EXPECT_GT(reads, 1'000);
  EXPECT_EQ(fake::QueryDatabase(kPath, "select count(*) from TaskEvent"), "20000");
}

// A page that can't be read looks like a damaged one, in many ways.
TEST_F(ReportsDatabaseTest, NoReadThatFailsOnceIsTakenForDamage) {
  database.MakeReady();
  Add(300, std::u16string(5'000, u'x'));
  database.Connection()->Exec("delete from TaskEvent where id%3=0");
  database.Close();
  int reads = 0, failing = 0;
  ReportsDatabase other(
      model, kPath, nullptr, [](const std::u16string&) {}, [&] { return ++reads == failing; });
  do {
    reads = 0;
    failing += 7;
    EXPECT_NE(other.IsDamaged(), std::optional(true)) << failing;
  } while (reads >= failing);
  EXPECT_GT(failing, 500);
}

TEST_F(ReportsDatabaseTest, NoQuestionThatFailsOnceCostsWhatAKilledRunHasLeft) {
  database.MakeReady();
  Add(10);
  const std::string folder = windows::NativePath(kFolder), left = folder + "-left";
  std::filesystem::copy(folder, left);
  database.Close();
  int question = 0;
  bool hasFailed = true;
  for (; hasFailed; ++question) {
    std::filesystem::remove_all(folder);
    std::filesystem::copy(left, folder);
    ReportsDatabase other(model, kPath, nullptr, [](const std::u16string&) {});
    s_failingQuestion = question + 1;
    other.MakeReady();
    hasFailed = s_failingQuestion <= 0;
    s_failingQuestion = 0;
    EXPECT_TRUE(other.MakeReady());
    EXPECT_EQ(fake::QueryDatabase(kPath, "select count(*) from TaskEvent"), "10") << question;
  }
  EXPECT_GT(question, 5);
}

TEST_F(ReportsDatabaseTest, KeepsWhatItCanReadAndReplacesTheRest) {
  const std::pair<const char*, int> cases[] = {
      {"", 4},
      {"delete from Version; insert into Version values ('43', '0.9')", 4},
      {"delete from Version; insert into Version values ('50', '2.0')", 0},
      {"drop table Version", 0},
  };
  for (const auto& [change, events] : cases) {
    drives.MakeFolder(kFolder);
    database.MakeReady();
    Add(4);
    database.Connection()->Exec(change);
    database.Close();
    database.MakeReady();
    EXPECT_EQ(Events(), events) << change;
    EXPECT_TRUE(model.IsSchemaCurrent(*database.Connection())) << change;
    database.Connection()->Exec("delete from TaskEvent");
  }
  database.Close();
  drives.Write(kPath, std::string(10'000, 'x'));
  database.MakeReady();
  EXPECT_EQ(Events(), 0);
}

TEST_F(ReportsDatabaseTest, AFileThatAnotherProcessUpgradesMeanwhileStays) {
  database.MakeReady();
  Add(4);
  database.Connection()->Exec("update Version set schemaVersion='43'");
  database.Close();
  const auto tracerOfOther = qon::MakeObject<fake::Interruption>([&](std::string_view record) {
    if (record.find("converting") == record.npos) return;
    database.MakeReady();
    database.Close();
  });
  ReportsDatabase other(model, kPath, tracerOfOther.Get(), [](const std::u16string&) {});
  EXPECT_TRUE(other.MakeReady());
  database.MakeReady();
  EXPECT_EQ(Events(), 4);
}

TEST_F(ReportsDatabaseTest, AnUpgradeEndsWithTheProductAndBeginsAnew) {
  database.MakeReady();
  Add(4);
  database.Connection()->Exec(
      "update Version set schemaVersion='43';"
      "with recursive Day(n) as (select 1 union all select n+1 from Day where n<5000) "
      "insert into AggregatedDailyProtectionStatistics "
      "select 0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,n from Day;");
  database.Close();
  bool mustEnd = true;
  ReportsDatabase other(
      model, kPath, nullptr, [](const std::u16string&) {}, [&] { return mustEnd; });
  EXPECT_FALSE(other.MakeReady());
  EXPECT_EQ(fake::QueryDatabase(kPath, "select schemaVersion from Version"), "43");
  mustEnd = false;
  EXPECT_TRUE(other.MakeReady());
  EXPECT_EQ(fake::QueryDatabase(kPath, "select count(*) from TaskEvent"), "4");
}

TEST_F(ReportsDatabaseTest, AnUpgradedFileStaysWhateverFailsAfterwards) {
  database.MakeReady();
  Add(4);
  database.Connection()->Exec("update Version set schemaVersion='43'");
  database.Close();
  int calls = 0;
  const auto failSecond = [&](const std::u16string&) {
    if (++calls == 2) throw std::bad_alloc();
  };
  ReportsDatabase other(model, kPath, nullptr, failSecond);
  EXPECT_FALSE(other.MakeReady());
  database.MakeReady();
  EXPECT_EQ(Events(), 4);
}

// Whatever the service does with the file at that moment.
TEST_F(ReportsDatabaseTest, APowerCutCostsNoReportsThatWereThere) {
  constexpr int kOld = 5'000, kRecent = 500;
  using fake::PowerCuts;
  const struct {
    const char* work;
    std::function<void(PowerCuts& cuts)> run;
    int kept;
  } cases[] = {
      {"the day's cleaning",
       [&](PowerCuts& cuts) {
         database.ApplyLimits({.days = 1}, [&] { return cuts.Cut(), true; });
       },
       kRecent},
      {"a scan",
       [&](PowerCuts& cuts) {
         for (int i = 0; i < 10; ++i) Add(1'000, std::u16string(1'000, u'x')), cuts.Cut();
       },
       kOld + kRecent},
      {"the first look after an update",
       [&](PowerCuts&) {
         database.Connection()->Exec("update Version set schemaVersion='30'");
         LeaveToUsers();
         database.MakeReady();
       },
       kOld + kRecent},
      {"the end of a second name",
       [&](PowerCuts&) {
         database.Close();
         drives.AddName(u"C:\\Backup.db", kPath);
         database.MakeReady();
       },
       kOld + kRecent},
  };
  for (const auto& [work, run, kept] : cases) {
    database.MakeReady();
    database.Clear();
    Add(kOld);
    clock.Advance(2 * kDayOfMilliseconds);
    Add(kRecent);
    PowerCuts cuts(kFolder, testing::UnitTest::GetInstance()->random_seed());
    run(cuts);
    cuts.Cut();
    EXPECT_GT(cuts.Count(), 10) << work;
    const std::string look =
        "pragma integrity_check(1); select count(*) >= " + std::to_string(kept) + " from TaskEvent";
    EXPECT_EQ(cuts.CountOthers(u"reports.db", look, "ok 1"), 0) << work;
  }
}

// A lock says nothing about the file, whose reports must stay. The writer waits for nobody here.
TEST_F(ReportsDatabaseTest, ABusyFileIsTriedAgain) {
  database.MakeReady();
  Add(4);
  database.Close();
  {
    SqliteDb owner(kPath, nullptr);
    owner.Exec("pragma locking_mode=EXCLUSIVE; begin exclusive;");
    EXPECT_FALSE(database.MakeReady());
  }
  EXPECT_TRUE(database.MakeReady());
  EXPECT_EQ(Events(), 4);
}

// It is said of the log's index after ten seconds, which no test can wait for.
TEST_F(ReportsDatabaseTest, ALockThatLastsIsNoneOfTheFilesOwnFaults) {
  EXPECT_TRUE(ReportsDatabase::IsCauseOutside({"locking protocol", SQLITE_PROTOCOL}));
}

// What is left of the former file's log would damage it.
TEST_F(ReportsDatabaseTest, ACopyMayBePutBackWhileTheFileIsInUse) {
  database.MakeReady();
  Add(500);
  const std::string file = windows::NativePath(kPath);
  fake::QueryDatabase(kPath, "pragma wal_checkpoint(truncate)");
  std::filesystem::copy_file(file, file + ".copy");
  Add(2'000);
  fake::QueryDatabase(kPath, "pragma wal_checkpoint");
  Add(600);
  std::filesystem::rename(file + ".copy", file);
  EXPECT_TRUE(database.MakeReady());
  EXPECT_EQ(Events(), 500);
  EXPECT_EQ(Query("pragma integrity_check"), "ok");
}

// SQLite may read such a file, but will never write to it.
TEST_F(ReportsDatabaseTest, AFileOfALaterFormatIsReplaced) {
  database.MakeReady();
  Add(4);
  database.Close();
  std::fstream file(windows::NativePath(kPath));
  file.seekp(18);
  file.put(3);
  file.close();
  EXPECT_TRUE(database.MakeReady());
  EXPECT_EQ(Events(), 0);
}

// Pages of 4,096 bytes that a user writes into a database by himself.
std::string Numbers(std::initializer_list<std::pair<std::uint32_t, int>> numbers) {
  std::string text;
  for (const auto& [number, bytes] : numbers) {
    for (int byte = bytes; byte-- > 0;) text += static_cast<char>(number >> 8 * byte);
  }
  return text;
}

// A table's page that only names others: the first one, and then again and again the second one.
std::string PageOfPages(std::uint32_t first, std::uint32_t second, std::string head = {}) {
  constexpr int kPages = 90, kCell = 5;
  std::string page =
      head +
      Numbers({{5, 1}, {0, 2}, {kPages, 2}, {4096 - kCell * kPages, 2}, {0, 1}, {second, 4}});
  for (int i = 1; i <= kPages; ++i) page += Numbers({{4096u - kCell * i, 2}});
  page.resize(4096 - kCell * kPages);
  for (std::uint32_t i = kPages; i > 0; --i)
    page += Numbers({{i == 1 ? first : second, 4}, {i, 1}});
  return page;
}

// From the root page of a table on all pages name the next one 90 times. Whoever reads all rows of
// the last one is never done. `last` stands for rows that may come again and again, after the real
// ones.
void NamePagesWithoutEnd(std::uint32_t root, std::string last = {}) {
  constexpr std::uint32_t kSize = 4096, kLevels = 12;
  const std::string path = windows::NativePath(kPath);
  std::fstream file(path);
  const auto pages = static_cast<std::uint32_t>(std::filesystem::file_size(path) / kSize);
  std::string head, former(kSize, '\0');
  file.seekg((root - 1) * kSize).read(former.data(), kSize);
  if (root == 1) {
    constexpr int kHead = 100, kRest = 1000;  // of the file, and of what a page knows of its rows
    head = former.substr(0, kHead);
    former.replace(0, kRest, former.substr(kHead, kRest));
  }
  const auto write = [&](std::uint32_t page, const std::string& content) {
    file.seekp((page - 1) * kSize) << content;
  };
  write(root, PageOfPages(pages + kLevels, pages + 1, head));
  for (std::uint32_t level = 1; level < kLevels - 1; ++level) {
    write(pages + level, PageOfPages(pages + level + 1, pages + level + 1));
  }
  write(pages + kLevels - 1, last.empty() ? former : last);
  write(pages + kLevels, former);
  file.seekp(28) << Numbers({{pages + kLevels, 4}});
}

// A page of the schema with the index that SQLite makes by itself for a table "T".
std::string PageOfIndex(std::uint32_t root) {
  const std::string row = Numbers({{6, 1}, {23, 1}, {53, 1}, {15, 1}, {4, 1}, {0, 1}}) +
                          "indexsqlite_autoindex_T_1T" + Numbers({{root, 4}});
  const auto size = static_cast<std::uint32_t>(row.size());
  const std::uint32_t place = 4096 - size - 2;
  std::string page = Numbers({{13, 1}, {0, 2}, {1, 2}, {place, 2}, {0, 1}, {place, 2}});
  page.resize(place);
  return page + Numbers({{size, 1}, {1, 1}}) + row;
}

// A page of the schema with one row, which pretends to be longer than SQLite takes.
std::string PageOfLongRow() {
  constexpr std::uint32_t kManyBytes = 0x84808080, kBlob = 0x88808080;
  std::string page = Numbers({{13, 1}, {0, 2}, {1, 2}, {10, 2}, {0, 1}, {10, 2}}) +
                     Numbers({{kManyBytes, 4}, {5, 1}, {1, 1}}) +
                     Numbers({{10, 1}, {13, 1}, {13, 1}, {13, 1}, {1, 1}, {kBlob, 4}, {0, 1}});
  page.resize(4096);
  return page;
}

// One start looks at what others could write to until now.
TEST_F(ReportsDatabaseTest, NothingThatUsersHaveLeftKeepsReportsOut) {
  const auto change = [](const char* sql) {
    return [sql](SqliteDb& db) { db.Exec("pragma writable_schema=on;" + std::string(sql)); };
  };
  const auto findRoot = [](SqliteDb& db, const std::string& name) {
    const std::string root = "select rootpage from sqlite_master where name='";
    return static_cast<std::uint32_t>(db.Prepare(root + name + "'").Step().GetInt64(0));
  };
  const auto namePages = [&](const char* table) {
    return [&findRoot, table](SqliteDb& db) {
      const std::uint32_t root = findRoot(db, table);
      db.Exec("pragma wal_checkpoint(truncate)");
      db.Close();
      NamePagesWithoutEnd(root);
    };
  };
  const auto nameSchema = [&](SqliteDb& db) {
    db.Exec("create table T(v unique)");
    const std::uint32_t index = findRoot(db, "sqlite_autoindex_T_1");
    db.Exec("pragma wal_checkpoint(truncate)");
    db.Close();
    NamePagesWithoutEnd(1, PageOfIndex(index));
  };
  // Whoever asks for the columns of one looks at all that it names, again and again.
  const auto nameViews = [](SqliteDb& db) {
    std::string view = "TaskEventEnum";
    for (int i = 0; i < 200; ++i) {
      const std::string next = "View" + std::to_string(i);
      db.Exec("create view " + next + " as select a.value from " + view + " a, " + view + " b");
      if (i < 13) view = next;
    }
  };
  const auto lengthenSchema = [](SqliteDb& db) {
    db.Close();
    NamePagesWithoutEnd(1, PageOfLongRow());
  };
  const struct {
    const char* name;
    std::function<void(SqliteDb&)> change;
    bool areReportsKept = true;
  } cases[] = {
      {"nothing", change("")},
      {"a trigger",
       change("create trigger T after insert on TaskEvent begin delete from TaskEvent; end")},
      {"a trigger by another name",
       change("create trigger T after insert on TaskEvent begin delete from TaskEvent; end;"
              "update sqlite_master set type='index', name='U' where name='T'"),
       false},
      {"a unique index", change("update NetworkAttackEvent set attackDescription=TaskEvent_id;"
                                "create unique index T on NetworkAttackEvent(attackDescription)")},
      {"an index that computes", change("create index T on TaskEvent(abs(timestamp))")},
      {"an index of a part", change("create index T on TaskEvent(id) where abs(timestamp) > 0")},
      {"a check", change("update sqlite_master set sql=substr(sql, 1, length(sql) - 1) || "
                         "', check (0))' where name='TaskEvent'")},
      {"a value that must be there",
       change("update sqlite_master set sql=replace(sql, '\"localPort\" integer', "
              "'\"localPort\" integer not null') where name='NetworkAttackEvent'")},
      {"a table that holds on to reports",
       change("create table T(id references TaskEvent(id)); insert into T select 1")},
      {"an enumeration without values",
       change("drop trigger DenyDeleteTaskEventEnum; delete from TaskEventEnum")},
      {"rows in the places of later reports",
       change("with recursive N(n) as (select 5 union all select n+1 from N where n<100) "
              "insert into NetworkAttackEvent select n,'',0,'',0,0 from N")},
      {"views without end", nameViews},
      {"a version that is to come",
       change("insert into Version values ('99', ''); update NetworkAttackEvent set "
              "attackDescription=TaskEvent_id; "
              "create unique index T on NetworkAttackEvent(attackDescription)"),
       false},
      {"a value that is computed",
       change("alter table NetworkAttackEvent add column T as (abs(localPort))"), false},
      {"a view in place of a table",
       change("alter table Version rename to T; create view Version as with recursive N(n) as "
              "(select 1 union all select n+1 from N) select n schemaVersion from N"),
       false},
      {"a table without end", namePages("TaskEvent"), false},
      {"a version without end", namePages("Version"), false},
      {"a schema without end", nameSchema, false},
      {"a schema that is too long", lengthenSchema, false},
  };
  for (const auto& [name, change, areReportsKept] : cases) {
    ASSERT_TRUE(database.MakeReady());
    database.Clear();
    Add(4);
    LeaveToUsers();
    {
      SqliteDb user(kPath, nullptr);
      change(user);
    }
    ASSERT_TRUE(database.MakeReady()) << name;
    EXPECT_EQ(Events(), areReportsKept ? 4 : 0) << name;
    Add(4);
    EXPECT_EQ(Events(), areReportsKept ? 8 : 4) << name;
    EXPECT_EQ(Query("select count(*) from NetworkAttackEvent"), areReportsKept ? "4" : "2") << name;
    EXPECT_EQ(Query("pragma integrity_check"), "ok") << name;
    EXPECT_EQ(Query("select name from sqlite_master where name in ('T', 'U')"), "") << name;
    database.Clear();
    EXPECT_EQ(Events(), 0) << name;
  }
}

class Flag final : public qon::Object<IPersistentValue> {
 public:
  qon::result_t Set(const qon::variant_t& value) override {
    m_value = value;
    return qon::sOk;
  }
  const qon::variant_t& Get() override { return m_value; }

 private:
  qon::variant_t m_value = false;
};

struct OneFlag final : qon::Object<IPersistentStorage> {
  qon::objptr_t<IPersistentValue> OpenValue(const std::string&, const std::string&,
                                            const qon::variant_t&, Secrecy) override {
    return qon::MakeObject<Flag>();
  }
};

// It takes seconds with a large file.
TEST_F(ReportsDatabaseTest, LooksAtWhatIsThereUntilOnlyTheServiceCanHaveWrittenIt) {
  const StoredValue<bool> isOurs(qon::MakeObject<OneFlag>(), "", "");
  bool mustEnd = false;
  // Whether a start has looked: it finds what an administrator may add.
  const auto looks = [&] {
    {
      SqliteDb administrator(kPath, nullptr);
      administrator.Exec("create index if not exists Theirs on TaskEvent(severity)");
    }
    ReportsDatabase next(
        model, kPath, nullptr, [](const std::u16string&) {}, [&] { return mustEnd; }, isOurs);
    EXPECT_EQ(next.MakeReady(), !mustEnd);
    if (mustEnd) {
      EXPECT_THROW(next.Connect(), std::exception);
    }
    const char* const find = "select count(*) from sqlite_master where name='Theirs'";
    return fake::QueryDatabase(kPath, find) == "0";
  };
  database.MakeReady();
  Add(4);
  LeaveToUsers();
  windows::File opened;
  const std::uint32_t share = windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE;
  ASSERT_TRUE(opened.Open(kPath, windows::GENERIC_WRITE, share, windows::OPEN_EXISTING));
  EXPECT_TRUE(looks());
  EXPECT_TRUE(looks()) << "somebody can still write to it";
  opened.Close();
  mustEnd = true;
  EXPECT_FALSE(looks());
  mustEnd = false;
  EXPECT_TRUE(looks()) << "the last start had no time to";
  EXPECT_FALSE(looks());
  for (const bool isInterrupted : {false, true}) {
    LeaveToUsers();
    mustEnd = isInterrupted;
    EXPECT_EQ(looks(), !isInterrupted) << "a backup has brought the rights back";
    mustEnd = false;
    EXPECT_EQ(looks(), isInterrupted);
    EXPECT_FALSE(looks());
  }
  EXPECT_EQ(fake::QueryDatabase(kPath, "select count(*) from TaskEvent"), "4");
}

// Old rows have no values for the columns that an upgrade adds.
TEST_F(ReportsDatabaseTest, MissingValuesAreNoDamage) {
  database.MakeReady();
  Add(4);
  database.Connection()->Exec(
      "pragma writable_schema=on; update sqlite_master set "
      "sql=replace(sql, '\"localPort\" integer', '\"localPort\" integer not null')");
  EXPECT_EQ(fake::QueryDatabase(kPath, "pragma quick_check(1)"),
            "NULL value in NetworkAttackEvent.localPort");
  EXPECT_EQ(database.IsDamaged(), std::optional(false));
  database.Connection()->Exec(
      "update sqlite_master set sql=replace(sql, ' not null', '');"
      "pragma writable_schema=reset; insert into ODSTaskStatisticsEvent(TaskEvent_id,taskState) "
      "values (1,0);"
      "pragma writable_schema=on; update sqlite_master set "
      "sql=replace(sql, '\"untreated\" integer', '\"untreated\" integer not null')");
  database.Close();
  ReportsDatabase next(model, kPath, nullptr, [](const std::u16string&) {});
  EXPECT_TRUE(next.MakeReady());
  EXPECT_EQ(fake::QueryDatabase(kPath, "select count(*) from TaskEvent"), "4");
}

TEST_F(ReportsDatabaseTest, ADamagedFileIsReplacedOnceOthersLetItGo) {
  database.MakeReady();
  Add(4);
  database.SetDamaged();
  {
    SqliteDb owner(kPath, nullptr);
    owner.Exec("begin immediate;");
    EXPECT_FALSE(database.MakeReady());
  }
  EXPECT_TRUE(database.MakeReady());
  EXPECT_EQ(Events(), 0);
}

// The last one to close a database removes its log, which may be that of another file by then.
TEST_F(ReportsDatabaseTest, ReadersTakeNoLogAwayFromANewFile) {
  database.MakeReady();
  const fake::DatabaseReader reader(kPath, "select count(*) from TaskEvent");
  for (int i = 0; i < 40; ++i) {
    database.SetDamaged();
    while (!database.MakeReady()) {
    }
    Add(1);
    EXPECT_EQ(fake::QueryDatabase(kPath, "select count(*) from TaskEvent"), "1");
  }
}

TEST_F(ReportsDatabaseTest, RemovesTheOldestReportsOfAFileThatIsTooLarge) {
  database.MakeReady();
  int events = 0;
  const auto grow = [&](int size) {
    const char* const fileSize =
        "select page_count * page_size from pragma_page_count, pragma_page_size";
    for (; std::stoi(Query(fileSize)) <= size; events += 100) Add(100);
  };
  grow((4 << 20) - 100'000);
  ApplyLimits({.megabytes = 4});
  EXPECT_EQ(Events(), events);

  grow(4 << 20);
  {
    // Somebody reads older reports all the time.
    SqliteDb reader(kPath, nullptr);
    reader.Exec("begin; select * from TaskEvent;");
    ApplyLimits({.megabytes = 4});
    EXPECT_EQ(Events(), events - 512);
    ApplyLimits({.megabytes = 4});
  }
  EXPECT_EQ(Events(), events - 512);
  EXPECT_EQ(Query("select min(id) from TaskEvent"), "513");
  const std::string half = std::to_string(events / 2 - 256);
  EXPECT_EQ(Query("select count(*) from NetworkAttackEvent"), half);
  EXPECT_EQ(Query("select count(*) from UpdaterFileDownloadedEvent"), half);
  EXPECT_EQ(Query("pragma foreign_key_check"), "");
  EXPECT_EQ(Query("pragma foreign_keys"), "1");

  // Half a megabyte too much is more than 2,600 rows of 200 bytes.
  grow((4 << 20) + (1 << 19));
  const int before = Events();
  ApplyLimits({.megabytes = 4});
  EXPECT_NEAR(before - Events(), 2'700, 100);
  // A file without reports is larger than one megabyte.
  ApplyLimits({.megabytes = 1});
  EXPECT_GT(Events(), 0);
}

// All later reports would have to go for it, too.
TEST_F(ReportsDatabaseTest, WhatIsNoReportDoesNotFillTheFile) {
  database.MakeReady();
  LeaveToUsers();
  {
    SqliteDb user(kPath, nullptr);
    user.Exec("insert into Version values (zeroblob(8000000), '')");
  }
  ASSERT_TRUE(database.MakeReady());
  for (int day = 0; day < 2; ++day) {
    Add(10);
    ApplyLimits({.megabytes = 4});
  }
  EXPECT_EQ(Events(), 10);
}

TEST_F(ReportsDatabaseTest, LargeReportsGoOnlyUntilTheRestFits) {
  database.MakeReady();
  Add(20'000, std::u16string(1'000, u'x'));
  ApplyLimits({.megabytes = 8});
  EXPECT_GT(Events(), 8'000);
}

// They count as size, and would leave no room for detections in the end.
TEST_F(ReportsDatabaseTest, VisitsToSitesPushNoReportsOut) {
  database.MakeReady();
  Add(1'000);
  database.Connection()->Exec(
      "with recursive Visit(n) as (select 1 union all select n+1 from Visit where n<60000) "
      "insert into ParentalControlWebSiteStatistics "
      "select 'user', 'site' || n, 0, 1, 0, n from Visit;");
  ApplyLimits({.megabytes = 4});
  EXPECT_EQ(Events(), 1'000);
  const int visits = std::stoi(Query("select count(*) from ParentalControlWebSiteStatistics"));
  EXPECT_LT(visits, 59'000);
  EXPECT_EQ(Query("select min(interval) from ParentalControlWebSiteStatistics"),
            std::to_string(60'001 - visits));
}

TEST_F(ReportsDatabaseTest, OldReportsGoInPieces) {
  database.MakeReady();
  Add(9'000);
  clock.Advance(2 * kDayOfMilliseconds);
  const int pages = std::stoi(Query("pragma page_count"));
  int pieces = 0;
  database.ApplyLimits({.days = 1}, [&] {
    Add(1);
    return ++pieces < 2;
  });
  EXPECT_EQ(pieces, 2);
  EXPECT_GT(Events(), 4'000);
  database.ApplyLimits({.days = 1}, [&] { return ++pieces; });
  EXPECT_GT(pieces, 5);
  EXPECT_EQ(Events(), 2);
  EXPECT_LT(std::stoi(Query("pragma page_count")), pages);
}

// Malware may set it back, and some machines start in the year 2000 each day.
TEST_F(ReportsDatabaseTest, WhatComesWhileTheClockIsBehindStaysAsLongAsItsNeighbours) {
  database.MakeReady();
  const qon::FileTime now = qon::GetCurrentUtcTime();
  const auto addAt = [&](qon::FileTime time) {
    clock.SetTime(time);
    Add(2);
    database.KeepAges();
    database.Connection()->Exec(
        "insert into ParentalControlWebSiteStatistics values ('child', 'site', 0, 1, 0, " +
        std::to_string(time) + ")");
  };
  const auto count = [&] {
    ApplyLimits({.days = 1});
    return Query(
        "select (select count(*) from TaskEvent) || ' ' ||"
        "(select count(*) from ParentalControlWebSiteStatistics)");
  };
  addAt(now);
  addAt(now / 2);
  clock.SetTime(now / 4 * 3);
  EXPECT_EQ(count(), "4 2");
  addAt(now);
  EXPECT_EQ(count(), "6 3");
  clock.Advance(2 * kDayOfMilliseconds);
  addAt(qon::GetCurrentUtcTime());
  EXPECT_EQ(count(), "2 1");
}

// Their time says nothing. They are as old as those behind them.
TEST_F(ReportsDatabaseTest, ReportsOfAClockThatWasAheadGoWithTheNextOnes) {
  database.MakeReady();
  const qon::FileTime now = qon::GetCurrentUtcTime();
  clock.SetTime(now * 2);
  Add(5'000);
  clock.SetTime(now);
  Add(10);
  ApplyLimits({.days = 1});
  EXPECT_EQ(Events(), 5'010);
  clock.Advance(2 * kDayOfMilliseconds);
  Add(1);
  ApplyLimits({.days = 1});
  EXPECT_EQ(Events(), 1);
}

TEST_F(ReportsDatabaseTest, TheObjectsOfACustomScanGoWithItsReport) {
  database.MakeReady();
  Add(1);
  clock.Advance(2 * kDayOfMilliseconds);
  Add(1);
  database.Connection()->Exec(
      "insert into CustomScanObjects values (7, 'gone', 1), (8, 'kept', 1);"
      "insert into ODSTaskStatisticsEvent values (1,7,'',0,0,1,0,0,0,0,0,0,0,0,0),"
      "(2,8,'',0,0,1,0,0,0,0,0,0,0,0,0);"
      "update TaskEvent set tableId=48;");
  ApplyLimits({.days = 1});
  EXPECT_EQ(Query("select group_concat(name) from CustomScanObjects"), "kept");
}

TEST_F(ReportsDatabaseTest, RemovesWhatIsTooOld) {
  database.MakeReady();
  const auto statistics = [&] {
    return Query(
        "select (select count(*) from DailyProtectionStatistics) || ' ' ||"
        "(select count(*) from AggregatedDailyProtectionStatistics)");
  };
  const auto addDay = [&] {
    Add(1);
    const std::string now = std::to_string(qon::GetCurrentUtcTime());
    for (const char* table : {"DailyProtectionStatistics", "AggregatedDailyProtectionStatistics"}) {
      database.Connection()->Exec("insert into " + std::string(table) +
                                  " values (0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0," + now + ")");
    }
    clock.Advance(kDayOfMilliseconds);
  };
  for (int day = 0; day < 50; ++day) addDay();

  const struct {
    std::optional<std::uint32_t> days;
    int events;
    const char* statistics;
  } cases[] = {{{}, 50, "32 50"}, {~0u, 50, "32 50"}, {40, 40, "32 40"}, {7, 7, "7 7"}};
  for (const auto& [days, events, rows] : cases) {
    ApplyLimits({.days = days});
    EXPECT_EQ(Events(), events);
    EXPECT_EQ(statistics(), rows);
  }
  tracer->Clear();
  ApplyLimits({.days = 7});
  EXPECT_THAT(tracer->Text(), testing::Not(testing::HasSubstr("vacuum")));
}

TEST_F(ReportsDatabaseTest, ClearLeavesAnEmptyFileOfThisVersion) {
  database.MakeReady();
  const auto schema = [&] {
    return Query(
        "select group_concat(sql, ';') from (select sql from sqlite_master order by name)");
  };
  const std::string before = schema();
  Add(10);
  database.Clear();
  EXPECT_EQ(Events(), 0);
  EXPECT_EQ(schema(), before);
  Add(1);
  EXPECT_EQ(Events(), 1);
}

// Their rows are only updated later on.
TEST_F(ReportsDatabaseTest, TasksThatRunKeepTheirRows) {
  database.MakeReady();
  Add(2);
  clock.Advance(2 * kDayOfMilliseconds);
  database.Connection()->Exec(
      "insert into TaskEvent values (11, 48, 1, 1), (12, 48, 1, 1), (13, 2, 1, 1);"
      "insert into ODSTaskStatisticsEvent values (11,7,'runs',0,0,0,0,0,0,0,0,0,0,0,0),"
      "(12,8,'ended',0,0,1,0,0,0,0,0,0,0,0,0);"
      "insert into CustomScanObjects values (7, 'runs', 1), (8, 'ended', 1);");
  const auto rest = [&] {
    return Query(
        "select (select group_concat(id) from TaskEvent) || ' ' ||"
        "(select group_concat(taskName) from ODSTaskStatisticsEvent) || ' ' ||"
        "(select group_concat(name) from CustomScanObjects)");
  };
  ApplyLimits({.days = 1});
  EXPECT_EQ(rest(), "11 runs runs");
  Add(2);
  for (int i = 0; i < 2; ++i) database.Clear();
  EXPECT_EQ(rest(), "11 runs runs");
}

// A full disk is why users clear their reports. It may also have kept the file from being opened.
TEST_F(ReportsDatabaseTest, ClearsOnAFullDisk) {
  for (const bool isOpen : {true, false}) {
    database.MakeReady();
    Add(100);
    {
      const fake::FullDisk disk;
      if (!isOpen) {
        database.Close();
        EXPECT_FALSE(database.MakeReady());
      }
      database.Clear();
    }
    EXPECT_TRUE(database.MakeReady());
    EXPECT_EQ(Events(), 0);
  }
}

}  // namespace
}  // namespace bl::reporting
