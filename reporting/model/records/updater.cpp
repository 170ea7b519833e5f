#include "reporting/model/records/updater.h"

QON_RECORD(bl::reporting::UpdaterSourceSelectedEvent)
QON_RECORD(bl::reporting::UpdaterProxySelectedEvent)
QON_RECORD(bl::reporting::UpdaterDNSResolvedEvent)
QON_RECORD(bl::reporting::UpdaterFileDownloadedEvent)
QON_RECORD(bl::reporting::UpdaterFileUpdatedEvent)
QON_RECORD(bl::reporting::UpdaterComponentNotUpdatedEvent)
QON_RECORD(bl::reporting::UpdaterRuntimeErrorEvent)
QON_RECORD(bl::reporting::TaskFinishedEvent)
QON_RECORD(bl::reporting::UpdaterConnectingHostEvent)
QON_RECORD(bl::reporting::UpdaterStageChangedEvent)
QON_RECORD(bl::reporting::UpdaterProgressEvent)
QON_RECORD(bl::reporting::UpdaterTaskStatisticsEvent)
