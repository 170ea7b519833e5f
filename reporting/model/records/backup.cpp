/*
 * Applies QON_RECORD to the events of backups and restores: objects handled, errors, changes of
 * state and task statistics.
 */
#include "reporting/model/records/backup.h"

QON_RECORD(bl::reporting::MireBackupTaskEvent)
QON_RECORD(bl::reporting::MireBackupRestoreTaskEvent)
QON_RECORD(bl::reporting::MireBackupErrorEvent)
QON_RECORD(bl::reporting::BackupStartedEvent)
QON_RECORD(bl::reporting::BackupFinishedEvent)
QON_RECORD(bl::reporting::BackupStateChangedEvent)
QON_RECORD(bl::reporting::MireBackupTaskStatisticsEvent)
