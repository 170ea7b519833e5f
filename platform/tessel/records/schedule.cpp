#include "platform/tessel/records/schedule.h"

QON_RECORD(tessel::cTaskSchedule)
QON_RECORD(tessel::cSimpleSchedule)
