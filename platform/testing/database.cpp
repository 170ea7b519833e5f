#include "database.h"

#include <signal.h>
#include <sqlite3.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/windows/path.h"

namespace fake {

std::string QueryDatabase(std::u16string_view path, const std::string& sql) {
  const auto addRow = [](void* text, int count, char** values, char**) {
    auto& rows = *static_cast<std::string*>(text);
    for (int i = 0; i < count; ++i) {
      if (!rows.empty()) rows += i == 0 ? ' ' : '|';
      rows += values[i] ? values[i] : "NULL";
    }
    return 0;
  };
  sqlite3* db = nullptr;
  std::string text;
  char* error = nullptr;
  sqlite3_open_v2(windows::NativePath(path).c_str(), &db, SQLITE_OPEN_READWRITE, nullptr);
  sqlite3_busy_timeout(db, 10'000);  // the product may be at work in it
  sqlite3_exec(db, sql.c_str(), addRow, &text, &error);
  if (error) text = error;
  sqlite3_free(error);
  sqlite3_close(db);
  return text;
}

DatabaseReader::DatabaseReader(std::u16string_view path, const std::string& sql)
    : m_process(fork()) {
  if (m_process != 0) return;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  for (;;) QueryDatabase(path, sql);
}

DatabaseReader::~DatabaseReader() {
  kill(m_process, SIGKILL);
  waitpid(m_process, nullptr, 0);
}

}  // namespace fake
