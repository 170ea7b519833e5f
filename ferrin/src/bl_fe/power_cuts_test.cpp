// The power fails at any moment of a machine's life, again and again. The next start works, what
// was committed before is there, and the user is shown what he would be shown without it.
//
// Each life between two cuts is a process of its own, which ends with one of the records that the
// product traces.
#include <gtest/gtest.h>

#include <random>

#include "ferrin/src/bl_fe/testing/power_cut.h"

namespace bl {
namespace {

// To the end of the ninety days, or until the product has traced that many records.
void Live(const fake::DriveRoot& drives, int records) {
  MachineLife life(drives);
  CutPowerAfter(records, life);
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

TEST(PowerCuts, LoseNothingInNinetyDays) {
  // A life has about a million records: five hundred cuts, or ten.
  const int longest = std::getenv("SLOW_TESTS") ? 4'000 : 200'000;
  std::mt19937 random(1 + ::testing::UnitTest::GetInstance()->random_seed());
  fake::DriveRoot drives;
  fake::InstallProduct(drives);
  End end = End::kOfPower;
  while (end == End::kOfPower) {
    const int records = 1 + static_cast<int>(random() % longest);
    end = LiveOnce([&] { Live(drives, records); });
  }
  EXPECT_EQ(end, End::kOfLife);
}

}  // namespace
}  // namespace bl
