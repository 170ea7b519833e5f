#include "reporting/model/records/system_watcher.h"

QON_RECORD(bl::reporting::SystemWatcherRollbackProcessedEvent)
QON_RECORD(bl::reporting::SystemWatcherMalwareProcessedEvent)
QON_RECORD(bl::reporting::SystemWatcherMalwareNotProcessedEvent)
QON_RECORD(bl::reporting::SystemWatcherSignalEvent)
