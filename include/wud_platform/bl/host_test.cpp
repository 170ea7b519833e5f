/*
 * Checks how often the host is really asked when a component calls it once. The timer is tested by
 * a fake that refuses on a fixed count, the task manager by a table of answers and the number of
 * calls that the test core should have recorded for each.
 */
#include "wud_platform/bl/host.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "platform/qon/thread_pool.h"
#include "qon/exception.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

// Refuses every call twice.
struct BusyTimer final : qon::Object<qon::ITimer> {
  qon::result_t RunOnce(qon::ITask*, std::uint32_t) override { return Answer(); }
  qon::result_t RunPeriodic(qon::ITask*, std::uint32_t) override { return Answer(); }
  qon::result_t Stop(qon::ITask*) override { return Answer(); }
  // Calls 1 and 2 are refused and call 3 is taken, then the count goes round again. So each of the
  // three operations in the test succeeds only if it is tried exactly three times.
  qon::result_t Answer() { return ++calls % 3 == 0 ? qon::sOk : qon::eLocked; }
  int calls = 0;
};

TEST(PatientHost, IsAskedAgainWhileItIsBusy) {
  TestCore core;
  core.Remove<qon::ITimer>();
  core.Register(qon::objptr_t<qon::ITimer>(qon::MakeObject<BusyTimer>()));
  const auto timer = qon::GetInterface<qon::ITimer>(core.Environment().GetServiceLocator());
  EXPECT_EQ(timer->RunOnce(nullptr, 1), qon::sOk);
  EXPECT_EQ(timer->RunPeriodic(nullptr, 1), qon::sOk);
  EXPECT_EQ(timer->Stop(nullptr), qon::sOk);
}

TEST(PatientHost, IsAskedOnceForWhatIsMissingAndForTheStartOfATask) {
  TestCore core;
  tessel::ITaskManager& tasks = core.Environment().GetTM();
  // The first two rows differ only in the answer, and the Stop and Start rows only in the request:
  // each pair shows one of the two things that decide about a retry.
  const struct {
    const char* call;
    qon::result_t answer;
    std::function<qon::result_t()> ask;
    std::size_t times;
  } cases[] = {
      {"DeleteProfile Updater", qon::eLocked, [&] { return tasks.DeleteProfile("Updater"); }, 3},
      {"DeleteProfile Updater", qon::eNotFound, [&] { return tasks.DeleteProfile("Updater"); }, 1},
      {"Stop Updater", qon::eLocked,
       [&] { return tasks.SetProfileState("Updater", tessel::TaskRequest::kStop); }, 3},
      {"Start Updater", qon::eLocked,
       [&] { return tasks.SetProfileState("Updater", tessel::TaskRequest::kStart); }, 1},
      {"AskAction 32", qon::eLocked, [&] { return tasks.AskAction(0, 32, {}); }, 1},
  };
  for (const auto& [call, answer, ask, times] : cases) {
    core.tasks.SetResult(call, answer);
    // Empties the record, so that the check below sees only this row's calls.
    core.calls->Take();
    EXPECT_EQ(ask(), answer) << call;
    EXPECT_EQ(core.calls->Take(), std::vector<std::string>(times, call));
  }
}

}  // namespace
}  // namespace bl
