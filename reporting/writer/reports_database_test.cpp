#include "reporting/writer/reports_database.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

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
  ReportsDatabaseTest() { stop.Create(false); }

  void Add(int events) {
    sqlite_wrappers::Savepoint changes(*database.Connection());
    NetworkAttackEvent attack;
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

  fake::Machine machine;
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  const qon::objptr_t<fake::Tracer> tracer = qon::MakeObject<fake::Tracer>();
  const ReportsDbModel model{u"1.0", {}};
  qon::Event stop;
  std::vector<std::u16string> isProtected;
  ReportsDatabase database{model, kPath, tracer.Get(),
                           [this](const std::u16string& path) { isProtected.push_back(path); },
                           stop};
};

TEST_F(ReportsDatabaseTest, OnlyANewFolderIsOpenedToUsers) {
  const auto users = [] {
    windows::AccessList list;
    windows::GetFileAccessList(kFolder, list);
    return list;
  };
  database.Start();
  const windows::AccessEntry everybodyThere{*windows::ConvertStringSidToSid(u"S-1-5-4"), 0x10000000,
                                            1};
  EXPECT_THAT(users(), ElementsAre(everybodyThere));
  EXPECT_THAT(isProtected, Contains(kPath + std::u16string(u"-wal")));
  EXPECT_THAT(isProtected, Contains(kPath));

  database.Close();
  windows::SetFileAccessList(kFolder, {});
  database.Start();
  EXPECT_THAT(users(), ElementsAre());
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
    database.Start();
    Add(4);
    database.Connection()->Exec(change);
    database.Close();
    database.Start();
    EXPECT_EQ(Events(), events) << change;
    EXPECT_TRUE(model.IsSchemaCurrent(*database.Connection())) << change;
    database.Connection()->Exec("delete from TaskEvent");
  }
  database.Close();
  drives.Write(kPath, std::string(10'000, 'x'));
  database.Start();
  EXPECT_EQ(Events(), 0);
}

TEST_F(ReportsDatabaseTest, AFileThatAnotherProcessUpgradesMeanwhileStays) {
  database.Start();
  Add(4);
  database.Connection()->Exec("update Version set schemaVersion='43'");
  database.Close();
  const auto tracerOfOther = qon::MakeObject<fake::Interruption>([&](std::string_view record) {
    if (record.find("converting") == record.npos) return;
    database.Start();
    database.Close();
  });
  ReportsDatabase other(
      model, kPath, tracerOfOther.Get(), [](const std::u16string&) {}, stop);
  EXPECT_TRUE(other.Start());
  database.Start();
  EXPECT_EQ(Events(), 4);
}

TEST_F(ReportsDatabaseTest, AnUpgradedFileStaysWhateverFailsAfterwards) {
  database.Start();
  Add(4);
  database.Connection()->Exec("update Version set schemaVersion='43'");
  database.Close();
  int calls = 0;
  const auto failSecond = [&](const std::u16string&) {
    if (++calls == 2) throw std::bad_alloc();
  };
  ReportsDatabase other(model, kPath, nullptr, failSecond, stop);
  EXPECT_THROW(other.Start(), std::bad_alloc);
  database.Start();
  EXPECT_EQ(Events(), 4);
}

// A lock says nothing about the file, whose reports must stay.
TEST_F(ReportsDatabaseTest, ABusyFileStaysWhenTheProductStops) {
  database.Start();
  Add(4);
  database.Close();
  {
    SqliteDb owner(kPath, nullptr);
    owner.Exec("pragma locking_mode=EXCLUSIVE; begin exclusive;");
    stop.Set();
    EXPECT_FALSE(database.Start());
  }
  EXPECT_TRUE(database.Start());
  EXPECT_EQ(Events(), 4);
}

TEST_F(ReportsDatabaseTest, AReadOnlyFileIsTriedAgain) {
  database.Start();
  Add(4);
  database.Close();
  const auto setFormat = [](char version) {
    std::fstream file(windows::NativePath(kPath));
    file.seekp(18);
    file.put(version);
  };
  setFormat(3);  // SQLite may read it, but not write to it
  EXPECT_FALSE(database.Start());
  setFormat(2);
  EXPECT_TRUE(database.Start());
  EXPECT_EQ(Events(), 4);
}

// Old rows have no values for the columns that an upgrade adds.
TEST_F(ReportsDatabaseTest, MissingValuesAreNoDamage) {
  database.Start();
  Add(4);
  database.Connection()->Exec(
      "pragma writable_schema=on; update sqlite_master set "
      "sql=replace(sql, '\"localPort\" integer', '\"localPort\" integer not null')");
  EXPECT_EQ(fake::QueryDatabase(kPath, "pragma quick_check(1)"),
            "NULL value in NetworkAttackEvent.localPort");
  EXPECT_FALSE(database.IsDamaged());
}

TEST_F(ReportsDatabaseTest, AFileThatCannotBeRemovedStaysInUse) {
  database.Start();
  Add(4);
  machine->fileErrors[kPath] = 5;
  EXPECT_THROW(database.Replace(), std::exception);
  machine->fileErrors.clear();
  database.Start();
  EXPECT_EQ(Events(), 4);
  database.Replace();
  EXPECT_EQ(Events(), 0);
}

TEST_F(ReportsDatabaseTest, RemovesTheOldestReportsOfAFileThatIsTooLarge) {
  database.Start();
  int events = 0;
  const auto grow = [&](int size) {
    const char* const fileSize =
        "select page_count * page_size from pragma_page_count, pragma_page_size";
    for (; std::stoi(Query(fileSize)) <= size; events += 100) Add(100);
  };
  grow((4 << 20) - 100'000);
  database.ApplyLimits({.megabytes = 4});
  EXPECT_EQ(Events(), events);

  grow(4 << 20);
  {
    // Somebody reads older reports all the time.
    SqliteDb reader(kPath, nullptr);
    reader.Exec("begin; select * from TaskEvent;");
    database.ApplyLimits({.megabytes = 4});
    EXPECT_EQ(Events(), events - 512);
    database.ApplyLimits({.megabytes = 4});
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
  database.ApplyLimits({.megabytes = 4});
  EXPECT_NEAR(before - Events(), 2'700, 100);
  // A file without reports is larger than one megabyte.
  database.ApplyLimits({.megabytes = 1});
  EXPECT_GT(Events(), 0);
}

TEST_F(ReportsDatabaseTest, TheObjectsOfACustomScanGoWithItsReport) {
  database.Start();
  Add(1);
  clock.Advance(2 * kDayOfMilliseconds);
  Add(1);
  database.Connection()->Exec(
      "insert into CustomScanObjects values (7, 'gone', 1), (8, 'kept', 1);"
      "insert into ODSTaskStatisticsEvent values (1,7,'',0,0,0,0,0,0,0,0,0,0,0,0),"
      "(2,8,'',0,0,0,0,0,0,0,0,0,0,0,0);"
      "update TaskEvent set tableId=48;");
  database.ApplyLimits({.days = 1});
  EXPECT_EQ(Query("select group_concat(name) from CustomScanObjects"), "kept");
}

TEST_F(ReportsDatabaseTest, WhatCannotBeOpenedIsNotReplaced) {
  drives.MakeFolder(kPath);
  EXPECT_FALSE(database.Start());
  EXPECT_EQ(qon::filesystem::CheckIsDirectory(kPath), qon::sOk);
}

// The file may be busy for long. Who wants to read or clear reports does not wait for that.
TEST_F(ReportsDatabaseTest, OnlyTheFirstStartWaitsForABusyFile) {
  database.Start();
  database.Close();
  SqliteDb owner(kPath, nullptr);
  owner.Exec("pragma locking_mode=EXCLUSIVE; begin exclusive;");
  EXPECT_FALSE(database.Start());  // the clock stands still
}

TEST_F(ReportsDatabaseTest, RemovesWhatIsTooOld) {
  database.Start();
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
    database.ApplyLimits({.days = days});
    EXPECT_EQ(Events(), events);
    EXPECT_EQ(statistics(), rows);
  }
  tracer->Clear();
  database.ApplyLimits({.days = 7});
  EXPECT_THAT(tracer->Text(), testing::Not(testing::HasSubstr("vacuum")));
}

TEST_F(ReportsDatabaseTest, ClearLeavesAnEmptyFileOfThisVersion) {
  database.Start();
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

// A full disk is why users clear their reports. It may also have kept the file from being opened.
TEST_F(ReportsDatabaseTest, ClearsOnAFullDisk) {
  for (const bool isOpen : {true, false}) {
    database.Start();
    Add(100);
    {
      const fake::FullDisk disk;
      if (!isOpen) {
        EXPECT_FALSE(database.Start());
      }
      database.Clear();
    }
    EXPECT_TRUE(database.Start());
    EXPECT_EQ(Events(), 0);
  }
}

}  // namespace
}  // namespace bl::reporting
