#include "database.h"

#include <signal.h>
#include <sqlite3.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>

#include "platform/windows/path.h"

namespace fake {

namespace {

std::string Query(const std::string& file, const std::string& sql) {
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
  sqlite3_open_v2(file.c_str(), &db, SQLITE_OPEN_READWRITE | SQLITE_OPEN_URI, nullptr);
  sqlite3_busy_timeout(db, 10'000);  // the product may be at work in it
  sqlite3_exec(db, sql.c_str(), addRow, &text, &error);
  if (error) text = error;
  sqlite3_free(error);
  sqlite3_close(db);
  return text;
}

// Users may only read the index of a log.
std::string NameForUser(std::u16string_view path) {
  return "file:" + windows::NativePath(path) + "?readonly_shm=1";
}

}  // namespace

std::string QueryDatabase(std::u16string_view path, const std::string& sql) {
  return Query(windows::NativePath(path), sql);
}
std::string QueryDatabaseAsUser(std::u16string_view path, const std::string& sql) {
  return Query(NameForUser(path), sql);
}

DatabaseReader::DatabaseReader(std::u16string_view path, const std::string& sql)
    : m_process(fork()) {
  if (m_process != 0) return;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  for (;;) QueryDatabaseAsUser(path, sql);
}

DatabaseReader::~DatabaseReader() {
  kill(m_process, SIGKILL);
  waitpid(m_process, nullptr, 0);
}

DatabaseUser::DatabaseUser(std::u16string_view path) {
  const std::string file = NameForUser(path);
  int ends[2];
  socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
  m_process = fork();
  if (m_process == 0) {
    for (int standard = 0; standard < 3; ++standard) dup2(ends[1], standard);
    execlp("stdbuf", "stdbuf", "-oL", "sqlite3", file.c_str(), nullptr);
    _exit(1);
  }
  close(ends[1]);
  m_talk = ends[0];
}

DatabaseUser::~DatabaseUser() {
  close(m_talk);  // it ends with its input
  waitpid(m_process, nullptr, 0);
}

std::string DatabaseUser::Query(const std::string& sql) const {
  const std::string request = ".timeout 10000\n" + sql + ";\n.print .\n";
  std::string answer = "\n";
  if (write(m_talk, request.data(), request.size()) < 0) return "gone";
  for (char next = 0; !answer.ends_with("\n.\n"); answer += next) {
    if (read(m_talk, &next, 1) != 1) return "gone";
  }
  answer = answer.substr(1, std::max<std::size_t>(answer.size(), 4) - 4);
  std::replace(answer.begin(), answer.end(), '\n', ' ');
  return answer;
}

}  // namespace fake
