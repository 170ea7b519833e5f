/*
 * Applies QON_RECORD to the updater's settings, its sources and the task settings that hold both.
 */
#include "platform/tessel/records/updater_settings.h"

QON_RECORD(tessel::cUpdaterSettings)
QON_RECORD(tessel::cUpdateSource)
QON_RECORD(tessel::cUpdaterTaskSettings)
