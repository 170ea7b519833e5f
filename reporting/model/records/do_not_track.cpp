/*
 * Applies QON_RECORD to the event of a request to a tracking service.
 */
#include "reporting/model/records/do_not_track.h"

QON_RECORD(bl::reporting::DoNotTrackTrackingBlockEvent)
