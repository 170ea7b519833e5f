/*
 * Applies QON_RECORD to the events of application control, which tell of groups, actions and
 * detected objects, and to those of the default deny mode, which tell of its switching, its state,
 * blocked starts and modules, and inventory scans.
 */
#include "reporting/model/records/application_control.h"

QON_RECORD(bl::reporting::ApplicationControlGroupChangedEvent)
QON_RECORD(bl::reporting::ApplicationControlActionProcessedEvent)
QON_RECORD(bl::reporting::ApplicationControlMalwareProcessedEvent)
QON_RECORD(bl::reporting::ApplicationControlAdwareProcessedEvent)
QON_RECORD(bl::reporting::ApplicationControlRiskwareProcessedEvent)
QON_RECORD(bl::reporting::ApplicationControlSuspicionProcessedEvent)
QON_RECORD(bl::reporting::DefaultDenyModeChangedEvent)
QON_RECORD(bl::reporting::DefaultDenyActualStateChangedEvent)
QON_RECORD(bl::reporting::DefaultDenyApplicationStartBlockedEvent)
QON_RECORD(bl::reporting::DefaultDenyModuleLoadBlockedEvent)
QON_RECORD(bl::reporting::DefaultDenyInventoryScanStateChangedEvent)
