#include "wud_platform/bl/interfaces/scan_task_state.h"

QON_RECORD(bl::ScanTaskThreatCounters)
QON_RECORD(bl::ScanFinishedBalloonData)
