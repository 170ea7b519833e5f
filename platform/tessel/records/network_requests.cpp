#include "platform/tessel/records/network_requests.h"

QON_RECORD(tessel::cProxyAddress)
QON_RECORD(tessel::cProxyAddressRequest)
QON_RECORD(tessel::cInetServerUrlsRequest)
