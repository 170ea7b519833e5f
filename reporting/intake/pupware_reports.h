// Reports of what potentially unwanted programs do to settings, and of their advertising.
#pragma once

#include "reporting/intake/pupware_detect_event.h"
#include "reporting/intake/report_road.h"

namespace bl::reporting {

// At most one report. Throws when the event cannot be read.
void ProcessPupwareEvent(const ReportRoad& road, std::uint32_t taskId,
                         product::IThreatContext& context, PupwareSettingsChangeResultEnum action);

}  // namespace bl::reporting
