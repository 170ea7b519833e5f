/*
 * Applies QON_RECORD to the statistics records, each base record before those that derive from it.
 */
#include "platform/tessel/records/statistics.h"

QON_RECORD(tessel::cTaskStatistics)
QON_RECORD(tessel::cScanStatistics)
QON_RECORD(tessel::cScannedObjectStatistics)
QON_RECORD(tessel::cODSStatistics)
QON_RECORD(tessel::UpdaterTaskStatistics)
QON_RECORD(tessel::cBLBaseStatistics)
