#include "platform/tessel/records/parental_control.h"

QON_RECORD(tessel::cParCtlGeneral)
QON_RECORD(tessel::cParCtlSettings)
QON_RECORD(tessel::cParCtlApplication)
QON_RECORD(tessel::cParCtlApplications)
QON_RECORD(tessel::cParCtlUserSettings)
