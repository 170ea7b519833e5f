// Ninety days with the product, as its user sees them.
#include <gmock/gmock.h>

#include "ferrin/src/bl_fe/testing/machine_life.h"
#include "platform/windows/file.h"

namespace bl {
namespace {

using ::testing::AllOf;
using ::testing::Gt;
using ::testing::Le;

TEST(Life, IsGoodForNinetyDays) {
  MachineLife life;
  life.Start();
  EXPECT_EQ(life.Picture(),
            "NoProblems: BasesRelevant NoThreats [ProductNotProtected] [ProtectionDisabled]");
  while (!life.IsOver()) {
    // The day's row is fetched before LiveADay moves the life on, so the checks below compare the
    // lived day with its own expectations.
    const Days& today = life.Today();
    life.LiveADay();
    SCOPED_TRACE("day " + std::to_string(life.Day()));
    EXPECT_EQ(life.Picture(), today.picture);
    EXPECT_EQ(life.CountReportedUpdates(today.updates), today.updates);
    // A day without updates has no next one to bound, and would divide by zero below. With 4
    // updates the bound is 1440 / 4 = 360 minutes.
    if (today.updates == 0) continue;
    EXPECT_THAT(life.MinutesToNextUpdate(), AllOf(Gt(0), Le(24 * 60 / today.updates)));
  }
  EXPECT_EQ(life.CountCrashReports(), 1);
  life.Stop();
  EXPECT_NE(windows::GetFileAttributes(u"C:\\Banks\\SuccessUninstallStat.nyq"),
            windows::INVALID_FILE_ATTRIBUTES);
}

}  // namespace
}  // namespace bl
