/*
 * Runs a life in a forked process that kills itself at a chosen trace record; the parent then
 * reads from the wait status how it ended. Fuse counts the records, and at the last one the host's
 * memory is saved before SIGKILL, which runs no destructors or handlers.
 */
#include "ferrin/src/bl_fe/testing/power_cut.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>

#include "platform/testing/full_disk.h"

namespace bl {
namespace {

// Blows with the record of that number.
class Fuse final : public qon::Object<qon::ITracer> {
 public:
  Fuse(int last, std::function<void()> blow) : m_last(last), m_blow(std::move(blow)) {}

  qon::result_t GetRecordMemory(std::uint32_t, char** buffer, std::uint32_t size) override {
    thread_local std::string record;
    record.resize(size);
    *buffer = record.data();
    return qon::sOk;
  }
  void Commit(char*, std::uint32_t) override {
    // The first record is number 1. The atomic increment lets only one of several tracing threads
    // see m_last.
    if (++m_count == m_last) m_blow();
  }

 private:
  const int m_last;
  const std::function<void()> m_blow;
  std::atomic<int> m_count{0};
};

// The product's disk may be full, or become so at this moment.
bool Save(const MachineLife& life) {
  const fake::FullDisk hasRoom(RLIM_INFINITY);
  try {
    life.Save();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

End LiveOnce(const std::function<void()>& life) {
  const pid_t process = fork();
  if (process == 0) {
    // A group of its own lets the parent kill whatever the life has started without hitting the
    // test itself.
    setpgid(0, 0);
    try {
      life();
      // Leaves without the exit handlers and static destructors inherited from the test.
      _exit(0);
    } catch (const std::exception& error) {
      std::cerr << error.what() << std::endl;
    }
    _exit(1);
  }
  int status = 0;
  waitpid(process, &status, 0);
  kill(-process, SIGKILL);  // the setup program of a new version may still run
  if (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL) return End::kOfPower;
  return WIFEXITED(status) && WEXITSTATUS(status) == 0 ? End::kOfLife : End::kByFailure;
}

void CutPowerAfter(int records, MachineLife& life) {
  life.product.Register<qon::ITracer>(qon::MakeObject<Fuse>(records, [&life] {
    while (!Save(life)) {
    }
    kill(getpid(), SIGKILL);
  }));
}

}  // namespace bl
