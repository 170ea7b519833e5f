/*
 * Applies QON_RECORD to both settings types and adds nothing else.
 */
#include "platform/product/updater_facade.h"

QON_RECORD(product::UpdateSource)
QON_RECORD(product::UpdaterFacadeSettings)
