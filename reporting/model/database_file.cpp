// The file: its creation from the model, and the way from older versions to the present one.
#include <algorithm>
#include <iterator>

#include "qon/exception.h"
#include "qon/filesystem.h"
#include "reporting/model/reports_db_model.h"
#include "wud_platform/bl/logic_accessories.h"

namespace bl::reporting {

using sqlite_wrappers::CreateTableBuilder;
using sqlite_wrappers::InsertConflict;
using sqlite_wrappers::InsertText;
using sqlite_wrappers::Savepoint;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;
using sqlite_wrappers::Statement;

namespace {

void CreateTable(SqliteDb& db, const std::string& text) {
  db.Exec("create table if not exists " + text + ";");
}

void DropImmutabilityTriggers(SqliteDb& db, const std::string& table) {
  for (const char* trigger : {"DenyDelete", "DenyUpdate", "DenyInsert"}) {
    db.Exec("drop trigger if exists " + (trigger + table));
  }
}

// The second and the third name stand crosswise; that is how the files have them.
void CreateImmutabilityTriggers(SqliteDb& db, const std::string& table) {
  static constexpr const char* kTriggers[][2] = {
      {"DenyDelete", " delete on "}, {"DenyUpdate", " insert on "}, {"DenyInsert", " update on "}};
  for (const auto& [name, event] : kTriggers) {
    db.Exec("create trigger if not exists " + (name + table) + event + table +
            " begin select raise(abort, 'table " + table + " is immutable'); end");
  }
}

// Rows that are there stay, and nobody but this function adds any.
template <class Rows, class BindRow>
void CreateImmutableTable(SqliteDb& db, const std::string& table, const CreateTableBuilder& columns,
                          const Rows& rows, std::size_t width, BindRow bindRow) {
  CreateTable(db, columns.Text());
  DropImmutabilityTriggers(db, table);
  const std::string insert = InsertText(table, width, InsertConflict::Ignore);
  for (const auto& row : rows) {
    Statement statement = db.Prepare(insert);
    bindRow(statement, row);
    statement.StepDone();
  }
  CreateImmutabilityTriggers(db, table);
}

void CreateEnumTable(SqliteDb& db, const EnumModel& enumeration) {
  CreateTableBuilder columns(enumeration.Name());
  columns.AddTextNotNullColumn("name");
  columns.AddIntegerNotNullColumn("value");
  columns.AddPrimaryKey();
  CreateImmutableTable(db, enumeration.Name(), columns, enumeration.Values(), 2,
                       [](Statement& statement, const EnumValue& value) {
                         statement.Bind(value.name).Bind(value.value);
                       });
}

void CreateComponentTable(SqliteDb& db, const ComponentTable& component) {
  CreateTableBuilder columns(component.name);
  columns.AddIntegerNotNullColumn("tableId");
  columns.AddPrimaryKey();
  CreateImmutableTable(db, component.name, columns, component.tableIds, 1,
                       [](Statement& statement, std::uint32_t id) { statement.Bind(id); });
}

// An older file, made without a unique index, may have rows that it refuses. The newest stay.
void CreateIndex(SqliteDb& db, const IndexModel& index) {
  if (index.unique) {
    db.Exec("delete from " + index.table + " where rowid not in (select max(rowid) from " +
            index.table + " group by " + index.columns + ");");
  }
  db.Exec((index.unique ? "create unique index if not exists " : "create index if not exists ") +
          index.name + " on " + index.table + "(" + index.columns + ");");
}

void AddVersion(SqliteDb& db, const std::u16string& productVersion) {
  CreateTableBuilder columns("Version");
  columns.AddTextNotNullColumn("schemaVersion");
  columns.AddTextNotNullColumn("productVersion");
  CreateTable(db, columns.Text());
  db.Prepare(InsertText("Version", 2))
      .Bind(ReportsDbModel::GetSchemaVersion())
      .Bind(productVersion)
      .StepDone();
}

// What a version changed. Rewritten tables got new columns behind the old ones: their rows stay,
// and have NULL there.
struct SchemaChange {
  std::u16string_view version;
  std::vector<std::string_view> droppedTables;
  std::vector<std::string> rewrittenTables;
};

std::vector<SchemaChange> SchemaChanges(const ReportsDbModel& model) {
  std::vector<std::string> oldestTables = {"TaskStateChangedEvent"};
  for (const auto& table : model.EventTables()) {
    const std::uint32_t last = GetTableId("ParentalControlKeywordsControlEvent");
    if (GetTableId(table->Name()) <= last) oldestTables.push_back(table->Name());
  }
  return {
      {u"18",
       {"ParentalControlComputerControlSessionStartEvent",
        "ParentalControlComputerControlSessionEndEvent",
        "ParentalControlApplicationControlAppStartEvent",
        "ParentalControlApplicationControlAppFinishEvent",
        "ParentalControlInternetSessionStartedEvent", "ParentalControlInternetSessionEndEvent",
        "ParentalControlApplicationUsageStatistics", "ParentalControlInstantMessageEvent"},
       oldestTables},
      {u"22", {}, {"AggregatedDailyProtectionStatistics", "DailyProtectionStatistics"}},
      {u"24", {}, {"DoNotTrackTrackingBlockEvent"}},
      {u"30", {}, {"DefaultDenyApplicationStartBlockedEvent", "DefaultDenyModuleLoadBlockedEvent"}},
      // Version 33 changed tables that version 43 drops.
      {u"36", {}, {"ODSTaskStatisticsEvent"}},
      {u"43",
       {"PupwareBrowserSettingsChangedEvent", "PupwareSystemSettingsChangedEvent",
        "PupwareInstallationStartedEvent", "PupwareActionTrackedByOtherProgramEvent"},
       {}},
  };
}

// With what the base table has of its events: readers would find events that say nothing.
void DropTable(SqliteDb& db, const ReportsDbModel& model, std::string_view name) {
  db.Exec("drop table if exists " + std::string(name) + ";");
  const auto& events = model.EventTables();
  const bool hasEvents =
      std::any_of(events.begin(), events.end(), [&](const auto& t) { return t->Name() == name; });
  if (hasEvents) {
    db.Prepare("delete from TaskEvent where tableId=?;").Bind(GetTableId(name)).StepDone();
  }
}

// SQLite itself keeps the text in this form, and a vacuum only re-creates tables that have it.
void RewriteTableSchema(SqliteDb& db, const TableModel& table) {
  db.Prepare("update sqlite_master set sql=? where type='table' and name=?;")
      .Bind("CREATE TABLE " + table.CreateText())
      .Bind(table.Name())
      .StepDone();
}

}  // namespace

bool ReportsDbModel::IsSchemaCurrent(SqliteDb& db) const {
  try {
    Statement version = db.Prepare("select * from Version where schemaVersion=?;");
    return version.Bind(GetSchemaVersion()).Step().HasRow();
  } catch (const SqliteError& error) {
    // A file without the table was left half-made. Other errors say nothing about the schema.
    if (error.PrimaryCode() == 1) return false;
    throw;
  }
}

void ReportsDbModel::CreateSchema(SqliteDb& db) const {
  Savepoint changes(db);
  for (const EnumModel* enumeration : m_enums) CreateEnumTable(db, *enumeration);
  CreateTable(db, m_baseTable->CreateText());
  CreateTable(db, m_dailyStatisticsTable->CreateText());
  for (const auto& table : m_eventTables) CreateTable(db, table->CreateText());
  for (const ComponentTable& component : m_componentTables) CreateComponentTable(db, component);
  for (const auto& table : m_plainTables) CreateTable(db, table->CreateText());
  for (const IndexModel& index : m_indices) CreateIndex(db, index);
  AddVersion(db, m_productVersion);
  changes.Release();
}

bool ReportsDbModel::UpgradeSchema(SqliteDb& db) const {
  const std::u16string version =
      db.Prepare("select max(schemaVersion) from Version;").Step().GetColumnText16(0);
  if (version >= qon::FromUtf8(GetSchemaVersion())) return false;

  // Has no effect inside a transaction. Dropped and rewritten tables must not take others along.
  db.Exec("pragma foreign_keys=OFF;");
  Savepoint changes(db);
  db.Exec("pragma writable_schema=ON;");
  if (version < u"18") {
    db.Exec(
        "drop index if exists ParentalControlWebSiteEventDomainIndex;"
        "drop index if exists ParentalControlWebSiteEventUserIndex;");
  }
  for (const SchemaChange& change : SchemaChanges(*this)) {
    if (version >= change.version) continue;
    for (const std::string_view table : change.droppedTables) DropTable(db, *this, table);
    for (const std::string& table : change.rewrittenTables) {
      RewriteTableSchema(
          db, table == m_dailyStatisticsTable->Name() ? *m_dailyStatisticsTable : FindTable(table));
    }
  }
  db.Exec("pragma writable_schema=RESET;");
  CreateSchema(db);
  if (version < u"36") db.Exec("update ODSTaskStatisticsEvent set basesType = 0;");
  changes.Release();

  // Files of that age get their free pages back, and can give back later ones. They also work as
  // they are, on a full disk for instance.
  if (version < u"36") {
    try {
      db.Exec("vacuum;");
    } catch (const SqliteError&) {
    }
  }
  db.Exec("pragma foreign_keys=ON;");
  return true;
}

std::u16string GetReportsDatabasePath(qon::IEnvironment& environment) {
  const std::u16string folder = ExpandEnvironmentVars(environment, u"%Report%");
  if (folder.empty()) return {};
  return qon::filesystem::Join(qon::filesystem::Join(folder, u"Database"), u"reports.db");
}

void ApplyConnectionPragmas(SqliteDb& db, sqlite_wrappers::OpenMode mode) {
  db.Exec("PRAGMA synchronous = OFF;");
  // It is written to the file, which would fail while somebody else writes.
  if (mode == sqlite_wrappers::OpenMode::kCreate) db.Exec("PRAGMA auto_vacuum = INCREMENTAL;");
  for (const char* pragma :
       {"PRAGMA foreign_keys = ON;", "PRAGMA journal_mode = WAL;", "PRAGMA journal_size_limit = 0;",
        "PRAGMA encoding = 'UTF-8';", "PRAGMA temp_store = MEMORY;"}) {
    db.Exec(pragma);
  }
}

void FixInterruptedTaskStates(SqliteDb& db) {
  constexpr int kStarted = 0, kStopped = 1, kPaused = 4, kResumed = 5;
  // What was cured or deleted may have a copy in quarantine, and was treated once. Nobody treats
  // vulnerabilities.
  db.Prepare(
        "UPDATE ODSTaskStatisticsEvent SET taskState=?, finishTime=?, "
        "untreated=max(threats - max(cured + deleted, quarantined), 0) + vulnerabilities "
        "WHERE taskState IN (?, ?, ?);")
      .Bind(kStopped)
      .Bind(qon::GetCurrentUtcTime())
      .Bind(kStarted)
      .Bind(kResumed)
      .Bind(kPaused)
      .StepDone();
  db.Prepare("update UpdaterTaskStatisticsEvent set taskState=? where taskState=?;")
      .Bind(kStopped)
      .Bind(kStarted)
      .StepDone();
  db.Prepare("UPDATE MireBackupTaskStatisticsEvent SET taskState=? WHERE taskState IN (?, ?, ?);")
      .Bind(kStopped)
      .Bind(kStarted)
      .Bind(kResumed)
      .Bind(kPaused)
      .StepDone();
}

}  // namespace bl::reporting
