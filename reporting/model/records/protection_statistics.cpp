#include "reporting/model/records/protection_statistics.h"

QON_RECORD(bl::reporting::OnAccessScanStatistics)
QON_RECORD(bl::reporting::OnDemandScanStatistics)
QON_RECORD(bl::reporting::ApplicationControlStatistics)
QON_RECORD(bl::reporting::SystemWatcherStatistics)
QON_RECORD(bl::reporting::MalwareUrlStatistics)
QON_RECORD(bl::reporting::PhishingUrlStatistics)
QON_RECORD(bl::reporting::AntispamStatistics)
QON_RECORD(bl::reporting::BannerStatistics)
QON_RECORD(bl::reporting::NetworkAttackStatistics)
QON_RECORD(bl::reporting::ApplicationBlockingStatistics)
