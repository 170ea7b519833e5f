// The power fails at any moment of the product's work, again and again. The next start works, and
// what was committed before is there.
//
// Each life of the machine is a process of its own, which ends with one of the records that the
// product traces. What outlives it is on the disk, with a diary of what had been committed.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/windows/path.h"
#include "wud_platform/bl/interfaces/eula.h"

namespace bl {
namespace {

constexpr std::uint64_t kDay = 864'000'000'000;
constexpr int kNeverFails = 0;

struct Diary {
  bool isAgreed = false;
  int newestReport = 0;
};

// Ends the process with the record of that number.
class Fuse final : public qon::Object<qon::ITracer> {
 public:
  Fuse(qon::objptr_t<qon::ITracer> tracer, int last) : m_tracer(std::move(tracer)), m_last(last) {}

  int CountRecords() const { return m_count; }
  qon::result_t GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) override {
    return m_tracer->GetRecordMemory(level, buffer, size);
  }
  void Commit(char* buffer, std::uint32_t length) override {
    if (++m_count == m_last) kill(getpid(), SIGKILL);
    m_tracer->Commit(buffer, length);
  }

 private:
  const qon::objptr_t<qon::ITracer> m_tracer;
  const int m_last;
  std::atomic<int> m_count{0};
};

class Life {
 public:
  Life(const fake::DriveRoot& disk, int number, int lastRecord)
      : m_diaryPath(disk.Native() + "/diary"),
        m_clock(fake::StoppedClock::kDefaultTime + number * kDay),
        m_records(qon::MakeObject<Fuse>(m_product.tracer, lastRecord)) {
    std::filesystem::remove_all(m_product.drives.Native());
    windows::SetDriveRoot(disk.Native());
    m_product.tessel.Remember(false);
    m_product.Register<qon::ITracer>(m_records);
  }

  // How many records it has traced; nothing when something was lost.
  int Run() {
    if (m_product.Load() != qon::sOk || m_product.tasks.Start() != qon::sOk) return 0;
    m_product.tessel.Send(tessel::kProductClass, tessel::kStartDelayedTasks);
    m_product.WaitForTasks();
    if (!KeepsWhatWasCommitted()) return 0;
    const auto agreement = qon::GetInterface<IEula>(m_product.Locator());
    agreement->Accept();
    Note({.isAgreed = true, .newestReport = NewestReport()});
    for (int hour = 0; hour < 12; ++hour) {
      m_product.tasks.StartTask("Scan_Objects");
      m_product.tasks.Finish("Scan_Objects");
      m_clock.Advance(3'600'000);
      m_product.WaitForTasks();
      Note({.isAgreed = true, .newestReport = NewestReport()});
    }
    m_product.SendPrepareToStop();
    m_product.Unload();
    return m_records->CountRecords();
  }

 private:
  // Old ones are removed after a month.
  static int NewestReport() {
    return std::atoi(fake::QueryDatabase(u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Report\\"
                                         u"Database\\reports.db",
                                         "select max(id) from TaskEvent")
                         .c_str());
  }
  void Note(const Diary& diary) const {
    std::ofstream(m_diaryPath + ".new") << diary.isAgreed << ' ' << diary.newestReport;
    std::filesystem::rename(m_diaryPath + ".new", m_diaryPath);
  }
  bool KeepsWhatWasCommitted() {
    Diary diary;
    std::ifstream(m_diaryPath) >> diary.isAgreed >> diary.newestReport;
    bool isAgreed = false;
    qon::GetInterface<IEula>(m_product.Locator())->IsAccepted(isAgreed);
    return isAgreed >= diary.isAgreed && NewestReport() >= diary.newestReport;
  }

  const std::string m_diaryPath;
  fake::StoppedClock m_clock;
  TestProduct m_product;
  const qon::objptr_t<Fuse> m_records;
};

// The records that were traced, as far as the power has held.
int LiveOnce(const fake::DriveRoot& disk, int number, int lastRecord) {
  const std::string result = disk.Native() + "/result";
  std::filesystem::remove(result);
  const pid_t process = fork();
  if (process == 0) {
    std::ofstream(result) << Life(disk, number, lastRecord).Run() << std::flush;
    _exit(0);
  }
  int status = 0;
  waitpid(process, &status, 0);
  if (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL) return lastRecord;
  int records = 0;
  std::ifstream(result) >> records;
  return records;
}

TEST(PowerCuts, LoseNothingThatWasCommitted) {
  fake::DriveRoot disk;
  fake::InstallProduct(disk);
  const int records = LiveOnce(disk, 0, kNeverFails);
  ASSERT_GT(records, 1000);
  std::mt19937 random(1);
  const int cuts = std::getenv("SLOW_TESTS") ? 100 : 20;
  for (int cut = 1; cut <= cuts; ++cut) {
    const int last = 1 + static_cast<int>(random() % records);
    ASSERT_GT(LiveOnce(disk, cut, last), 0) << "cut " << cut << " at record " << last;
  }
  EXPECT_GT(LiveOnce(disk, cuts + 1, kNeverFails), 0);
}

}  // namespace
}  // namespace bl
