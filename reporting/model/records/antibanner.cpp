/*
 * Applies QON_RECORD to the event of a detected banner address.
 */
#include "reporting/model/records/antibanner.h"

QON_RECORD(bl::reporting::AntiBannerUrlDetectedEvent)
