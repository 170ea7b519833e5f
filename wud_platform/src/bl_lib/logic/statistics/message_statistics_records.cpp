#include "message_statistics_records.h"

QON_RECORD(bl::CommonData)
QON_RECORD(bl::EventBase)
QON_RECORD(bl::DownloadEvent)
QON_RECORD(bl::JavaScriptEvent)
QON_RECORD(bl::ButtonLinkInteractEvent)
QON_RECORD(bl::Statistics)
