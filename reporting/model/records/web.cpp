#include "reporting/model/records/web.h"

QON_RECORD(bl::reporting::WebMalwareUrlProcessedEvent)
QON_RECORD(bl::reporting::WebPhishingUrlProcessedEvent)
QON_RECORD(bl::reporting::WebInfectedDownloadDetectedEvent)
QON_RECORD(bl::reporting::WebInfectedDownloadProcessedEvent)
QON_RECORD(bl::reporting::WebInfectedDownloadNotProcessedEvent)
QON_RECORD(bl::reporting::WebSslConnectionEvent)
QON_RECORD(bl::reporting::WebSslInvalidCertificateProcessedEvent)
QON_RECORD(bl::reporting::WebSiteDetectEvent)
