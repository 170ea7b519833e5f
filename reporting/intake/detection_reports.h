// Reports of what the anti-malware component finds and what it does about it. The same events
// become different reports, by the kind of threat and by the task that has found it.
#pragma once

#include "platform/product/anti_malware.h"
#include "reporting/intake/report_road.h"

namespace bl::reporting {

// These throw when a report cannot be made; reports of the threat's other objects stand. An
// `action` is a single product::threat_action.
void OnDetect(const ReportRoad& road, product::IThreatContext& context);
void OnTreatAction(const ReportRoad& road, std::uint32_t action, product::IThreatContext& context,
                   result_t result);
void OnTreated(const ReportRoad& road, std::uint32_t action, product::IThreatContext& context);
void OnUntreated(const ReportRoad& road, std::uint32_t action, product::IThreatContext& context);

// One change of a malicious program was undone, or all of them.
void OnRollbackActions(const ReportRoad& road, product::IThreatContext& context,
                       const product::RollbackActionInfo& action);
void OnMalwareRolledBack(const ReportRoad& road, product::IThreatContext& context);

}  // namespace bl::reporting
