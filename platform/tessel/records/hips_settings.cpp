#include "platform/tessel/records/hips_settings.h"

QON_RECORD(tessel::HipsResource)
QON_RECORD(tessel::HipsFilePath)
QON_RECORD(tessel::HipsPrivilege)
QON_RECORD(tessel::HipsApplicationItem)
QON_RECORD(tessel::HipsApplication)
QON_RECORD(tessel::HipsRule)
QON_RECORD(tessel::HipsNumbers)
QON_RECORD(tessel::HipsTexts)
QON_RECORD(tessel::CHipsSettings)
