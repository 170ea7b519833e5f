// The file's format as text: schema_<version>.txt, one for each version that users may have.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/testing/drive_root.h"
#include "reporting/model/reports_db_model.h"

namespace bl::reporting {
namespace {

using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::Statement;

std::filesystem::path ProgramFolder() {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path();
}

// Compilers know this file by its path from the folder in which the program is built.
std::filesystem::path SchemaFolder() { return (ProgramFolder() / __FILE__).parent_path(); }

std::string ReadFile(const std::filesystem::path& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

std::string Join(SqliteDb& db, const std::string& query) {
  std::string lines;
  for (Statement rows = db.Prepare(query); rows.Step().HasRow();) {
    lines += qon::ToUtf8(rows.GetColumnText16(0)) + '\n';
  }
  return lines;
}

// Each column and each value has a line of its own, so that a difference says what has changed.
// Triggers are left out: they follow from the tables, and are made anew with each upgrade.
std::string ShowSchema(SqliteDb& db) {
  std::string schema =
      Join(db,
           "select replace(replace(sql,char(10) || '  ',''),',',',' || char(10) || '  ') || ';' "
           "from sqlite_master where type!='trigger' and sql not null "
           "order by type desc,name;");
  // The rows of enumerations and components are part of the format, too.
  for (const auto& [columns, values] :
       {std::pair("name,value", "quote(name) || ',' || value"), std::pair("tableId", "tableId")}) {
    std::istringstream tables(
        Join(db,
             "select name from sqlite_master t where type='table' and (select "
             "group_concat(name) from pragma_table_info(t.name))='" +
                 std::string(columns) + "' order by name;"));
    for (std::string table; tables >> table;) {
      schema += Join(db, "select 'insert into " + table + " values (' || " + values +
                             " || ');' from " + table + ";");
    }
  }
  return schema;
}

struct SchemaTextTest : testing::Test {
  static std::unique_ptr<SqliteDb> Open() {
    auto db = std::make_unique<SqliteDb>(u"C:\\reports.db", nullptr);
    ApplyConnectionPragmas(*db);
    return db;
  }

  const fake::DriveRoot drives;
  const ReportsDbModel model{u"1.0", {}};
};

TEST_F(SchemaTextTest, AVersionNeverChanges) {
  const auto db = Open();
  model.CreateSchema(*db);
  const std::string name = std::string("schema_") + ReportsDbModel::GetSchemaVersion() + ".txt";
  const std::filesystem::path kept = SchemaFolder() / name;
  if (!std::filesystem::exists(kept)) {
    std::ofstream(ProgramFolder() / name) << ShowSchema(*db);
    FAIL() << "A new version. Its schema is to be kept: move " << ProgramFolder() / name << " to "
           << kept;
  }
  EXPECT_EQ(ReadFile(kept), ShowSchema(*db))
      << "Users have files of this version, which the writer would delete with all reports. The "
         "change needs a new version: the head of schema_declarer.h says how it gets one.";
}

TEST_F(SchemaTextTest, OlderFilesBecomeLikeNewOnes) {
  std::string current;
  {
    const auto db = Open();
    model.CreateSchema(*db);
    current = ShowSchema(*db);
  }
  for (const auto& kept : std::filesystem::directory_iterator(SchemaFolder())) {
    std::string version = kept.path().stem();
    if (kept.path().extension() != ".txt") continue;
    version.erase(0, version.find('_') + 1);
    const fake::DriveRoot ownDrives;
    const auto db = Open();
    db->Exec(ReadFile(kept.path()) + "insert into Version values ('" + version + "','1.0');");
    model.UpgradeSchema(*db);
    EXPECT_EQ(ShowSchema(*db), current) << "A file of version " << version;
  }
}

}  // namespace
}  // namespace bl::reporting
