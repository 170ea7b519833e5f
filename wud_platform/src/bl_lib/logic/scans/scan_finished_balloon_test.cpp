/*
 * Checks the message, the display mode and the object's name of the balloon, by calling
 * MakeScanFinishedBalloon with made-up scan results.
 */
#include "scan_finished_balloon.h"

#include <gtest/gtest.h>

namespace bl {
namespace {

// The rows cover each message, and the pairs that differ in one respect show the borders: with
// nothing found, a scheduled kStartup scan is a ghost while kCriticalAreas is shown, and
// kMyComputer is shown when the user started it. The row with 0 detected and 3 untreated shows
// that what is left need not have been counted as detected.
TEST(ScanFinishedBalloon, TellsHowBadItIs) {
  const struct {
    std::uint32_t detected, untreated, level;
    ScanTaskType type;
    bool isScheduled;
    std::uint32_t id, isNeutralized;
    BalloonDisplayMode mode;
  } cases[] = {
      {5, 2, 2, ScanTaskType::kStartup, true, 0x30067, 1, BalloonDisplayMode::kShow},
      {5, 5, 1, ScanTaskType::kStartup, true, 0x10068, 0, BalloonDisplayMode::kShow},
      {1, 1, 15, ScanTaskType::kStartup, false, 0x10068, 0, BalloonDisplayMode::kShow},
      {1, 1, 3, ScanTaskType::kStartup, false, 0x40066, 0, BalloonDisplayMode::kShow},
      {1, 0, 15, ScanTaskType::kMyComputer, true, 0x40066, 1, BalloonDisplayMode::kGhost},
      {0, 0, 0, ScanTaskType::kStartup, true, 0x40066, 0, BalloonDisplayMode::kGhost},
      {0, 0, 0, ScanTaskType::kCriticalAreas, true, 0x40066, 0, BalloonDisplayMode::kShow},
      {0, 3, 2, ScanTaskType::kVulnerabilities, false, 0x30067, 0, BalloonDisplayMode::kShow},
      {0, 0, 0, ScanTaskType::kMyComputer, false, 0x40066, 0, BalloonDisplayMode::kShow},
  };
  for (const auto& c : cases) {
    ScanTaskState scan;
    scan.type = c.type;
    scan.counters.threatsDetected = c.detected;
    scan.counters.threatsNotDisinfected = c.untreated;
    scan.counters.maxThreatLevel = c.level;
    const auto balloon = MakeScanFinishedBalloon({}, scan, c.isScheduled);
    // Names the row in a failure by its index, counted from 0.
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(balloon.id, c.id);
    // The class is the upper half of the id: 0x30067 gives 3.
    EXPECT_EQ(balloon.Class(), c.id >> 16);
    EXPECT_EQ(balloon.options.displayMode, c.mode);
    EXPECT_EQ(balloon.options.toastTag, "OdsScanFinished");
    EXPECT_EQ(balloon.data.threatsNeutralized, c.isNeutralized);
  }
}

// The name is given for exactly one object in the statistics, so it is checked with none, one and
// two. The user's own list of objects is copied independently of that.
TEST(ScanFinishedBalloon, NamesASingleObject) {
  ScanTaskState scan;
  scan.customScanObjects = {{u"D:\\", CustomScanObjectType::Disk}};
  tessel::cODSStatistics statistics;
  EXPECT_EQ(MakeScanFinishedBalloon(statistics, scan, false).data.objectName, std::nullopt);
  statistics.objects.resize(1);
  statistics.objects[0].object.name = u"D:\\Photos";
  const auto data = MakeScanFinishedBalloon(statistics, scan, false).data;
  EXPECT_EQ(data.objectName, u"D:\\Photos");
  EXPECT_EQ(data.customScanObjects.size(), 1u);
  statistics.objects.resize(2);
  EXPECT_EQ(MakeScanFinishedBalloon(statistics, scan, false).data.objectName, std::nullopt);
}

}  // namespace
}  // namespace bl
