#include "wud_platform/bl/interfaces/content_records.h"

QON_RECORD(bl::ipm::UpdatableSettings)
QON_RECORD(bl::ipm::SettingsFilter)
QON_RECORD(bl::ipm::FilteredSettings)
QON_RECORD(bl::ipm::TerminatingSetting)
QON_RECORD(bl::ipm::NewsItem)
QON_RECORD(bl::ipm::NewsContainer)
QON_RECORD(bl::ipm::VerCheck)
QON_RECORD(bl::ipm::QpxLinkSettings)
