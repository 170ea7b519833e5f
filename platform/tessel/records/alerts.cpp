/*
 * Applies QON_RECORD, at global scope, to two declared record types.
 */
#include "platform/tessel/records/alerts.h"

QON_RECORD(tessel::cAskObjectAction)
QON_RECORD(tessel::cNetworkGuardEvent)
