/*
 * Applies QON_RECORD to the two records that describe an update.
 */
#include "wud_platform/src/ipm/updates/update_package.h"

QON_RECORD(bl::ipm::ContentReplacement)
QON_RECORD(bl::ipm::UpdateContent)
