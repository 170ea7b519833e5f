/*
 * Applies QON_RECORD to one user's toolbar settings and to the per-user settings built around
 * them.
 */
#include "platform/tessel/records/web_toolbar.h"

QON_RECORD(tessel::cWebToolBarUserSettings)
QON_RECORD(tessel::cWebToolBarSettings)
