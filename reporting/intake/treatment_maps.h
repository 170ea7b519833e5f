// What a treatment of a threat is in the various reports. Nothing for what is not reported.
#pragma once

#include <optional>

#include "platform/product/anti_malware.h"
#include "platform/qon/tracer.h"
#include "reporting/model/records/antimalware.h"
#include "reporting/model/records/application_control.h"

namespace bl::reporting {

// An `actions` value is a single product::threat_action.
std::optional<ApplicationControlMalwareProcessedResultEnum> MapHipsMalwareAction(
    qon::ITracer* tracer, std::uint32_t actions);
std::optional<ApplicationControlSuspicionProcessedResultEnum> MapHipsSuspicionAction(
    qon::ITracer* tracer, std::uint32_t actions);
// Adware has the same results.
std::optional<ApplicationControlRiskwareProcessedResultEnum> MapHipsRiskwareAction(
    qon::ITracer* tracer, std::uint32_t actions);
std::optional<AntimalwareActionEnum> MapTreatAction(std::uint32_t actions);
AntimalwareProcessingFailureReasonEnum MapNotCuredReason(std::uint32_t reason);

}  // namespace bl::reporting
