// The power fails at any moment of a machine's life, again and again. The next start works, what
// was committed before is there, and the user is shown what he would be shown without it.
//
// Each life between two cuts is a process of its own, which ends with one of the records that the
// product traces.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>
#include <random>

#include "ferrin/src/bl_fe/testing/machine_life.h"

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
    if (++m_count == m_last) m_blow();
  }

 private:
  const int m_last;
  const std::function<void()> m_blow;
  std::atomic<int> m_count{0};
};

// To the end of the ninety days, or until the product has traced that many records.
void Live(const fake::DriveRoot& drives, int records) {
  MachineLife life(drives);
  life.product.Register<qon::ITracer>(qon::MakeObject<Fuse>(records, [&life] {
    life.Save();
    kill(getpid(), SIGKILL);
  }));
  life.Start();
  for (int days = 1; !life.IsOver(); ++days) {
    const Days& today = life.Today();
    life.LiveADay();
    const std::string picture = life.Picture();
    // What the power has interrupted may take until the next day, and a new version whose
    // installation it has cut off is left to the user.
    if (days > 1 && !today.world.hasNewVersion && picture != today.picture) {
      throw std::runtime_error("day " + std::to_string(life.Day()) + ": " + picture);
    }
  }
  life.Stop();
}

enum class End { kOfPower, kOfLife, kByFailure };

End LiveOnce(const fake::DriveRoot& drives, int records) {
  const pid_t process = fork();
  if (process == 0) {
    setpgid(0, 0);
    try {
      Live(drives, records);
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

TEST(PowerCuts, LoseNothingInNinetyDays) {
  // A life has about a million records: five hundred cuts, or ten.
  const int longest = std::getenv("SLOW_TESTS") ? 4'000 : 200'000;
  std::mt19937 random(1 + ::testing::UnitTest::GetInstance()->random_seed());
  fake::DriveRoot drives;
  fake::InstallProduct(drives);
  End end = End::kOfPower;
  while (end == End::kOfPower) end = LiveOnce(drives, 1 + static_cast<int>(random() % longest));
  EXPECT_EQ(end, End::kOfLife);
}

}  // namespace
}  // namespace bl
