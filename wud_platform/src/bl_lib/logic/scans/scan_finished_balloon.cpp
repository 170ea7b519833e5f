/*
 * Turns the result of a finished scan into the balloon for the user. The threats left untreated
 * and the highest level choose the message, and the way the scan was started helps to decide
 * whether it pops up.
 */
#include "scan_finished_balloon.h"

namespace bl {
namespace {

// What is left comes first: level 15 with nothing untreated gives kScanLeftNothing. So does a
// level not listed here, such as 3, even with a threat left.
enNotification ChooseId(const ScanTaskThreatCounters& counters) {
  if (counters.threatsNotDisinfected == 0) return kScanLeftNothing;
  switch (counters.maxThreatLevel) {
    case 1:
    case 15:
      return kScanLeftMalware;
    case 2:
      return kScanLeftRiskware;
    default:
      return kScanLeftNothing;
  }
}

// What the user did not start and need not know does not pop up.
bool IsQuiet(const ScanTaskState& scan, bool isScheduled) {
  // Relies on the order of ScanTaskType: just the types before kCriticalAreas can be quiet.
  return isScheduled && scan.counters.threatsNotDisinfected == 0 &&
         scan.type < ScanTaskType::kCriticalAreas;
}

}  // namespace

ScanFinishedBalloon MakeScanFinishedBalloon(const tessel::cODSStatistics& statistics,
                                            const ScanTaskState& scan, bool isScheduled) {
  const ScanTaskThreatCounters& counters = scan.counters;
  ScanFinishedBalloon balloon;
  balloon.id = ChooseId(counters);
  balloon.data.counters = counters;
  balloon.data.taskType = scan.type;
  // True if at least one was dealt with: 5 detected with 2 left is true, 5 with 5 left is false,
  // and so is 0 with 3 left.
  balloon.data.threatsNeutralized = counters.threatsDetected > counters.threatsNotDisinfected;
  // With no object or several, the name stays unset.
  if (statistics.objects.size() == 1) balloon.data.objectName = statistics.objects[0].object.name;
  balloon.data.customScanObjects = scan.customScanObjects;
  balloon.options.toastTag = ScanFinishedBalloon::kToastTag;
  balloon.options.displayMode =
      IsQuiet(scan, isScheduled) ? BalloonDisplayMode::kGhost : BalloonDisplayMode::kShow;
  return balloon;
}

}  // namespace bl
