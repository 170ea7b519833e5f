/*
 * Applies QON_RECORD to the events of links in instant messages.
 */
#include "reporting/model/records/instant_messenger.h"

QON_RECORD(bl::reporting::InstantMessagePhishingDetectedEvent)
QON_RECORD(bl::reporting::InstantMessageMalwareDetectedEvent)
