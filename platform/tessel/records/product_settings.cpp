#include "platform/tessel/records/product_settings.h"

QON_RECORD(tessel::cNotificationSettings)
QON_RECORD(tessel::cBLBaseSettings)
QON_RECORD(tessel::cProxySettings)
QON_RECORD(tessel::cProductSettings)
