// The file: its creation from the model, and the way from older versions to the present one.
#include <sqlite3.h>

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
          index.Text() + ";");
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

// What a version no longer has, or has anew.
struct SchemaChange {
  std::u16string_view version;
  std::vector<std::string_view> droppedTables;
};

const SchemaChange kSchemaChanges[] = {
    {u"18",
     {"ParentalControlComputerControlSessionStartEvent",
      "ParentalControlComputerControlSessionEndEvent",
      "ParentalControlApplicationControlAppStartEvent",
      "ParentalControlApplicationControlAppFinishEvent",
      "ParentalControlInternetSessionStartedEvent", "ParentalControlInternetSessionEndEvent",
      "ParentalControlApplicationUsageStatistics", "ParentalControlInstantMessageEvent"}},
    {u"43",
     {"PupwareBrowserSettingsChangedEvent", "PupwareSystemSettingsChangedEvent",
      "PupwareInstallationStartedEvent", "PupwareActionTrackedByOtherProgramEvent"}},
};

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

// Later versions have put new columns behind the old ones: the rows stay, and have NULL there.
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

bool ReportsDbModel::UpgradeSchema(SqliteDb& db, bool couldOthersWrite) const {
  const std::u16string version =
      db.Prepare("select max(schemaVersion) from Version;").Step().GetColumnText16(0);
  const std::u16string current = qon::FromUtf8(GetSchemaVersion());
  if (couldOthersWrite ? version > current : version >= current) return false;

  // Has no effect inside a transaction. Dropped and rewritten tables must not take others along.
  db.Exec("pragma foreign_keys=OFF;");
  Savepoint changes(db);
  DropAllButReports(db);
  for (const SchemaChange& change : kSchemaChanges) {
    if (version >= change.version) continue;
    for (const std::string_view table : change.droppedTables) DropTable(db, *this, table);
  }
  db.Exec("pragma writable_schema=ON;");
  for (const TableModel* table : ReportTables()) RewriteTableSchema(db, *table);
  db.Exec("pragma writable_schema=RESET;");
  CreateSchema(db);
  // A later event would find its place taken.
  for (const auto& table : m_eventTables) {
    db.Exec("delete from " + table->Name() +
            " where TaskEvent_id not in (select id from TaskEvent);");
  }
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

std::vector<const TableModel*> ReportsDbModel::ReportTables() const {
  std::vector<const TableModel*> tables = {m_baseTable.get(), m_dailyStatisticsTable.get()};
  for (const TableList* list : {&m_eventTables, &m_plainTables}) {
    for (const auto& table : *list) tables.push_back(table.get());
  }
  return tables;
}

// All else follows from the model, and others may have changed it: one index or trigger can keep
// reports out for good. Indices that refuse nothing take long to be made, and stay.
void ReportsDbModel::DropAllButReports(SqliteDb& db) const {
  std::string tables = "'Version'", indices = "''";
  for (const TableModel* table : ReportTables()) tables += ",'" + table->Name() + "'";
  for (const IndexModel& index : m_indices) {
    if (!index.unique) indices += ",'CREATE INDEX " + index.Text() + "'";
  }
  const std::string others = " from sqlite_master where sql not null and sql not in (" + indices +
                             ") and not (type='table' and name in (" + tables + "))";
  std::string drops;
  {
    Statement rows = db.Prepare("select printf('drop %s if exists \"%w\";', type, name)" + others +
                                " and type in ('trigger','view','index','table')");
    while (rows.Step().HasRow()) drops += qon::ToUtf8(rows.GetColumnText16(0));
  }
  db.Exec(drops);
  const bool isAnyLeft = db.Prepare("select 1" + others).Step().HasRow();
  if (isAnyLeft) throw SqliteError("something has a wrong name", SQLITE_CORRUPT);
}

bool HasForeignRules(SqliteDb& db) {
  db.Exec("PRAGMA ignore_check_constraints = ON;");
  return db
      .Prepare(
          "select 1 from pragma_table_list where type='virtual' or wr or "
          "(type='view' and name='Version' collate nocase) union all "
          "select 1 from pragma_table_list l, pragma_table_xinfo(l.name) c "
          "where l.type='table' and c.hidden union all "
          "select 1 from pragma_table_list l, pragma_index_list(l.name) i "
          "where l.type='table' and i.origin!='c';")
      .Step()
      .HasRow();
}

std::u16string GetReportsDatabasePath(qon::IEnvironment& environment) {
  const std::u16string folder = ExpandEnvironmentVars(environment, u"%Report%");
  if (folder.empty()) return {};
  return qon::filesystem::Join(qon::filesystem::Join(folder, u"Database"), u"reports.db");
}

void ApplyConnectionPragmas(SqliteDb& db, sqlite_wrappers::OpenMode mode) {
  db.KeepLog();
  // The disk is only waited for when the log is written into the file. Without that a power cut may
  // leave half of the pages, and cost all reports.
  db.Exec("PRAGMA synchronous = NORMAL;");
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
  // vulnerabilities. Old rows may lack numbers.
  db.Prepare(
        "UPDATE ODSTaskStatisticsEvent SET taskState=?, finishTime=?, "
        "untreated=ifnull(max(threats - max(cured + deleted, quarantined), 0) + vulnerabilities, "
        "0) "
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
