/*
 * Applies QON_RECORD to the system check's statistics, which extend the general task statistics.
 */
#include "platform/tessel/records/system_check.h"

QON_RECORD(tessel::cSystemCheckStatistics)
