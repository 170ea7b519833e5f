#include "platform/tessel/records/requests.h"

QON_RECORD(tessel::TesselStruct161600)
QON_RECORD(tessel::cGuiQuestion)
QON_RECORD(tessel::cGuiAction)
QON_RECORD(tessel::cGuiNavigation)
QON_RECORD(tessel::cGuiText)
QON_RECORD(tessel::cNameRequest)
QON_RECORD(tessel::cSleepingModeEntry)
QON_RECORD(tessel::cSleepingModeRequest)
QON_RECORD(tessel::cOsRestartRequest)
QON_RECORD(tessel::cBLUserSessionMessage)
