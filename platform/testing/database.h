// What another program reads in a SQLite file. A user's program runs as another user of this
// machine where the test may start one, and finds the rights that the files' lists give users.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

namespace fake {

// Columns are separated by a bar, rows by a blank. The error's text when the statement fails.
std::string QueryDatabase(std::u16string_view path, const std::string& sql);
// The same by a user's program.
std::string QueryDatabaseAsUser(std::u16string_view path, const std::string& sql);

// A user's program that opens, reads and closes a database all the time.
class DatabaseReader {
 public:
  DatabaseReader(std::u16string_view path, const std::string& sql);
  ~DatabaseReader();
  DatabaseReader(const DatabaseReader&) = delete;

 private:
  const pid_t m_process;
};

// One that keeps it open.
class DatabaseUser {
 public:
  explicit DatabaseUser(std::u16string_view path);
  ~DatabaseUser();
  DatabaseUser(const DatabaseUser&) = delete;

  // As above.
  std::string Query(const std::string& sql) const;

 private:
  const std::u16string m_path;
  pid_t m_process;
  int m_talk;
};

}  // namespace fake
