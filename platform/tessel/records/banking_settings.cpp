/*
 * Applies QON_RECORD to the browser-protection settings, nested records before the records whose
 * fields hold them.
 */
#include "platform/tessel/records/banking_settings.h"

QON_RECORD(tessel::HttpScanAntiPhishingSettings)
QON_RECORD(tessel::HttpScanTaskSettings)
QON_RECORD(tessel::OrvikSite)
QON_RECORD(tessel::OrvikUserSettings)
QON_RECORD(tessel::OrvikTaskSettings)
QON_RECORD(tessel::cPluginActivatorEntry)
QON_RECORD(tessel::cPluginActivatorSettings)
