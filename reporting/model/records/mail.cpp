/*
 * Applies QON_RECORD to the events of mail objects, from those found clean, packed or infected to
 * those skipped, failed in scanning, processed or left unprocessed.
 */
#include "reporting/model/records/mail.h"

QON_RECORD(bl::reporting::MailAVCleanObjectFoundEvent)
QON_RECORD(bl::reporting::MailAVArchiveObjectFoundEvent)
QON_RECORD(bl::reporting::MailAVPackedObjectFoundEvent)
QON_RECORD(bl::reporting::MailAVObjectSkippedEvent)
QON_RECORD(bl::reporting::MailAVObjectScanFailedEvent)
QON_RECORD(bl::reporting::MailAVInfectedObjectFoundEvent)
QON_RECORD(bl::reporting::MailAVSuspiciousObjectFoundEvent)
QON_RECORD(bl::reporting::MailAVInfectedObjectProcessedEvent)
QON_RECORD(bl::reporting::MailAVInfectedObjectNotProcessedEvent)
