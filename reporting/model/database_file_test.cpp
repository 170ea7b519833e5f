/*
 * Checks how a database file is recognised as current, and how an older one is upgraded without
 * losing reports. Each test makes a file with the present schema, then alters its version, tables
 * or rows until it looks like an older, newer or damaged one. The longest test upgrades in child
 * processes that are killed part of the way, and looks at the file from the parent after each.
 * Connections are closed before another process or an exclusive lock needs the file.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/tracer.h"
#include "qon/trace.h"
#include "reporting/model/reports_db_model.h"

namespace bl::reporting {
namespace {

using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;

struct DatabaseFileTest : testing::Test {
  std::unique_ptr<SqliteDb> Open(qon::objptr_t<qon::ITracer> tracer = nullptr) const {
    auto db = std::make_unique<SqliteDb>(u"C:\\reports.db", std::move(tracer));
    ApplyConnectionPragmas(*db);
    return db;
  }
  static std::string Text(SqliteDb& db, const std::string& query) {
    return qon::ToUtf8(db.Prepare(query).Step().GetColumnText16(0));
  }
  // Sorted by name, so that files whose tables were made in a different order compare equal.
  static std::string Schema(SqliteDb& db) {
    return Text(db,
                "select group_concat(sql, ';') from (select sql from sqlite_master order by name)");
  }

  fake::DriveRoot drives;
  const ReportsDbModel model{u"2.0", {}};
};

TEST_F(DatabaseFileTest, OnlyAFileOfThisVersionIsCurrent) {
  const auto db = Open();
  EXPECT_FALSE(model.IsSchemaCurrent(*db));  // the creation was interrupted
  model.CreateSchema(*db);
  EXPECT_TRUE(model.IsSchemaCurrent(*db));
  EXPECT_FALSE(model.UpgradeSchema(*db));

  // "50" is above the present "49", so the file is not current, yet the upgrade must leave it
  // alone and add no version row.
  db->Exec("delete from Version; insert into Version values ('50', '3.0');");
  EXPECT_FALSE(model.IsSchemaCurrent(*db));
  EXPECT_FALSE(model.UpgradeSchema(*db));
  EXPECT_EQ(Text(*db, "select group_concat(schemaVersion) from Version"), "50");
}

// A reader's lock must not be taken for an old file, which is thrown away if it can't be upgraded.
TEST_F(DatabaseFileTest, ABusyFileIsNoOldFile) {
  // The temporary connection closes at the end of this statement; left open, it would be in the
  // way of the exclusive lock.
  model.CreateSchema(*Open());
  SqliteDb owner(u"C:\\reports.db", nullptr);
  // The file is in WAL mode, where an exclusive transaction alone does not keep readers out. The
  // locking mode does.
  owner.Exec("pragma locking_mode=EXCLUSIVE; begin exclusive;");
  SqliteDb db(u"C:\\reports.db", nullptr);
  EXPECT_THROW(model.IsSchemaCurrent(db), SqliteError);
}

// A failed upgrade would cost all reports.
TEST_F(DatabaseFileTest, AnUpgradeMakesRowsUniqueThatWereNot) {
  const auto db = Open();
  model.CreateSchema(*db);
  // Without the index, two rows can share the 7 in the last column. The upgrade has to delete one
  // before it can make the index again, and the highest rowid wins: 2 stays, and so does 3 with
  // its 8. Version 43 is what makes the upgrade run.
  db->Exec(
      "drop index AggregatedDailyProtectionStatisticsIntervalIndex;"
      "insert into AggregatedDailyProtectionStatistics values "
      "(1,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,7), (2,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,7),"
      "(3,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,8);"
      "update Version set schemaVersion='43';");
  EXPECT_TRUE(model.UpgradeSchema(*db));
  EXPECT_EQ(Text(*db, "select group_concat(threats) from AggregatedDailyProtectionStatistics"),
            "2,3");
}

// Whenever the upgrade is killed, the file is as it was, and the next start upgrades it.
TEST_F(DatabaseFileTest, UpgradesKeepEveryReport) {
  std::string schema;
  for (const std::string version : {"17", "18", "22", "24", "30", "33", "36", "43"}) {
    const fake::DriveRoot ownDrives;
    {
      const auto db = Open();
      model.CreateSchema(*db);
      schema = Schema(*db);
      // Before version 36 scans had no type of databases.
      if (version < "36") {
        db->Exec(
            "drop table ODSTaskStatisticsEvent; drop table BasesTypeEnum;"
            "create table ODSTaskStatisticsEvent (TaskEvent_id integer primary key,"
            "taskId, taskName, finishTime, basesReleaseDate, taskState, scanType, threats,"
            "vulnerabilities, cured, deleted, quarantined, untreated, totalScanned);");
      }
      db->Exec(
          "insert into TaskEvent values (1, 48, 2, 10), (2, 1, 2, 20), (3, 127, 2, 30);"
          "insert into PupwareInstallationStartedEvent values (3, 'p', 7, 'p');"
          "insert into ODSTaskStatisticsEvent select 1,5,'scan',NULL,3,3,0,4,0,0,0,0,0,9" +
          std::string(version < "36" ? ";" : ",0;") +
          "insert into NetworkAttackEvent values (2, '1.2.3.4', NULL, '', 6, 0);"
          "delete from Version; insert into Version values ('" +
          version + "', '1.0');");
    }
    // No connection may be open in the parent here, as SQLite connections must not be carried
    // across a fork. That is why the one above has a block of its own.
    int status = -1;
    // The child dies at the 8th traced call, then at the 64th, the 512th and so on, each time on
    // the file its predecessor left. The loop ends once a child gets through and exits with 0.
    for (int statements = 8; status != 0; statements *= 8) {
      const pid_t child = fork();
      if (child == 0) {
        int left = statements;
        model.UpgradeSchema(*Open(qon::MakeObject<fake::Interruption>([&left](std::string_view) {
          if (--left == 0) kill(getpid(), SIGKILL);
        })),
                            /*couldOthersWrite=*/true);
        // Leaves without the exit handlers and the remaining tests, which belong to the parent.
        _exit(0);
      }
      waitpid(child, &status, 0);
      const auto db = Open();
      // The join has one row only if both tables still have exactly one: a lost report gives 0, a
      // doubled one 2.
      EXPECT_EQ(Text(*db, "select count(*) from ODSTaskStatisticsEvent, NetworkAttackEvent"), "1");
      EXPECT_EQ(Text(*db, "pragma foreign_key_check"), "");
    }

    const auto db = Open();
    EXPECT_TRUE(model.IsSchemaCurrent(*db)) << version;
    EXPECT_EQ(Schema(*db), schema) << version;
    EXPECT_EQ(Text(*db, "pragma integrity_check"), "ok") << version;
    // The scan's name, its 9 objects and type 0. Had the upgrade left basesType NULL in a file
    // before 36, the whole text would be NULL.
    EXPECT_EQ(Text(*db, "select taskName||totalScanned||basesType from ODSTaskStatisticsEvent"),
              "scan90");
    // The old version row stays beside the new one; the upgrade goes by the highest.
    EXPECT_EQ(Text(*db, "select group_concat(schemaVersion) from Version"), version + ",49");
    // Version 43 has dropped what it knew of pupware.
    EXPECT_EQ(Text(*db, "select count(*) from TaskEvent"), version < "43" ? "2" : "3");
  }
}

}  // namespace
}  // namespace bl::reporting
