#include "platform/tessel/crypto_helper.h"

QON_RECORD(tessel::FileSignatureCheckTarget)
QON_RECORD(tessel::FileSignatureCheckRequest)
QON_RECORD(tessel::FileSignatureCheckResult)
