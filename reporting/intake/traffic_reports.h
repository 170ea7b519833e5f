// What the guards of the network, the web, mail and programs tell of single events. Each function
// takes up the messages that are its own, and ignores all others.
#pragma once

#include "reporting/intake/report_road.h"

namespace bl::reporting {

void OnNetworkAttack(const ReportRoad& road, qon::RecordRef message);
void OnFirewallPacket(const ReportRoad& road, qon::RecordRef message);
void OnAntiBannerUrl(const ReportRoad& road, qon::RecordRef message);
void OnWebScanObject(const ReportRoad& road, qon::RecordRef message);
void OnHipsObjectStatus(const ReportRoad& road, qon::RecordRef message);
void OnAntispamMessage(const ReportRoad& road, qon::RecordRef message);

// These two only count.
void OnWebStatistics(const ReportRoad& road, qon::RecordRef message);
void OnApplicationBlockStatistics(const ReportRoad& road, qon::RecordRef message);

}  // namespace bl::reporting
