#include "reporting/model/records/secure_payments.h"

QON_RECORD(bl::reporting::FerrinVulnerabilityDetectedEvent)
QON_RECORD(bl::reporting::FerrinPhishingUrlDetectedEvent)
QON_RECORD(bl::reporting::FerrinUntrustedCertificateDetectedEvent)
QON_RECORD(bl::reporting::FerrinDnsHijackDetectedEvent)
