#include "reporting/writer/reports_database.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <filesystem>
#include <fstream>

#include "common/system_owned.h"
#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/testing/tracer.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "qon/filesystem.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/updater.h"
#include "reporting/writer/folder_access.h"

namespace bl::reporting {
namespace {

using sqlite_wrappers::SqliteDb;
using ::testing::Contains;
using ::testing::ElementsAre;

constexpr const char16_t* kFolder = u"C:\\Report\\Database";
constexpr const char16_t* kPath = u"C:\\Report\\Database\\reports.db";
constexpr std::uint64_t kDayOfMilliseconds = 86'400'000;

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

  fake::Machine machine;
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  const qon::objptr_t<fake::Tracer> tracer = qon::MakeObject<fake::Tracer>();
  const ReportsDbModel model{u"1.0", {}};
  std::vector<std::u16string> isProtected;
  ReportsDatabase database{model, kPath, tracer.Get(),
                           [this](const std::u16string& path) { isProtected.push_back(path); }};
};

TEST_F(ReportsDatabaseTest, OnlyANewFolderIsOpenedToUsers) {
  const auto users = [] {
    windows::AccessList list;
    windows::GetFileAccessList(kFolder, list);
    return list;
  };
  database.MakeReady();
  const windows::Sid everybodyThere = *windows::ConvertStringSidToSid(u"S-1-5-4");
  const windows::AccessEntry files{everybodyThere, 0x10000000, 1 | 8};
  EXPECT_THAT(users(), ElementsAre(windows::AccessEntry{everybodyThere, 0xE0000000}, files));
  EXPECT_THAT(isProtected, Contains(kPath + std::u16string(u"-wal")));
  EXPECT_THAT(isProtected, Contains(kPath));

  database.Close();
  windows::SetFileAccessList(kFolder, {});
  database.MakeReady();
  EXPECT_THAT(users(), ElementsAre());

  // As former versions have left it.
  database.Close();
  windows::SetFileAccessList(kFolder, {{everybodyThere, 0x10000000, 1}});
  database.MakeReady();
  EXPECT_THAT(users(), ElementsAre(windows::AccessEntry{everybodyThere, 0xE0000000}, files));
}

// Whoever writes to it ends the process.
TEST_F(ReportsDatabaseTest, OthersOnlyReadTheIndexOfNewReports) {
  const std::u16string index = kPath + std::u16string(u"-shm");
  const auto isOurs = [&] {
    windows::File file;
    return file.Open(index, windows::READ_CONTROL, 7, windows::OPEN_EXISTING) &&
           !IsOpenToOthers(file);
  };
  database.MakeReady();
  EXPECT_TRUE(isOurs());
  Add(4);
  database.Close();
  EXPECT_TRUE(isOurs());
  EXPECT_EQ(windows::ReadWholeFile(index), "");
  drives.Write(index, "theirs");
  windows::SetFileAccessList(index, {});
  EXPECT_FALSE(isOurs());
  {
    const fake::DatabaseUser reader(kPath);
    EXPECT_EQ(reader.Query("select count(*) from TaskEvent"), "4");
    EXPECT_FALSE(database.MakeReady());
  }
  EXPECT_TRUE(database.MakeReady());
  EXPECT_TRUE(isOurs());
}

TEST_F(ReportsDatabaseTest, UsersReadAllReportsAlsoWhileTheProductIsOff) {
  database.MakeReady();
  Add(4);
  const auto read = [&](const fake::DatabaseUser& user) {
    return user.Query("select count(*) from TaskEvent");
  };
  const fake::DatabaseUser early(kPath);
  EXPECT_EQ(read(early), "4");
  database.Close();
  EXPECT_EQ(read(early), "4");
  const fake::DatabaseUser late(kPath);
  EXPECT_EQ(read(late), "4");
  // They keep nobody from going on.
  EXPECT_TRUE(database.MakeReady());
  Add(2);
  EXPECT_EQ(read(early), "6");
  EXPECT_EQ(read(late), "6");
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

TEST_F(ReportsDatabaseTest, AFolderThatIsNotThereCannotBeOpenedToUsers) {
  EXPECT_FALSE(SetFolderAccess(kFolder, tracer.Get()));
  EXPECT_THAT(tracer->Text(), testing::HasSubstr("300 Failed to open reports folder: 3"));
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

// Whoever is logged on may change the file. A trigger could also keep the writer busy for ever.
TEST_F(ReportsDatabaseTest, NoTriggerOrCheckHidesAReport) {
  database.MakeReady();
  database.Connection()->Exec(
      "create trigger Hide after insert on TaskEvent begin delete from TaskEvent; end");
  fake::QueryDatabase(
      kPath,
      "pragma writable_schema=on; update sqlite_master set "
      "sql=substr(sql, 1, length(sql) - 1) || ', check (0))' where name='TaskEvent'");
  Add(4);
  EXPECT_EQ(Events(), 4);
  database.Connection()->Exec(
      "alter table Version rename to Old; create view Version as select * from Old");
  database.Close();
  EXPECT_TRUE(database.MakeReady());
  EXPECT_EQ(Query("select type from sqlite_master where name='Version'"), "table");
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
