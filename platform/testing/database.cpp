/*
 * Runs SQL on a database for a test, in this process or in a child that acts as an ordinary user.
 * For the child, ShowRights first turns the Windows rights on the files into Unix modes, and
 * BecomeNobody then gives up root. DatabaseReader queries over and over until it is destroyed,
 * while DatabaseUser keeps a sqlite3 shell and talks to it over a socket pair. Without root, modes
 * and user stay as they are.
 */
#include "database.h"

#include <grp.h>
#include <signal.h>
#include <sqlite3.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "platform/windows/file_security.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"

namespace fake {

namespace {

// Puts blanks between rows and bars between columns: (1, NULL) and (2, x) give "1|NULL 2|x". An
// error message replaces the rows.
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
  // Without the create flag a missing file is not made. The URI flag is for the names from
  // NameForUser.
  sqlite3_open_v2(file.c_str(), &db, SQLITE_OPEN_READWRITE | SQLITE_OPEN_URI, nullptr);
  sqlite3_busy_timeout(db, 10'000);  // the product may be at work in it
  sqlite3_exec(db, sql.c_str(), addRow, &text, &error);
  if (error) text = error;
  sqlite3_free(error);
  sqlite3_close(db);
  return text;
}

constexpr uid_t kNobody = 65534;

bool MayBeOthers() { return geteuid() == 0; }

void BecomeNobody() {
  // The groups have to go first, since after setuid the process may no longer change them.
  if (MayBeOthers() && (setgroups(0, nullptr) || setgid(kNobody) || setuid(kNobody))) _exit(1);
}

// SQLite opens files by itself: what the lists of a database, the files beside it and their folder
// allow a user has to stand in their modes. What he has made is his, until it is taken from him.
void ShowRights(std::u16string_view path) {
  if (!MayBeOthers()) return;
  namespace fs = std::filesystem;
  const windows::Token user{*windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1010")};
  const fs::path folder = fs::path(windows::NativePath(path)).parent_path();
  std::error_code error;  // it may not be there yet
  for (fs::path above = folder; above.has_relative_path(); above = above.parent_path()) {
    // A user needs the execute right on each folder above to reach the files.
    fs::permissions(above, fs::perms::others_exec, fs::perm_options::add, error);
  }
  std::vector<fs::path> entries{folder};
  for (const auto& entry : fs::directory_iterator(folder, error)) entries.push_back(entry);
  for (const fs::path& entry : entries) {
    struct stat status;
    if (stat(entry.c_str(), &status) != 0) continue;  // it is gone again
    const std::u16string name = windows::WindowsPath(entry.string());
    windows::Sid owner;
    if (status.st_uid == kNobody && getxattr(entry.c_str(), "user.owner", nullptr, 0) < 0) {
      windows::SetFileOwner(name, user.user);
    }
    windows::GetFileOwner(name, owner);
    // Until RevertToSelf, the two checks answer for this user instead of the test.
    windows::ImpersonateLoggedOnUser(user);
    const mode_t rights = (windows::MayRead(entry) ? 4 : 0) | (windows::MayChange(entry) ? 2 : 0);
    windows::RevertToSelf();
    if (chown(entry.c_str(), owner == user.user ? kNobody : 0, 0) != 0) continue;
    // Replaces read and write for group and others, and keeps the rest: 0666 with only reading
    // allowed becomes 0644.
    chmod(entry.c_str(), (status.st_mode & ~0066u) | rights | rights << 3);
  }
}

// Who may not be another user leaves the index of the log alone, as the other one has to.
std::string NameForUser(std::u16string_view path) {
  const std::string file = windows::NativePath(path);
  return MayBeOthers() ? file : "file:" + file + "?readonly_shm=1";
}

}  // namespace

std::string QueryDatabase(std::u16string_view path, const std::string& sql) {
  return Query(windows::NativePath(path), sql);
}
std::string QueryDatabaseAsUser(std::u16string_view path, const std::string& sql) {
  return DatabaseUser(path).Query(sql);
}

// ShowRights runs before the fork, in the parent, which still may change modes. The child never
// leaves this constructor.
DatabaseReader::DatabaseReader(std::u16string_view path, const std::string& sql)
    : m_process((ShowRights(path), fork())) {
  if (m_process != 0) return;
  BecomeNobody();
  // Ends the child if the test dies. It has to follow BecomeNobody, because a change of user
  // clears this setting.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  for (;;) Query(NameForUser(path), sql);
}

DatabaseReader::~DatabaseReader() {
  kill(m_process, SIGKILL);
  waitpid(m_process, nullptr, 0);
}

DatabaseUser::DatabaseUser(std::u16string_view path) : m_path(path) {
  ShowRights(path);
  const std::string file = NameForUser(path);
  int ends[2];
  // Close-on-exec keeps the parent's end out of the shell, which would otherwise never see its
  // input end. The copies that dup2 makes stay open.
  socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
  m_process = fork();
  if (m_process == 0) {
    // Standard error goes to the socket too, so the shell's error messages become part of the
    // answer.
    for (int standard = 0; standard < 3; ++standard) dup2(ends[1], standard);
    BecomeNobody();
    // Into a socket the shell would buffer whole blocks, and Query would wait for an end mark
    // still in the buffer; stdbuf makes it write line by line.
    execlp("stdbuf", "stdbuf", "-oL", "sqlite3", file.c_str(), nullptr);
    _exit(1);
  }
  // With this copy closed, a read fails once the shell is gone, and Query can say so.
  close(ends[1]);
  m_talk = ends[0];
}

DatabaseUser::~DatabaseUser() {
  close(m_talk);  // it ends with its input
  waitpid(m_process, nullptr, 0);
}

std::string DatabaseUser::Query(const std::string& sql) const {
  // Repeated for each query, as files beside the database may have come or changed since.
  ShowRights(m_path);
  const std::string request = ".timeout 10000\n" + sql + ";\n.print .\n";
  // The leading line break lets the end mark match even if the shell prints nothing else.
  std::string answer = "\n";
  if (write(m_talk, request.data(), request.size()) < 0) return "gone";
  for (char next = 0; !answer.ends_with("\n.\n"); answer += next) {
    if (read(m_talk, &next, 1) != 1) return "gone";
  }
  // Cuts off the leading break and the end mark: "\n1\n2\n.\n" leaves "1\n2", which becomes "1 2".
  // With no rows the length is 3, and the maximum keeps the subtraction from wrapping.
  answer = answer.substr(1, std::max<std::size_t>(answer.size(), 4) - 4);
  std::replace(answer.begin(), answer.end(), '\n', ' ');
  return answer;
}

}  // namespace fake
