#include "platform/windows/child_process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <utility>
#include <vector>

#include "platform/windows/last_error.h"
#include "platform/windows/path.h"
#include "qon/utf.h"

namespace windows {
namespace {

// Backslashes are ordinary, but before a double quote two of them stand for one. A line that begins
// with a blank leaves out the program's name.
std::vector<std::string> SplitCommandLine(const std::string& line) {
  std::vector<std::string> arguments;
  if (line.starts_with(' ')) arguments.emplace_back();
  std::size_t i = 0;
  while ((i = line.find_first_not_of(" \t", i)) != line.npos) {
    std::string argument;
    bool isQuoted = false;
    for (; i < line.size() && (isQuoted || (line[i] != ' ' && line[i] != '\t')); ++i) {
      std::size_t slashes = 0;
      while (i < line.size() && line[i] == '\\') ++slashes, ++i;
      if (i < line.size() && line[i] == '"') {
        argument.append(slashes / 2, '\\');
        slashes % 2 ? void(argument += '"') : void(isQuoted = !isQuoted);
      } else {
        argument.append(slashes, '\\');
        if (i < line.size() && (isQuoted || (line[i] != ' ' && line[i] != '\t'))) {
          argument += line[i];
        } else {
          --i;
        }
      }
    }
    arguments.push_back(std::move(argument));
  }
  return arguments;
}

std::vector<std::string> MakeEnvironment(const std::map<std::u16string, std::u16string>& own) {
  std::vector<std::string> environment;
  for (const auto& [name, value] : own) {
    environment.push_back(qon::ToUtf8(name) + '=' + qon::ToUtf8(value));
  }
  for (char** variable = environ; *variable; ++variable) {
    const std::string_view text(*variable);
    const std::string_view name = text.substr(0, text.find('='));
    if (!own.contains(qon::FromUtf8(name))) environment.emplace_back(text);
  }
  return environment;
}

std::vector<char*> Pointers(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

// Where the module believes to run, files need no permission for that.
bool MakeExecutable(const std::string& path) {
  struct stat file {};
  if (::stat(path.c_str(), &file) != 0) return FailWithErrno(errno);
  if (!S_ISREG(file.st_mode)) return Fail(ERROR_ACCESS_DENIED);
  if (!(file.st_mode & S_IXUSR)) ::chmod(path.c_str(), file.st_mode | S_IXUSR);
  return true;
}

// Closes what it was given.
class Descriptor {
 public:
  explicit Descriptor(int number = -1) : m_number(number) {}
  ~Descriptor() { Close(); }
  Descriptor(const Descriptor&) = delete;

  void Set(int number) { m_number = number; }
  int Get() const { return m_number; }
  int Release() { return std::exchange(m_number, -1); }
  void Close() {
    if (m_number >= 0) ::close(Release());
  }

 private:
  int m_number;
};

struct PipeEnds {
  bool Open() {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return false;
    input.Set(ends[0]);
    output.Set(ends[1]);
    return true;
  }
  Descriptor input, output;
};

// Between fork and exec only calls that need no lock are allowed. A script has no image: its reader
// opens it by its name.
[[noreturn]] void RunChild(int image, const char* path, char** arguments, char** environment,
                           int input, int gate) {
  char go = 0;
  if (::read(gate, &go, 1) != 1) ::_exit(127);
  if (input >= 0) ::dup2(input, 0);
  sigset_t none;
  ::sigemptyset(&none);
  ::sigprocmask(SIG_SETMASK, &none, nullptr);
  ::syscall(SYS_execveat, image, "", arguments, environment, AT_EMPTY_PATH);
  if (errno == ENOENT) ::execve(path, arguments, environment);
  ::_exit(127);
}

// Among the events of a queue, which are process ids otherwise.
constexpr std::uint64_t kCancelled = ~std::uint64_t{0};

}  // namespace

SuspendedProcess::~SuspendedProcess() {
  if (m_gate >= 0) ::close(m_gate);
}

bool SuspendedProcess::Create(const ProcessStart& start) {
  const std::string path = NativePath(start.path);
  if (path.empty() || !MakeExecutable(path)) return false;

  std::vector<std::string> arguments = SplitCommandLine(qon::ToUtf8(start.commandLine));
  std::vector<std::string> environment = MakeEnvironment(start.environment);
  const std::vector<char*> argv = Pointers(arguments), envp = Pointers(environment);
  // What runs is what is there now, as on Windows, whatever takes its place before Resume.
  const Descriptor image(::open(path.c_str(), O_PATH | O_CLOEXEC));
  PipeEnds gate, report;
  if (image.Get() < 0 || !gate.Open() || !report.Open()) return FailWithErrno(errno);
  // The program becomes nobody's child, so that nobody has to collect it.
  const pid_t middle = ::fork();
  if (middle == 0) {
    gate.output.Close();
    const pid_t child = ::fork();
    if (child == 0) {
      RunChild(image.Get(), path.c_str(), const_cast<char**>(argv.data()),
               const_cast<char**>(envp.data()), start.standardInput, gate.input.Get());
    }
    const bool told = ::write(report.output.Get(), &child, sizeof child) == sizeof child;
    ::_exit(told ? 0 : 1);
  }
  const int error = errno;
  report.output.Close();  // or the end of the one in the middle would not be seen
  m_gate = gate.output.Release();
  pid_t child = -1;
  if (middle > 0) {
    while (::read(report.input.Get(), &child, sizeof child) < 0 && errno == EINTR) {
    }
    ::waitpid(middle, nullptr, 0);
  }
  if (child <= 0) return FailWithErrno(middle < 0 ? error : EAGAIN);
  m_id = static_cast<std::uint32_t>(child);
  return true;
}

bool SuspendedProcess::Resume() {
  const int gate = std::exchange(m_gate, -1);
  if (gate < 0) return Fail(ERROR_INVALID_HANDLE);
  const bool isTold = ::write(gate, "!", 1) == 1;
  ::close(gate);
  return isTold || Fail(ERROR_INVALID_HANDLE);
}

ProcessEndWatch::ProcessEndWatch() : m_cancelEvent(::eventfd(0, EFD_CLOEXEC)) {}
ProcessEndWatch::~ProcessEndWatch() {
  if (m_process >= 0) ::close(m_process);
  if (m_cancelEvent >= 0) ::close(m_cancelEvent);
}

bool ProcessEndWatch::Open(std::uint32_t processId) {
  m_process = static_cast<int>(::syscall(SYS_pidfd_open, processId, 0));
  return m_process >= 0 || FailWithErrno(errno);
}

ProcessEndWatch::Result ProcessEndWatch::Wait() {
  pollfd waits[] = {{m_process, POLLIN, 0}, {m_cancelEvent, POLLIN, 0}};
  while (::poll(waits, 2, -1) < 0) {
    if (errno != EINTR) return kFailed;
  }
  return waits[1].revents ? kCancelled : kEnded;
}

void ProcessEndWatch::Cancel() {
  if (m_cancelEvent >= 0) ::eventfd_write(m_cancelEvent, 1);
}

ProcessEndQueue::ProcessEndQueue()
    : m_events(::epoll_create1(EPOLL_CLOEXEC)), m_cancelEvent(::eventfd(0, EFD_CLOEXEC)) {
  epoll_event event{.events = EPOLLIN, .data = {.u64 = kCancelled}};
  ::epoll_ctl(m_events, EPOLL_CTL_ADD, m_cancelEvent, &event);
}

ProcessEndQueue::~ProcessEndQueue() {
  for (const auto& [id, process] : m_processes) ::close(process);
  if (m_events >= 0) ::close(m_events);
  if (m_cancelEvent >= 0) ::close(m_cancelEvent);
}

bool ProcessEndQueue::Add(std::uint32_t processId) {
  std::scoped_lock lock(m_lock);
  if (m_processes.contains(processId)) return true;
  const int process = static_cast<int>(::syscall(SYS_pidfd_open, processId, 0));
  if (process < 0) return errno == ESRCH ? Fail(ERROR_INVALID_PARAMETER) : FailWithErrno(errno);
  epoll_event event{.events = EPOLLIN, .data = {.u64 = processId}};
  if (::epoll_ctl(m_events, EPOLL_CTL_ADD, process, &event) != 0) {
    const int error = errno;
    ::close(process);
    return FailWithErrno(error);
  }
  m_processes.emplace(processId, process);
  return true;
}

bool ProcessEndQueue::IsEmpty() {
  std::scoped_lock lock(m_lock);
  return m_processes.empty();
}

std::optional<std::uint32_t> ProcessEndQueue::Wait() {
  epoll_event event{};
  int count;
  while ((count = ::epoll_wait(m_events, &event, 1, -1)) < 0 && errno == EINTR) {
  }
  if (count != 1 || event.data.u64 == kCancelled) return std::nullopt;
  const auto processId = static_cast<std::uint32_t>(event.data.u64);
  std::scoped_lock lock(m_lock);
  const auto process = m_processes.extract(processId);
  if (process) ::close(process.mapped());
  return processId;
}

void ProcessEndQueue::Cancel() {
  if (m_cancelEvent >= 0) ::eventfd_write(m_cancelEvent, 1);
}

StartedProcess::~StartedProcess() {
  if (m_process >= 0) ::close(m_process);
}

bool StartedProcess::Create(const ProcessStart& start, std::u16string_view folder) {
  const std::string path = NativePath(start.path);
  if (path.empty() || !MakeExecutable(path)) return false;
  std::vector<std::string> arguments = SplitCommandLine(qon::ToUtf8(start.commandLine));
  std::vector<std::string> environment = MakeEnvironment(start.environment);

  posix_spawn_file_actions_t actions;
  ::posix_spawn_file_actions_init(&actions);
  if (!folder.empty()) {
    ::posix_spawn_file_actions_addchdir_np(&actions, NativePath(folder).c_str());
  }
  if (start.standardInput >= 0) {
    ::posix_spawn_file_actions_adddup2(&actions, start.standardInput, 0);
  }
  const int error = ::posix_spawn(&m_id, path.c_str(), &actions, nullptr,
                                  Pointers(arguments).data(), Pointers(environment).data());
  ::posix_spawn_file_actions_destroy(&actions);
  if (error != 0) return FailWithErrno(error);
  m_process = static_cast<int>(::syscall(SYS_pidfd_open, m_id, 0));
  return true;
}

WaitResult StartedProcess::Wait(std::uint32_t milliseconds) {
  pollfd process{m_process, POLLIN, 0};
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
  for (;;) {
    const auto rest = std::chrono::duration_cast<std::chrono::milliseconds>(
        end - std::chrono::steady_clock::now());
    const int timeout =
        milliseconds == kForever ? -1 : static_cast<int>(std::max<std::int64_t>(rest.count(), 0));
    const int count = m_process >= 0 ? ::poll(&process, 1, timeout) : -1;
    if (count > 0) return WaitResult::kSignalled;
    if (count == 0) return WaitResult::kTimeout;
    if (m_process < 0 || errno != EINTR) return Fail(ERROR_INVALID_HANDLE), WaitResult::kFailed;
  }
}

void StartedProcess::Terminate() {
  if (m_process >= 0) ::syscall(SYS_pidfd_send_signal, m_process, SIGKILL, nullptr, 0);
}

std::optional<std::uint32_t> StartedProcess::GetExitCode() {
  siginfo_t end{};
  if (m_id == 0 || ::waitid(P_PID, m_id, &end, WEXITED | WNOHANG) != 0) return std::nullopt;
  if (end.si_pid == 0 || end.si_code != CLD_EXITED) return std::nullopt;
  return end.si_status;
}

}  // namespace windows
