// A machine's life with the product, as its host and its user see it: installed over an older
// version, ninety days of work, and the last stop before it is removed. Everything goes through the
// exported functions and the services that the product offers.
//
//   MachineLife life;
//   for (life.Start(); !life.IsOver();) {
//     const Days& today = life.Today();
//     life.LiveADay();
//     EXPECT_EQ(life.Picture(), today.picture);
//   }
//
// What the product refuses to do is an exception.
#pragma once

#include <atomic>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/clock.h"
#include "wud_platform/src/ipm/updates/testing/content_site.h"
#include "wud_platform/src/product_update/testing/setup_server.h"

namespace bl {

class MachineLife;

// What the product finds around itself.
struct World {
  bool isAsleep = false;
  bool isInStandby = false;
  bool isNetworkPaid = false;
  bool isUpdateServerThere = true;
  bool hasUntreatedThreat = false;
  bool hasNews = false;
  bool hasNewVersion = false;
  std::string version = "17.0.0.1";  // of that
};

// Days that are alike.
struct Days {
  int count;
  // What the user is shown in the evening, with the items of the product's state:
  // "ProtectionWarning: BasesOld NoThreats [BasesOld]".
  std::string picture;
  int updates;  // a day
  World world;
  void (MachineLife::*firstMorning)() = nullptr;  // what happens then, once
};

class MachineLife {
 public:
  MachineLife() : MachineLife(nullptr, NinetyDays()) {}
  explicit MachineLife(const std::vector<Days>& plan) : MachineLife(nullptr, plan) {}
  // Goes on where the last life on these drives has ended, however it did.
  explicit MachineLife(const fake::DriveRoot& drives) : MachineLife(&drives, NinetyDays()) {}
  MachineLife(const fake::DriveRoot& drives, const std::vector<Days>& plan)
      : MachineLife(&drives, plan) {}
  ~MachineLife();

  // An installation with its first steps, a sleep, a standby, and two days like any other.
  static const std::vector<Days>& FiveDays();
  // All alike, but for the first steps.
  static const std::vector<Days>& AYear();

  // Also fails when something is missing that the last life has left.
  void Start();
  void Stop();
  void LiveADay();
  void LiveAMoment();
  // Keeps the host's own memory for the next life. The product's is on the drives at any moment.
  void Save() const;
  // Before the first start. What a failure has kept back of its settings comes with a later one.
  void ForgetOldVersion();
  // Between a stop and a start.
  void InstallVersion(const std::string& version);
  const std::string& Version() const { return m_diary.version; }

  int Day() const { return m_diary.day; }
  const Days& Today() const;
  bool IsOver() const;

  std::string Picture();
  // Since the morning. The reports take a moment to have that many.
  int CountReportedUpdates(int expected);
  int MinutesToNextUpdate();
  // Those that have reached the maker.
  int CountCrashReports() const { return m_crashReports; }

  // What happens in the plan, and may happen at any time.
  void Enter(const World& world);
  // The maker's server has nothing any more. Until it has something it can't be reached.
  void WithdrawContent() { m_site.Answer({}); }
  void FindWorm();
  void LeaveDump();
  void Crash();
  void Wait(std::uint64_t milliseconds);

 private:
  // What the next life goes on with.
  struct Diary {
    int day = 0;
    std::size_t begun = 0;  // of the kinds of days in the plan
    std::uint64_t basesTime = fake::StoppedClock::kDefaultTime;
    std::string version = "16.0.1.596";
    int newestReport = 0;
  };
  struct BrowserProfiles;
  struct VersionListener;

  MachineLife(const fake::DriveRoot* drives, const std::vector<Days>& plan);
  static const std::vector<Days>& NinetyDays();
  std::size_t NumberOfToday() const;
  std::string Path(const char* name) const { return product.drives.Native() + '/' + name; }
  void ReadDiary();
  void WriteDiary();
  int FindNewestReport() const;
  void FindWhatWasLeft();

  void InstallOverVersion13();
  void TakeFirstSteps();
  void ReadNews();
  void Restart();
  void ReinstallBrowser();
  void InstallNewVersion();
  void PrepareForRemoval();

  std::string QueryReports(const std::string& sql) const;
  std::u16string Expand(const std::u16string& text) const;
  void EndUpdate();
  void TellOfThreat(std::uint32_t status);
  void SetPower(tessel::PowerEvent code);
  ipm::ContentReference Offer(const std::string& id, qon::anyptr_t content, ipm::ZipItem file);

  const std::vector<Days>& m_plan;
  fake::StoppedClock m_clock;

 public:
  TestProduct product;
  std::function<void()> onLoaded;  // at each start
  product_update::SetupServer setupServer;

 private:
  ipm::ContentSite m_site;
  const qon::objptr_t<BrowserProfiles> m_browserProfiles;
  const qon::objptr_t<VersionListener> m_versionListener;
  World m_world;
  Diary m_diary;
  mutable std::atomic<bool> m_isOver{false};
  std::uint64_t m_morning = 0;
  std::atomic<int> m_crashReports{0};
};

}  // namespace bl
