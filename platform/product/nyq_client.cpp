/*
 * Invokes QON_RECORD for both client settings records, in one source file instead of the header.
 */
#include "platform/product/nyq_client.h"

QON_RECORD(product::NyqPermissionSettings)
QON_RECORD(product::NyqClientSettings)
