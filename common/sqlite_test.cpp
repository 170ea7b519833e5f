/*
 * Checks the SQLite wrappers against database files on a fake drive. One fixture opens a traced
 * connection for each test, and a second builds on it and adds a table with a key, a value and a
 * time. The tests change data through the wrapper or with SQLite itself, then look at what a
 * query, an error code or the trace gives back. Those that put a file back beside a database close
 * its connection first.
 */
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <filesystem>
#include <fstream>

#include "common/table_schema.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/tracer.h"
#include "platform/windows/file.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::sqlite_wrappers {
namespace {

// 0 is SQLITE_OK and means that nothing was thrown. An exception of another type goes through and
// fails the test.
int CodeOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const SqliteError& error) {
    return error.Code();
  }
  return 0;
}

std::string LogicErrorOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const std::logic_error& error) {
    return error.what();
  }
  return {};
}

struct SqliteTest : testing::Test {
  SqliteTest() {
    db.Exec("PRAGMA synchronous = OFF;");
    tracer->Clear();
  }
  std::u16string Text(const std::string& query) {
    Statement statement = db.Prepare(query);
    return statement.Step().HasRow() ? statement.GetColumnText16(0) : u"<no row>";
  }

  // The order matters: the database lies on the drive and writes to the tracer, so both are made
  // before it and go after it.
  fake::DriveRoot drives;
  qon::objptr_t<fake::Tracer> tracer = qon::MakeObject<fake::Tracer>();
  SqliteDb db{u"C:\\test.db", tracer};
};

TEST_F(SqliteTest, StatementsAreTracedWithTheirValuesButNotWhatTriggersDo) {
  db.Exec(
      "create table a(v); create table b(v);"
      "create trigger t insert on a begin insert into b values (new.v); end");
  tracer->Clear();
  // The trigger runs a second insert, yet the trace, compared as a whole, has one line. The last
  // check shows that the trigger did run, or the missing line would prove nothing.
  db.Prepare("insert into a values (?);").Bind(u"ж").StepDone();
  EXPECT_EQ(tracer->Text(), "700 sqlite query processed: 'insert into a values ('ж');'\n");
  EXPECT_EQ(Text("select v from b"), u"ж");
}

TEST_F(SqliteTest, ErrorsCarryTheExtendedCode) {
  db.Exec("create table a(v unique); insert into a values (1);");
  // The plain SQLITE_CONSTRAINT, 19, is the low byte of this code: 2067 = 19 + 8 * 256.
  EXPECT_EQ(CodeOf([&] { db.Exec("insert into a values (1);"); }), SQLITE_CONSTRAINT_UNIQUE);
  EXPECT_EQ(CodeOf([&] { db.Prepare("select nothing from a"); }), SQLITE_ERROR);
  // StepDone refuses a statement that still gives a row, here the 1 inserted above, though SQLite
  // itself has not failed.
  EXPECT_EQ(CodeOf([&] { db.Prepare("select v from a").StepDone(); }), SQLITE_ROW);
  EXPECT_EQ(CodeOf([] { SqliteDb(u"C:\\no such folder\\a.db", nullptr); }), SQLITE_CANTOPEN);
  EXPECT_EQ(CodeOf([] { SqliteDb(u"Q:\\a.db", nullptr); }), SQLITE_CANTOPEN);
}

TEST_F(SqliteTest, AFileThatIsNoDatabaseStaysAsItIs) {
  const std::string text(5000, 'x');
  drives.Write(u"C:\\notes.txt", text);
  {
    // SQLite reads the header no sooner than it needs it. So opening succeeds, and the first
    // statement fails, even if it is only prepared.
    SqliteDb notes(u"C:\\notes.txt", nullptr);
    EXPECT_EQ(CodeOf([&] { notes.Exec("create table a(v);"); }), SQLITE_NOTADB);
    EXPECT_EQ(CodeOf([&] { notes.Prepare("select 1 from sqlite_master"); }), SQLITE_NOTADB);
  }
  EXPECT_EQ(windows::ReadWholeFile(u"C:\\notes.txt"), text);
}

// Users may add files beside a database. A journal holds pages to be written back, and can name a
// file to be deleted.
TEST_F(SqliteTest, NothingIsDoneThatAJournalBesideTheFileAsksFor) {
  db.Exec("create table a(v); insert into a values ('old');");
  const std::string file = windows::NativePath(u"C:\\test.db"), journal = file + "-journal";
  sqlite3* other = nullptr;
  sqlite3_open(file.c_str(), &other);
  // With synchronous=off SQLite writes a complete journal header at once, not only at a sync, so
  // the copy is a journal that asks for a rollback to 'old'. It is made while the transaction is
  // open, as closing rolls back and deletes the journal.
  sqlite3_exec(other, "pragma synchronous=off; begin; update a set v='x'", nullptr, nullptr,
               nullptr);
  std::filesystem::copy(journal, journal + ".copy");
  sqlite3_close(other);
  db.Exec("update a set v='new'");
  db.Close();
  // The journal now lies there as after a crash. Plain SQLite would roll back to 'old', but Access
  // says that no file with such a name exists.
  std::filesystem::rename(journal + ".copy", journal);
  SqliteDb opened(u"C:\\test.db", nullptr);
  EXPECT_EQ(opened.Prepare("select v from a").Step().GetColumnText16(0), u"new");
  // Writing needs a journal of its own. Open gives that one no name, and Delete skips names like
  // this, so the foreign file is neither overwritten nor removed.
  opened.Exec("insert into a values ('newer')");
  EXPECT_TRUE(std::filesystem::exists(journal));
}

// Nor may somebody change by a log what he may not change himself. Where others read along, whoever
// opens the file has seen to that: there may be no rights to tell by.
TEST_F(SqliteTest, NothingIsTakenFromALogThatSomebodyElseHasMade) {
  db.Exec("pragma journal_mode=wal; create table a(v); insert into a values ('old');");
  const std::string file = windows::NativePath(u"C:\\test.db"), log = file + "-wal";
  // The checkpoint brings 'old' into the file, so 'forged' stands in the log alone when that is
  // copied.
  db.Exec("pragma wal_checkpoint; update a set v='forged'");
  std::filesystem::copy(log, log + ".copy");
  db.Exec("update a set v='new'");
  // Closing the last connection writes the log into the file and deletes it. The file copied next
  // holds 'new', and only the copied log can bring back 'forged'.
  db.Close();
  std::filesystem::copy(file, file + ".copy");
  const auto read = [&](std::u16string_view owner, const char* pragma) {
    using enum std::filesystem::copy_options;
    // The run before may have written 'forged' into the database when it closed. Its log has to be
    // gone by now, as the second copy does not overwrite and would throw.
    std::filesystem::copy(file + ".copy", file, overwrite_existing);
    std::filesystem::copy(log + ".copy", log);
    windows::SetFileOwner(u"C:\\test.db-wal", *windows::ConvertStringSidToSid(owner));
    SqliteDb opened(u"C:\\test.db", nullptr);
    // Has to come before the first read, which opens the log: a foreign log is removed only if the
    // database is locked exclusively at that moment.
    opened.Exec(pragma);
    return opened.Prepare("select v from a").Step().GetColumnText16(0);
  };
  EXPECT_EQ(read(u"S-1-5-21-1", "pragma locking_mode=exclusive"), u"new");
  EXPECT_EQ(read(windows::kLocalSystem, "pragma locking_mode=exclusive"), u"forged");
  EXPECT_EQ(read(windows::kEveryone, "pragma locking_mode=normal"), u"forged");
}

// Without a right to write the same error comes from a sound file.
TEST_F(SqliteTest, OnlyALaterFormatMakesAReadOnlyFileADamagedOne) {
  db.Exec("create table a(v); pragma query_only=on;");
  const auto write = [this] { db.Exec("insert into a values (1);"); };
  EXPECT_EQ(CodeOf(write), SQLITE_READONLY);
  std::fstream file(windows::NativePath(u"C:\\test.db"));
  // This byte of the header is the version needed for writing. SQLite knows 1 and 2 and treats a
  // file with a higher one as read-only. The connection and its query_only stay as they were, so
  // the byte alone changes the code.
  file.seekp(18);
  file.put(3);
  file.close();
  EXPECT_EQ(CodeOf(write), SQLITE_NOTADB);
}

// Each call has to throw before it reaches SQLite, which must not get a closed handle. The
// fixture's destructor then meets a database that is closed already.
TEST_F(SqliteTest, AClosedConnectionRefusesEverything) {
  db.Close();
  EXPECT_EQ(LogicErrorOf([&] { db.Exec(""); }), "database already closed");
  EXPECT_EQ(LogicErrorOf([&] { db.GetErrorMessage(); }), "database already closed");
  EXPECT_EQ(LogicErrorOf([&] { db.GetLastInsertRowId(); }), "database already closed");
  EXPECT_EQ(LogicErrorOf([&] { db.Prepare(""); }), "already closed");
  EXPECT_EQ(LogicErrorOf([&] { db.GetChanges(); }), "already closed");
}

TEST_F(SqliteTest, ValuesComeBackAsTheyWereBound) {
  Statement row = db.Prepare("select ?, ?, ?, ?, ?, typeof(?), typeof(?), typeof(?);");
  const qon::Blob blob = {0, 1, 255};
  // Each Bind fills the next parameter from the left. The uint32 has to come back as 4294967295,
  // not as -1.
  row.Bind(~std::uint32_t{0}).Bind(std::uint64_t{INT64_MAX}).Bind(-1).Bind(blob);
  // 2^63 is one more than an int64 holds. The failed call uses up no parameter: the text bound
  // next still lands in the fifth, which is column 4.
  EXPECT_EQ(LogicErrorOf([&] { row.Bind(std::uint64_t{1} << 63); }), "int64 overflow");
  // A default string view points nowhere, and SQLite binds null for a null pointer. The wrapper
  // has to keep it a text, as typeof shows below.
  row.Bind(u"𝄞𝄞").Bind(std::u16string_view()).Bind(qon::Blob()).Bind(std::optional<int>());
  EXPECT_EQ(CodeOf([&] { row.Bind(1); }), SQLITE_RANGE);

  EXPECT_EQ(row.StepResult(), 5);
  ASSERT_TRUE(row.Step().HasRow());
  EXPECT_EQ(row.GetInt64(0), 4294967295);
  EXPECT_EQ(row.GetInt64(1), INT64_MAX);
  EXPECT_EQ(row.GetInt64(2), -1);
  EXPECT_EQ(row.GetBlob(3), blob);
  EXPECT_EQ(row.GetColumnText16(4), u"𝄞𝄞");
  EXPECT_EQ(row.GetColumnText16(5), u"text");
  EXPECT_EQ(row.GetColumnText16(6), u"blob");
  EXPECT_EQ(row.GetColumnText16(7), u"null");
  EXPECT_FALSE(row.Step().HasRow());
}

// A statement that comes again must not remember its last values, and may be in use twice at once.
TEST_F(SqliteTest, ReusedStatementsStartAnew) {
  const std::string query = "select ? is null;";
  db.Prepare(query).Bind(1).Step();
  Statement outer = db.Prepare(query);
  EXPECT_EQ(outer.Step().GetInt64(0), 1);
  // The outer statement still stands on its row. If both shared one SQLite statement, the 1 bound
  // here could not leave the outer result as it is.
  Statement inner = db.Prepare(query);
  EXPECT_EQ(inner.Bind(1).Step().GetInt64(0), 0);
  EXPECT_EQ(outer.GetInt64(0), 1);
}

TEST_F(SqliteTest, PragmasWorkEachTime) {
  for (const char16_t* expected : {u"1", u"0", u"1"}) {
    db.Prepare(expected == std::u16string(u"1") ? "pragma foreign_keys=on"
                                                : "pragma foreign_keys=off")
        .Step();
    EXPECT_EQ(Text("pragma foreign_keys"), expected);
  }
}

struct Entry {
  // Only a view: whoever makes an entry keeps the bytes alive.
  std::span<const std::uint8_t> key;
  qon::Blob value;
  std::uint64_t time = 0;
};

struct TableSchemaTest : SqliteTest {
  TableSchemaTest() {
    // An insert names no columns, so its values have to come in the order in which these are
    // added.
    schema.AddColumn("key", &Entry::key).AddColumn("value", &Entry::value);
    schema.AddColumn("insertionTime", &Entry::time)
        .SetKeyColumn("key")
        .SetTimeColumn("insertionTime");
    schema.CreateTables(db);
    tracer->Clear();
  }
  void Insert(std::uint8_t key, std::uint64_t time) {
    // Insert(2, 20) stores the key 02 with the value 02 02. The view points to the parameter,
    // which lives until the insert is done.
    schema.InsertRecord(db, {{&key, 1}, {key, key}, time}, InsertConflict::Replace);
  }

  TableSchema<Entry> schema{"Data"};
};

// The file keeps these texts.
TEST_F(TableSchemaTest, CreatesItsTableAndIndex) {
  EXPECT_EQ(Text("select sql from sqlite_master where type='table'"),
            u"CREATE TABLE \"Data\" (\"key\" blob not null,\"value\" blob not null,"
            u"\"insertionTime\" integer not null)");
  EXPECT_EQ(Text("select sql from sqlite_master where name='key_index'"),
            u"CREATE UNIQUE INDEX \"key_index\" on \"Data\"(\"key\")");
}

TEST_F(TableSchemaTest, FindsReplacesAndDeletesByKey) {
  Insert(1, 10);
  Insert(2, 20);
  // The value is the same as in the first row with this key, so only the time, 30 and not 10,
  // shows that the row was replaced.
  Insert(1, 30);
  const auto found = schema.SelectByKey(db, qon::Blob{1});
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].value, (qon::Blob{1, 1}));
  EXPECT_EQ(found[0].time, 30u);

  schema.DeleteByKey(db, qon::Blob{1});
  EXPECT_EQ(db.GetChanges(), 1);
  EXPECT_TRUE(schema.SelectByKey(db, qon::Blob{1}).empty());
  EXPECT_EQ(schema.CountRows(db), 1u);
}

TEST(InsertText, HasNoClauseForAnUnknownConflict) {
  // The position is the number of the conflict: 3 gives " or replace", while 0, 6 and 7 give a
  // plain insert.
  const char* clauses[] = {"",         " or rollback", " or abort", " or replace",
                           " or fail", " or ignore",   "",          ""};
  for (std::uint32_t conflict = 0; conflict < std::size(clauses); ++conflict) {
    EXPECT_EQ(InsertText("Data", 2, static_cast<InsertConflict>(conflict)),
              std::string("insert") + clauses[conflict] + " into \"Data\" values (?,?);");
  }
}

TEST_F(TableSchemaTest, ConditionsOfAnUnknownTypeAreRefused) {
  Insert(1, 10);
  const auto count = [this](ConditionType type) {
    // The only row has the time 10, and 10 is bound, so of the four comparisons just Equal finds
    // it.
    Statement rows = db.Prepare(SelectText("Data", {"key"}, {{"insertionTime", type}}));
    return rows.Bind(10).Step().HasRow();
  };
  EXPECT_TRUE(count(ConditionType::Equal));
  EXPECT_FALSE(count(ConditionType::NotEqual));
  EXPECT_FALSE(count(ConditionType::Less));
  EXPECT_FALSE(count(ConditionType::Greater));
  SetModuleTracer(tracer);
  EXPECT_EQ(CodeOf([&] { count(static_cast<ConditionType>(4)); }), SQLITE_ERROR);
  SetModuleTracer(nullptr);
  EXPECT_TRUE(tracer->Text().ends_with("300 Unsupported condition type: 4\n")) << tracer->Text();
}

TEST_F(TableSchemaTest, LimitsRemoveTheOldestFirst) {
  const auto left = [&](std::optional<std::uint32_t> count,
                        std::optional<std::uint64_t> threshold) {
    db.Exec("delete from Data");
    for (std::uint8_t i = 1; i <= 5; ++i) Insert(i, 10 * i);
    tracer->Clear();
    schema.DeleteByLimits(db, count, threshold);
    return Text("select group_concat(hex(key), '') from Data");
  };
  EXPECT_EQ(left({}, {}), u"0102030405");
  EXPECT_EQ(tracer->Lines().size(), 1u);  // only the query above
  EXPECT_EQ(left({}, 30), u"030405");
  // The count says how many rows go in all, not how many stay. The threshold takes 10 and 20, as
  // 30 itself is not too old, and the count of 3 takes one more, the oldest left.
  EXPECT_EQ(left(3, 30), u"0405");  // the two that were too old count
  EXPECT_EQ(left(2, 30), u"030405");
  // An aggregate gives a row even for an empty table, so this is not "<no row>".
  EXPECT_EQ(left(1000, {}), u"");
}

}  // namespace
}  // namespace bl::sqlite_wrappers
