#include "platform/tessel/records/profile.h"

QON_RECORD(tessel::cCfg)
QON_RECORD(tessel::cProfileBase)
QON_RECORD(tessel::cProfileTree)
QON_RECORD(tessel::cPreprocessStartTaskParams)
