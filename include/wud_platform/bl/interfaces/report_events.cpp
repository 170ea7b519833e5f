#include "wud_platform/bl/interfaces/report_events.h"

QON_RECORD(bl::reporting::UpdaterReportEvent)
QON_RECORD(bl::reporting::SecurePaymentReportEvent)
