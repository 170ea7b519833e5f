#include "reporting/model/reports_db_model.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/windows/path.h"
#include "qon/text.h"
#include "reporting/model/records/antibanner.h"
#include "reporting/model/records/antimalware.h"
#include "reporting/model/records/antispam.h"
#include "reporting/model/records/application_control.h"
#include "reporting/model/records/backup.h"
#include "reporting/model/records/do_not_track.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/parental_control.h"
#include "reporting/model/records/protection_statistics.h"
#include "reporting/model/records/pupware.h"
#include "reporting/model/records/system_watcher.h"
#include "reporting/model/records/tasks.h"
#include "reporting/model/records/updater.h"
#include "reporting/model/records/web.h"

namespace bl::reporting {
namespace {

using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;

// Processes 1 to 99 exist; so do all applications and paths.
ApplicationLookups TestLookups() {
  const auto named = [](const char16_t* kind, std::uint64_t id) {
    const std::u16string text = kind + qon::FromUtf8(std::to_string(id));
    return ApplicationInfo{text, u"C:\\" + text + u".exe"};
  };
  return {[named](std::uint64_t id) {
            if (id == 0 || id > 99) throw std::runtime_error("GetProcessByPID failed");
            return named(u"process", id);
          },
          [named](std::uint64_t id) { return named(u"application", id); },
          [](const std::u16string& path) {
            return ApplicationInfo{path, path};
          }};
}

struct ReportsDbModelTest : testing::Test {
  ReportsDbModelTest() {
    ApplyConnectionPragmas(db);
    model.CreateSchema(db);
  }

  // What a writer does with one event.
  void Publish(const ReportTaskInfo& task, const auto& event) {
    model.CountEvent(task, event);
    for (const DbOperation& operation : model.MakeOperations(task, event)) operation(db);
  }
  void WriteStatistics() {
    model.WriteStatistics(db);
    model.ForgetWrittenStatistics();
  }

  // What another program reads: columns separated by a bar, rows by a blank.
  static std::string Query(const std::string& sql) {
    const auto addRow = [](void* text, int count, char** values, char**) {
      auto& rows = *static_cast<std::string*>(text);
      for (int i = 0; i < count; ++i) {
        if (!rows.empty()) rows += i == 0 ? ' ' : '|';
        rows += values[i] ? values[i] : "NULL";
      }
      return 0;
    };
    sqlite3* reader = nullptr;
    std::string text;
    char* error = nullptr;
    sqlite3_open(windows::NativePath(u"C:\\reports.db").c_str(), &reader);
    sqlite3_exec(reader, sql.c_str(), addRow, &text, &error);
    if (error) text = error;
    sqlite3_free(error);
    sqlite3_close(reader);
    return text;
  }

  const ReportTaskInfo task{u"Name$1", u"type", 7};
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  ReportsDbModel model{u"1.2.3", TestLookups()};
  SqliteDb db{u"C:\\reports.db", nullptr};
};

std::uint32_t HashOf(const std::string& text) {
  return qon::Crc32Update({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, 0);
}

// Other programs read this file. Whoever changes a table has to raise the schema version and to say
// in UpgradeSchema how older files get there.
TEST_F(ReportsDbModelTest, TheFormatOfTheFileStays) {
  EXPECT_EQ(Query("select count(*) from sqlite_master group by type order by type"), "50 258 357");
  EXPECT_EQ(Query("select sql from sqlite_master where name='OASCleanObjectFoundEvent'"),
            "CREATE TABLE \"OASCleanObjectFoundEvent\" ("
            "\"TaskEvent_id\" integer not null primary key,\"objectType\" integer not null,"
            "\"objectPath\" text not null,\"appName\" text not null,\"decisionReason\" integer,"
            "foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,"
            "foreign key(objectType) references OASObjectTypeEnum(value),"
            "foreign key(decisionReason) references AntimalwareCleanDecisionReasonEnum(value))");
  EXPECT_EQ(HashOf(Query("select sql from sqlite_master")), 3944166026);

  // All enumerations and components.
  std::string constants;
  std::istringstream tables(
      Query("select tbl_name from sqlite_master where name like 'DenyDelete%'"));
  for (std::string table; tables >> table;) constants += Query("select * from " + table) + '\n';
  EXPECT_EQ(HashOf(constants), 2389992217);
  EXPECT_EQ(Query("select * from Version"), "49|1.2.3");
}

TEST_F(ReportsDbModelTest, EnumerationsAreImmutable) {
  for (const char* change :
       {"insert into EventSeverityEnum values ('Low', 3)", "update EventSeverityEnum set name=''",
        "delete from EventSeverityEnum"}) {
    EXPECT_EQ(Query(change), "table EventSeverityEnum is immutable");
  }
}

}  // namespace
}  // namespace bl::reporting
