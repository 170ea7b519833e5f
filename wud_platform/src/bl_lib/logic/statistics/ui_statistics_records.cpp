/*
 * Applies QON_RECORD to the header, the five items and the five batches; a new record takes its
 * line here.
 */
#include "ui_statistics_records.h"

QON_RECORD(bl::UiStatisticsHeader)
QON_RECORD(bl::PageNavigationItem)
QON_RECORD(bl::ClickItem)
QON_RECORD(bl::AlertItem)
QON_RECORD(bl::SettingsChangeItem)
QON_RECORD(bl::NotificationItem)
QON_RECORD(bl::PageNavigationBatch)
QON_RECORD(bl::ClickBatch)
QON_RECORD(bl::AlertBatch)
QON_RECORD(bl::SettingsChangeBatch)
QON_RECORD(bl::NotificationBatch)
