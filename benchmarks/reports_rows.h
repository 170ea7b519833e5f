// Mixed reports, and their rows written with bare calls and statements that are prepared once.
#pragma once

#include <sqlite3.h>

#include "platform/windows/path.h"
#include "reporting/model/records/antimalware.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/updater.h"
#include "wud_platform/bl/interfaces/reports_writer.h"

namespace bl::reporting {

// Provides one mixed load in two forms: typed event records handed to a callback, and rows written
// straight through SQLite. Both pick the kind from a number modulo three, so event i and row i are
// of the same kind. The writer opens its database and prepares its four inserts when it is built.
// A batch then only binds, steps and resets them inside one transaction, writing a base row first
// and after it a detail row that carries the base row's id.
inline const ReportTaskInfo kTask{u"Scan_My_Computer$1", u"ods", 7};

struct Events {
  Events() {
    infected.object = qon::anyptr_t(
        OnDemandScanObject{ODSObjectTypeEnum::File, u"C:\\Users\\somebody\\Downloads\\setup.exe"});
    infected.detectName = u"Test.File.Infected";
    attack.attackerIP = "192.168.0.1";
    attack.attackDescription = u"Test.Attack";
    download.url = u"http://updates.example.com/bases/base001.dat";
  }
  template <class Use>
  void ForOne(int number, Use use) const {
    // 0, 1 and 2 give the infected object, the attack and the download, and 3 starts over. A
    // negative number that three does not divide falls to the default, since -1 % 3 is -1.
    switch (number % 3) {
      case 0:
        return use(infected);
      case 1:
        return use(attack);
      default:
        return use(download);
    }
  }

  InfectedObjectFoundEvent infected;
  NetworkAttackEvent attack;
  UpdaterFileDownloadedEvent download;
};

class BareInsert {
 public:
  BareInsert(sqlite3* db, const char* sql) {
    sqlite3_prepare_v2(db, sql, -1, &m_statement, nullptr);
  }
  // A statement has to be finalized before its connection is closed, or sqlite3_close refuses with
  // SQLITE_BUSY.
  ~BareInsert() { sqlite3_finalize(m_statement); }
  // A copy would finalize the same statement a second time.
  BareInsert(const BareInsert&) = delete;

  template <class... Values>
  void operator()(const Values&... values) {
    // Parameters of SQLite count from 1. The fold over the comma runs from left to right, so the
    // first value gets index 1, the second index 2.
    int index = 0;
    (Bind(++index, values), ...);
    sqlite3_step(m_statement);
    // Without the reset the next call could not bind, as SQLite rejects new values for a statement
    // that has been stepped.
    sqlite3_reset(m_statement);
  }

 private:
  // Takes plain int arguments too. A literal 0 arrives here and not at the text overload, because
  // as a forwarded value it is no null pointer constant any more.
  void Bind(int index, std::int64_t value) { sqlite3_bind_int64(m_statement, index, value); }
  void Bind(int index, std::nullptr_t) { sqlite3_bind_null(m_statement, index); }
  void Bind(int index, const char* text) {
    // SQLITE_STATIC makes SQLite keep the pointer without copying the text, so the text must live
    // until the step is done. The literals in WriteBatch do.
    sqlite3_bind_text(m_statement, index, text, -1, SQLITE_STATIC);
  }

  sqlite3_stmt* m_statement = nullptr;
};

// Writes to a database that has the reports' tables.
class BareWriter {
 public:
  explicit BareWriter(std::u16string_view path) : m_db(path) {}

  void Exec(const char* sql) { sqlite3_exec(m_db.handle, sql, nullptr, nullptr, nullptr); }

  void WriteBatch(int events) {
    // One transaction spans the batch, so the commit is paid once: 300 events make 600 inserts and
    // a single commit.
    Exec("begin transaction;");
    for (int i = 0; i < events; ++i) {
      m_base(nullptr, i % 3 == 0 ? 44 : i % 3 == 1 ? 1 : 7, 2, 130701927020000000);
      // Read before the detail row goes in, because that insert can replace the connection's last
      // rowid.
      const std::int64_t id = sqlite3_last_insert_rowid(m_db.handle);
      switch (i % 3) {
        case 0:
          m_infected(id, 0, "C:\\Users\\somebody\\Downloads\\setup.exe", "Test.File.Infected", 0, 0,
                     0, 0, 7);
          break;
        case 1:
          m_attack(id, "192.168.0.1", nullptr, "Test.Attack", 0, 0);
          break;
        default:
          m_download(id, "http://updates.example.com/bases/base001.dat", 0, 7);
      }
    }
    Exec("commit transaction;");
  }

 private:
  struct Database {
    explicit Database(std::u16string_view path) {
      sqlite3_open(windows::NativePath(path).c_str(), &handle);
      sqlite3_exec(
          handle,
          "PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON; PRAGMA journal_mode = WAL;"
          "PRAGMA journal_size_limit = 0; PRAGMA temp_store = MEMORY;",
          nullptr, nullptr, nullptr);
    }
    ~Database() { sqlite3_close(handle); }
    sqlite3* handle = nullptr;
  };

  // Stands before the statements: members are built in this order and destroyed in reverse, so the
  // database is open when they are prepared and closed after they are finalized.
  Database m_db;
  BareInsert m_base{m_db.handle, "insert into TaskEvent values (?,?,?,?)"};
  BareInsert m_infected{m_db.handle,
                        "insert into ODSInfectedObjectFoundEvent values (?,?,?,?,?,?,?,?,?)"};
  BareInsert m_attack{m_db.handle, "insert into NetworkAttackEvent values (?,?,?,?,?,?)"};
  BareInsert m_download{m_db.handle, "insert into UpdaterFileDownloadedEvent values (?,?,?,?)"};
};

}  // namespace bl::reporting
