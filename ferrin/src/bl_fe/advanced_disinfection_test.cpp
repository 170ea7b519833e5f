// A rootkit is found, the user agrees to remove it with a restart of the machine, and the full scan
// that follows is started, watched and reported. The power may fail at any moment in between: what
// was begun goes on after the restart, and nobody is asked again.
//
// Each life of the machine is a process of its own. What outlives it is on the disk: the product's
// files, the task manager's profiles, and a diary of what has happened.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/statistics.h"
#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/threat_context.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/interfaces/ask_threat_disinfect_action.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {
namespace {

using namespace product::threat_action;

using qon::in_file_time::kDay;
constexpr std::uint32_t kUsersOwn = 3;  // a value of the full scan's settings

// What the lives share. Each works on the same files, while anything it keeps in memory is gone
// with its process.
struct Disk {
  Disk() { fake::InstallProduct(drives); }

  std::string Path(const char* name) const { return drives.Native() + '/' + name; }
  std::string Read(const char* name) const {
    // A file that is not there reads as empty, which is how Start knows the first life.
    std::ifstream file(Path(name));
    return {std::istreambuf_iterator<char>(file), {}};
  }
  void Note(const char* event) const {
    // The file is closed at once, so the word is there even if the process is killed next.
    std::ofstream(Path("diary"), std::ios::app) << event << ' ';
  }
  bool Has(const char* event) const { return Read("diary").find(event) != std::string::npos; }

  fake::DriveRoot drives;
};

std::string CountFullScans() {
  return fake::QueryDatabase(
      u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Report\\Database\\reports.db",
      "select count(*) from ODSTaskStatisticsEvent where taskName='Scan_My_Computer'");
}

// The first two are exit codes of the child process; the last is given by the parent.
enum Ending { kRestarts, kIsClean, kLostPower };

class Life {
 public:
  // The power fails at the moment of that number, counted from the first life on.
  Life(const Disk& disk, int number, bool userAgrees, std::size_t powerFailure)
      : m_disk(disk),
        m_userAgrees(userAgrees),
        m_powerFailure(powerFailure),
        m_clock(fake::StoppedClock::kDefaultTime + number * 100 * kDay) {
    m_product.tracer->SetLevel(0);
    m_product.machine->processes.push_back({.id = 88, .sessionId = 2});
    m_product.tasks.SetAnswerOfSession(2, [this](qon::RecordRef question) {
      m_disk.Note("asked");
      question.As<tessel::cAskObjectAction>()->m_nResultAction =
          m_userAgrees ? tessel::ask_action::kAdvancedDisinfection : tessel::ask_action::kSkip;
      return 1;
    });
  }

  // An agreed disinfection ends this life early, and the next one finishes the work. After a
  // refusal there is no restart, so the same life goes on to the end.
  Ending Run() {
    Start();
    const bool isInfected = !m_disk.Has("disinfected") && !m_disk.Has("refused");
    if (isInfected) FindRootkit();
    const bool restarts = isInfected && m_userAgrees;
    if (!restarts) FinishTheWork();
    m_product.SendPrepareToStop();
    m_product.Unload();
    return restarts ? kRestarts : kIsClean;
  }

 private:
  void Start() {
    const std::string tasks = m_disk.Read("tasks");
    // Marks the user's settings in the first life. Later lives load the profiles saved last, and
    // FinishTheWork looks for the mark.
    if (tasks.empty()) {
      tessel::cODSSettings settings;
      settings.value58 = kUsersOwn;
      m_product.tasks.SetProfileInfo("Scan_My_Computer", settings);
    } else {
      m_product.tasks.Load(tasks);
    }
    m_product.Load();
    auto& signals = m_product.Core().Signals();
    // Connected before the tasks start, so that their first changes are seen.
    signals.OnTaskChanged.Connect([this](const tessel::cProfileBase& task) { Watch(task); });
    signals.OnTaskStateChanged.Connect([this](const tessel::cProfileBase& task) {
      if (task.state == tessel::kTaskRunning) {
        if (task.name == tessel::profile::kActiveDisinfection) m_disk.Note("disinfected");
        if (task.name == tessel::profile::kFullScan) m_disk.Note("scanned");
      }
      // Comes after the note, as the power may fail in here and the diary must already know.
      Watch(task);
    });
    m_product.tasks.Start();
    PassMoment();
  }

  void FindRootkit() {
    m_product.tasks.StartTask("Scan_Critical_Areas");
    const std::uint32_t taskId = m_product.tasks.Profile("Scan_Critical_Areas").m_nRuntimeId;
    const auto rootkit = qon::MakeObject<fake::ThreatContext>();
    rootkit->processId = 88;
    rootkit->properties->Put(product::threat_property_id::kTaskId, taskId);
    std::uint32_t action = kSkip;
    bool applyToAll = false;
    m_product.GetService<IAskThreatDisinfectAction>()->AskAction(kAdvancedDisinfection | kSkip,
                                                                 kAdvancedDisinfection | kSkip, 0,
                                                                 rootkit.Get(), action, applyToAll);
    // A cut here leaves no "disinfected" in the diary, so the next life finds the rootkit again
    // and may ask once more.
    PassMoment();
    if (action != kAdvancedDisinfection) return m_disk.Note("refused");
    tessel::cAskObjectAction request;
    request.m_nTaskId = taskId;
    request.m_sTaskType = tessel::task_type::kOds;
    request.m_sObjectName = u"C:\\Windows\\rootkit.sys";
    m_product.tasks.AskAction(taskId, tessel::kRunAdvancedDisinfection, request);
    m_product.WaitForTasks();
    PassMoment();
  }

  void FinishTheWork() {
    m_product.GetService<IActiveDisinfectionManager>()->StartFullScanIfNeeded();
    PassMoment();
    // Not so after a refusal. A scan that runs is ended here by hand, and its report awaited
    // before the process goes.
    if (m_product.tasks.State("Scan_My_Computer") == tessel::kTaskRunning) {
      m_product.tasks.Finish("Scan_My_Computer");
      AwaitReport();
    }
    tessel::cBLBaseStatistics due;
    m_product.Core().Signals().CollectStatistics(due);
    if (due.fullScanIsDue) m_disk.Note("scan-due");
    if (due.cleanupIsDue) m_disk.Note("cleanup-due");
    tessel::cODSSettings settings;
    m_product.tasks.GetProfileInfo("Scan_My_Computer", settings);
    // Noted on loss alone: a diary that is compared whole would show the extra word.
    if (settings.value58 != kUsersOwn) m_disk.Note("settings-lost");
  }

  // A thread of its own writes it a moment later.
  void AwaitReport() {
    m_clock.Advance(1000);
    // The clock stands still unless moved, so each turn pushes it on. A row from an earlier life
    // ends the wait at once, and the bound keeps a lost report from hanging the test.
    for (int turn = 0; turn < 100'000 && CountFullScans() == "0"; ++turn) m_clock.Advance(10);
  }

  void Watch(const tessel::cProfileBase& task) {
    if (task.name == tessel::profile::kActiveDisinfection ||
        task.name == tessel::profile::kFullScan) {
      PassMoment();
    }
  }

  // Counts one dot in a file that outlives the process, so moments are numbered through all lives.
  // If the first life passes 3 and the power is to fail at 5, the second life dies at its second
  // moment. The count has moved past that number afterwards, so the power fails once; with 0 it
  // never fails, as there is at least one dot by then.
  void PassMoment() {
    // Written aside and renamed, so that the file in place is whole whenever the process dies.
    std::ofstream(m_disk.Path("tasks.new")) << m_product.tasks.Save();
    std::filesystem::rename(m_disk.Path("tasks.new"), m_disk.Path("tasks"));
    std::ofstream(m_disk.Path("moments"), std::ios::app) << '.';
    if (std::filesystem::file_size(m_disk.Path("moments")) == m_powerFailure) {
      kill(getpid(), SIGKILL);
    }
  }

  const Disk& m_disk;
  const bool m_userAgrees;
  const std::size_t m_powerFailure;
  fake::StoppedClock m_clock;
  TestProduct m_product{&m_disk.drives};
};

Ending LiveOnce(const Disk& disk, int number, bool userAgrees, std::size_t powerFailure) {
  const pid_t process = fork();
  // Ends without destructors: the child has copies of the parent's objects, the disk among them,
  // and must not clean up what later lives need.
  if (process == 0) _exit(Life(disk, number, userAgrees, powerFailure).Run());
  int status = 0;
  waitpid(process, &status, 0);
  // A killed process has no exit code, which is how the cut in PassMoment shows here.
  return WIFEXITED(status) ? static_cast<Ending>(WEXITSTATUS(status)) : kLostPower;
}

// Until the machine is clean. Answers whether the power has failed on the way.
bool Live(const Disk& disk, bool userAgrees, std::size_t powerFailure = 0) {
  bool hasFailed = false;
  // Two lives are enough for an agreed disinfection without a cut, and a cut costs one more; five
  // leave some room before it counts as a failure.
  for (int number = 0; number < 5; ++number) {
    const Ending ending = LiveOnce(disk, number, userAgrees, powerFailure);
    if (ending == kIsClean) return hasFailed;
    if (ending == kLostPower) hasFailed = true;
  }
  ADD_FAILURE() << "The machine does not come to rest: " << disk.Read("diary");
  return false;
}

TEST(AdvancedDisinfection, GoesOnAfterTheRestart) {
  const Disk disk;
  Live(disk, true);
  // Compared whole, so this also rules out a second question, a scan still due and lost settings.
  EXPECT_EQ(disk.Read("diary"), "asked disinfected scanned cleanup-due ");
  EXPECT_EQ(CountFullScans(), "1");
}

TEST(AdvancedDisinfection, IsTheUsersChoice) {
  const Disk disk;
  Live(disk, false);
  EXPECT_EQ(disk.Read("diary"), "asked refused ");
  EXPECT_EQ(CountFullScans(), "0");
}

TEST(AdvancedDisinfection, IsOfferedAgainWhenItCannotBeStarted) {
  TestProduct product;
  product.machine->processes.push_back({.id = 88, .sessionId = 2});
  product.tasks.SetAnswerOfSession(2, [](qon::RecordRef question) {
    question.As<tessel::cAskObjectAction>()->m_nResultAction =
        tessel::ask_action::kAdvancedDisinfection;
    return 1;
  });
  ASSERT_EQ(product.Load(), qon::sOk);
  ASSERT_EQ(product.SendStartup(), qon::sOk);
  const auto offer = [&] {
    const auto rootkit = qon::MakeObject<fake::ThreatContext>();
    rootkit->processId = 88;
    rootkit->properties->Put(product::threat_property_id::kTaskId,
                             std::uint32_t{product::kAntimalwareService});
    std::uint32_t action = kSkip;
    bool applyToAll = false;
    return product.GetService<IAskThreatDisinfectAction>()->AskAction(
        kAdvancedDisinfection | kSkip, kAdvancedDisinfection | kSkip, 0, rootkit.Get(), action,
        applyToAll);
  };
  const auto run = [&] {
    tessel::cAskObjectAction request;
    request.m_sObjectName = u"C:\\Windows\\rootkit.sys";
    product.tasks.AskAction(0, tessel::kRunAdvancedDisinfection, request);
    product.WaitForTasks();
  };
  EXPECT_EQ(offer(), qon::sOk);
  // Makes the creation of the task fail after consent. The next offer must still go through,
  // unlike the last one, which comes after a disinfection that has run and is cancelled.
  product.tasks.SetResult("CreateTask Active_Disinfect", qon::eAccessDenied);
  run();
  product.tasks.SetResult("CreateTask Active_Disinfect", 0);
  EXPECT_EQ(offer(), qon::sOk);
  run();
  EXPECT_EQ(product.tasks.State("Active_Disinfect"), tessel::kTaskRunning);
  product.tasks.Finish("Active_Disinfect");
  EXPECT_EQ(offer(), qon::eCancelled);
  product.Unload();
}

TEST(AdvancedDisinfection, SurvivesAPowerCutAtAnyMoment) {
  bool hasFailed = true;
  // Cuts at the first moment, then at the second, and so on. The loop ends with the first number
  // that no life reaches: Live then answers false, and that uncut run is checked as well.
  for (std::size_t moment = 1; hasFailed; ++moment) {
    const Disk disk;
    hasFailed = Live(disk, true, moment);
    const std::string diary = disk.Read("diary");
    SCOPED_TRACE("moment " + std::to_string(moment) + ": " + diary);
    // Starts at the first "disinfected", since asking again before it is allowed. Without that
    // word the text is empty, where substr would throw, and the checks for "scanned" and for the
    // ending fail.
    const std::string afterwards = diary.substr(std::min(diary.find("disinfected"), diary.size()));
    EXPECT_EQ(afterwards.find("asked"), afterwards.npos);
    EXPECT_NE(afterwards.find("scanned"), afterwards.npos);
    EXPECT_TRUE(afterwards.ends_with("cleanup-due "));
    EXPECT_EQ(afterwards.find("scan-due"), afterwards.npos);
  }
}

}  // namespace
}  // namespace bl
