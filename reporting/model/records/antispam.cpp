/*
 * Applies QON_RECORD to the events of checked messages and their links.
 */
#include "reporting/model/records/antispam.h"

QON_RECORD(bl::reporting::AntispamMessageProcessedEvent)
QON_RECORD(bl::reporting::AntispamPhishingLinkDetectedEvent)
QON_RECORD(bl::reporting::AntispamMalwareLinkDetectedEvent)
