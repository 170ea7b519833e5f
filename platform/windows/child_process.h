// Programs that the module starts, and the end of those that others have started.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "platform/windows/wait.h"

namespace windows {

struct ProcessStart {
  std::u16string path;
  std::u16string commandLine;  // with the program's name; by the quoting rules of Windows
  std::map<std::u16string, std::u16string> environment;  // besides our own
  int standardInput = -1;                                // none while it is negative
};

// A program that waits for Resume before its first step. It goes on when this object ends; one that
// was never resumed ends, too.
class SuspendedProcess {
 public:
  SuspendedProcess() = default;
  ~SuspendedProcess();
  SuspendedProcess(const SuspendedProcess&) = delete;

  // False, with the last error set, for what is no program.
  bool Create(const ProcessStart& start);
  std::uint32_t Id() const { return m_id; }
  bool Resume();

 private:
  std::uint32_t m_id = 0;
  int m_gate = -1;
};

class ProcessEndWatch {
 public:
  enum Result { kEnded, kCancelled, kFailed };

  ProcessEndWatch();
  ~ProcessEndWatch();
  ProcessEndWatch(const ProcessEndWatch&) = delete;

  // False when there is no such process any more.
  bool Open(std::uint32_t processId);
  Result Wait();
  // For good, also from another thread.
  void Cancel();

 private:
  int m_process = -1;
  int m_cancelEvent = -1;
};

// The same for any number of programs, which may come while somebody waits.
class ProcessEndQueue {
 public:
  ProcessEndQueue();
  ~ProcessEndQueue();
  ProcessEndQueue(const ProcessEndQueue&) = delete;

  // One that is there already is added once. Fails with ERROR_INVALID_PARAMETER when there is no
  // such process any more.
  bool Add(std::uint32_t processId);
  bool IsEmpty();
  // The next one that has ended; nothing after Cancel.
  std::optional<std::uint32_t> Wait();
  // For good, also from another thread.
  void Cancel();

 private:
  int m_events = -1;
  int m_cancelEvent = -1;
  std::mutex m_lock;  // guards the next
  std::map<std::uint32_t, int> m_processes;
};

// A program that runs from its making on, and goes on when this object ends.
class StartedProcess final : public Waitable {
 public:
  StartedProcess() = default;
  ~StartedProcess();
  StartedProcess(const StartedProcess&) = delete;

  // In a folder of its own, or ours if that is empty. False, with the last error set, for what is
  // no program.
  bool Create(const ProcessStart& start, std::u16string_view folder);
  WaitResult Wait(std::uint32_t milliseconds) override;
  // Its end may take a moment.
  void Terminate();
  // Only once it has ended by itself.
  std::optional<std::uint32_t> GetExitCode();

 private:
  int m_id = 0;
  int m_process = -1;
};

}  // namespace windows
