// A year with the product on machines that are used in different ways. Whatever goes by the time is
// right on each of them: what is too old goes, the databases are fresh, and a day costs no more
// than one of the first.
#include <gmock/gmock.h>

#include <map>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/refusals.h"
#include "platform/testing/update_events.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/updater_components.h"

namespace bl {
namespace {

using qon::in_file_time::kDay;
using qon::in_file_time::kMinute;
using tessel::HipsApplication;

// A file time counts steps of 100 nanoseconds from 1601: here 145,731 days of 864,000,000,000
// steps.
constexpr std::uint64_t kYear2000 = 125'911'584'000'000'000;
constexpr const char* kBrokenGuard = "Mail_Monitoring";

struct Use {
  const char* what;
  // Together they are the period of the use: 30 and 1,410 minutes make a day, 10 and 710 half a
  // day. A pause of 0 means that the machine never stops.
  int length, pause;       // minutes
  bool sleeps = false;     // in the pauses, and is never switched off
  bool losesTime = false;  // each start shows the year 2000, until the network sets the clock
  int holidays = 0;        // days, now and then
};

void PrintTo(const Use& use, std::ostream* out) { *out << use.what; }

class Year : public ::testing::TestWithParam<Use> {
 protected:
  Year() {
    refusals.StandBefore(product);
    product.tracer->SetLevel(0);
    product.tessel.Remember(false);
    tessel::cTaskSchedule schedule;
    schedule.mode = tessel::ScheduleMode::kAutomatic;
    product.tasks.SetProfileInfo("Updater", schedule);
    tessel::cProfileTree guard;
    product.tasks.GetProfileInfo(kBrokenGuard, guard);
    // The guard keeps its other settings but gets the component that Update reports on. It is then
    // made to fail with eNotReady, so the year is lived with a guard that does not work.
    guard.components = u"GUARD";
    product.tasks.AddProfile("Protection", guard);
    product.tasks.FailTask(kBrokenGuard, qon::eNotReady);
    product.tasks.SetResult("Start MAIL_MONITORING", qon::eNotReady);
    Start();
  }
  ~Year() { product.Unload(); }

  void Start() {
    ASSERT_EQ(product.Load(), qon::sOk);
    product.tasks.Start();
    product.GetService<IEula>()->Accept();
    product.ConnectUserInterface();
    product.tessel.Send(tessel::kProductClass, tessel::kStartDelayedTasks);
    product.WaitForTasks();
    // Loads the databases with the time of the last update, not of today, so that a pause leaves
    // them as old as they are.
    product.LoadBases(basesTime);
  }
  void Stop() {
    product.SendPrepareToStop();
    product.Unload();
  }
  void SendPower(tessel::PowerEvent code) {
    product.tessel.Send(tessel::kMachineEventsClass, tessel::kPowerEvent,
                        tessel::cPowerEvent{code});
    product.WaitForTasks();
  }

  // Until the user begins to work again.
  void Pause() {
    if (use.pause == 0) return;
    // The machine sleeps or stops before the clock moves, so the product meets the pause as one
    // leap.
    use.sleeps ? SendPower(tessel::PowerEvent::kSuspend) : Stop();
    m_now += use.pause * kMinute;
    // Holidays come with the pauses 3, 11, 19 and so on. Where holidays is 60, the third pause is
    // 60 days longer; where it is 0, nothing changes.
    if (++m_pauses % 8 == 3) m_now += use.holidays * kDay;
    m_isClockRight = !use.losesTime;
    clock.SetTime(m_isClockRight ? m_now : kYear2000);
    use.sleeps ? SendPower(tessel::PowerEvent::kResume) : Start();
  }
  void Work() {
    // A whole day of 1,440 minutes goes in 48 steps of 30; half an hour goes in 15 steps of 2, the
    // shortest there is.
    const int step = std::max(2, use.length / 48);
    for (int minute = 0; minute < use.length; minute += step) {
      clock.Advance(step * 60'000);
      m_now += step * kMinute;
      product.WaitForTasks();
      // The first step of work passes in the year 2000. Then the true time is set and the product
      // is told of it.
      if (!m_isClockRight) {
        product.calls->Take();  // what was cleaned up in the year 2000 was not too old
        clock.SetTime(m_now);
        product.tessel.Send(tessel::kSystemTimeClass, tessel::kSystemTimeChanged);
        product.WaitForTasks();
        m_isClockRight = true;
      }
      if (product.tasks.State("Updater") == tessel::kTaskRunning) Update();
    }
  }
  void Update() {
    product.GetService<IComponentsUpdatePolicy>()->ShouldUpdate();
    product.Get<fake::UpdateEvents>().Fire(&product::IUpdateProcessEvents::OnUpdateReport,
                                           product::UpdateReport{.component = u"GUARD"});
    // The exchange returns the former group, so rules are written only when the group changes: at
    // the first update, when group is still empty, and at the first ones from day 20 and from day
    // 40.
    if (std::exchange(group, GroupByMaker()) != GroupByMaker()) {
      product.WriteMakersRules(MakersRules());
    }
    basesTime = m_now;
    product.LoadBases(basesTime);
    product.FinishUpdate(tessel::kTaskCompleted);
  }

  // Counts from m_now, not from the clock, which may show the year 2000.
  int Day() const { return static_cast<int>((m_now - fake::StoppedClock::kDefaultTime) / kDay); }

  // The maker trusts a program first, restricts it later, and locks it in the end.
  std::u16string GroupByMaker() const {
    return Day() < 20 ? u"trusted" : Day() < 40 ? u"low" : u"locked";
  }
  tessel::CHipsSettings MakersRules() const {
    tessel::CHipsSettings rules;
    for (std::uint32_t id = HipsApplication::kGroup + 2;
         const char16_t* name : {u"trusted", u"low", u"locked"}) {
      HipsApplication group{.id = id++, .parentId = HipsApplication::kRootId, .name = name};
      if (name == GroupByMaker()) {
        group.children = {{.id = 1000, .parentId = group.id, .name = u"tool.exe"}};
      }
      rules.applications.children.push_back(group);
    }
    return rules;
  }
  std::u16string Group() {
    // Reads what is in force in the product, to be compared with group. The name is empty if
    // tool.exe is in no group, which matches group before the first update.
    tessel::CHipsSettings settings;
    product.tasks.GetProfileInfo("Hips", settings);
    for (const HipsApplication& group : settings.applications.children) {
      for (const HipsApplication& program : group.children) {
        if (program.name == u"tool.exe") return group.name;
      }
    }
    return u"";
  }

  int QueryReports(const std::string& sql) const {
    std::u16string folder;
    product.environment->Expand(u"%Report%", folder);
    return std::atoi(fake::QueryDatabase(folder + u"\\Database\\reports.db", sql).c_str());
  }
  int CountCalls() {
    int count = 0;
    for (const auto& [operation, calls] : refusals.TakeCalls()) count += calls;
    return count;
  }

  const Use use = GetParam();
  std::uint64_t basesTime = fake::StoppedClock::kDefaultTime;
  // The clock and the refusals are built before the product and destroyed after it, so both are
  // there for as long as it is.
  fake::StoppedClock clock;
  fake::Refusals refusals;
  TestProduct product;
  std::u16string group;  // of the maker's program, as the last update has brought it

 private:
  std::uint64_t m_now = fake::StoppedClock::kDefaultTime;
  bool m_isClockRight = true;
  int m_pauses = 0;
};

TEST_P(Year, EndsAsItHasBegun) {
  const int days = std::getenv("SLOW_TESTS") ? 365 : 100;
  constexpr int kFirstWeeks = 21, kLimit = 30;  // days
  int mostCalls = 0, lastCleanUp = 0, formerDay = 0;
  std::map<int, int> newestReports;  // by day
  for (Work(); Day() < days; Pause(), Work()) {
    const int day = Day();
    SCOPED_TRACE("day " + std::to_string(day));
    // Checked after work, never right after a pause. With an hour on Sundays the databases are
    // about a week old at first, and must be renewed within that hour to pass.
    EXPECT_LE(qon::GetCurrentUtcTime() - basesTime, 4 * kDay);
    EXPECT_EQ(Group(), group);

    const auto log = product.calls->Take();
    if (std::count(log.begin(), log.end(), "CleanUpQuarantine")) lastCleanUp = day;
    // After a pause of more than 14 days the clean-up must have come within the latest piece of
    // work.
    EXPECT_LE(day - lastCleanUp, 14);
    newestReports[day] = QueryReports("select max(id) from TaskEvent");
    // What was too old already when the machine was last used; but it may take two weeks.
    const int oldDay = std::min(formerDay, day - 14) - kLimit;
    formerDay = day;
    if (oldDay > 0) {
      // Finds the last day with an entry up to oldDay. There is one, since the first entry is for
      // day 0 or 1 and oldDay is at least 1 here.
      const int old = std::prev(newestReports.upper_bound(oldDay))->second;
      EXPECT_EQ(QueryReports("select count(*) from TaskEvent where id<=" + std::to_string(old)), 0);
    }

    const int calls = CountCalls();
    if (day <= kFirstWeeks) mostCalls = std::max(mostCalls, calls);
    // If the first weeks cost 200 calls at most, 220 are allowed later. Within those weeks the
    // check cannot fail, as mostCalls has just taken in the day's calls.
    EXPECT_LE(calls, mostCalls * 11 / 10);
  }
}

INSTANTIATE_TEST_SUITE_P(Of, Year,
                         ::testing::Values(Use{"half an hour a day", 30, 24 * 60 - 30, false, true},
                                           Use{"an hour on Sundays", 60, 7 * 24 * 60 - 60},
                                           Use{"an hour on Sundays, and two months off", 60,
                                               7 * 24 * 60 - 60, false, false, 60},
                                           Use{"always on", 24 * 60, 0},
                                           Use{"ten minutes at a time", 10, 11 * 60 + 50, true},
                                           Use{"two hours a day, and hibernates for a month", 120,
                                               22 * 60, true, false, 30}));

}  // namespace
}  // namespace bl
