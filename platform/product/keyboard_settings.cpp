/*
 * Invokes QON_RECORD for both keyboard settings records, in one source file instead of the header.
 */
#include "platform/product/keyboard_settings.h"

QON_RECORD(product::KeyboardSettings)
QON_RECORD(product::KeyboardFacadeSettings)
