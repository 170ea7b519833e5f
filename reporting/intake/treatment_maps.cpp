/*
 * Translates the number of a treatment action, or of a failure reason, into the enumeration that a
 * report has for it. Malware and suspicion share one template, while riskware has a shorter switch
 * of its own. These HIPS maps trace an action they do not translate and return nothing, so their
 * caller has no result to report. The other two maps take no tracer and are silent. No state is
 * kept between calls.
 */
#include "reporting/intake/treatment_maps.h"

#include "qon/trace.h"

namespace bl::reporting {
namespace {

using namespace product::threat_action;

constexpr const char* kSuffix = " threats_disinfect::Actions: ";

// Malware and suspicious programs have the same results under names of their own.
template <class Result>
std::optional<Result> MapHipsAction(qon::ITracer* tracer, std::uint32_t actions, const char* kind) {
  // These are the values of the result enumerations themselves, as a template can't use the
  // differing names of the two types. Both types have to keep these numbers. The names are close
  // to those of the actions: kDelete comes in, kDeleted goes out, so a deletion returns 2.
  enum : std::int32_t {
    kTerminated = 1,
    kDeleted = 2,
    kIgnored = 3,
    kCured = 4,
    kDeletedOnReboot = 5,
    kCuredOnReboot = 6
  };
  const auto trace = [&](const char* text) {
    QON_TRACE(tracer, 500) << text << " HIPS " << kind << kSuffix << actions;
  };
  switch (actions) {
    case kTerminate:
      return Result{kTerminated};
    case kDelete:
      return Result{kDeleted};
    // Both cures are traced and still reported, as 4. The trace is no sign of a lost result here,
    // unlike in the cases below.
    case kCure:
    case kSpecialCure:
      trace("Possible duplicate");
      return Result{kCured};
    case kCureOnReboot:
      return Result{kCuredOnReboot};
    case kDeleteOnReboot:
      return Result{kDeletedOnReboot};
    case kSkip:
      return Result{kIgnored};
    case kAddToExclusions:
      trace("Skipped");
      return std::nullopt;
    default:
      trace("Unknown");
      return std::nullopt;
  }
}

}  // namespace

std::optional<ApplicationControlMalwareProcessedResultEnum> MapHipsMalwareAction(
    qon::ITracer* tracer, std::uint32_t actions) {
  return MapHipsAction<ApplicationControlMalwareProcessedResultEnum>(tracer, actions, "malware");
}

std::optional<ApplicationControlSuspicionProcessedResultEnum> MapHipsSuspicionAction(
    qon::ITracer* tracer, std::uint32_t actions) {
  return MapHipsAction<ApplicationControlSuspicionProcessedResultEnum>(tracer, actions,
                                                                       "suspicion");
}

// There is no case for a cure: kCure and kCureOnReboot, which are 4 and 6 for malware, return
// nothing here and are traced as "Unknown".
std::optional<ApplicationControlRiskwareProcessedResultEnum> MapHipsRiskwareAction(
    qon::ITracer* tracer, std::uint32_t actions) {
  using enum ApplicationControlRiskwareProcessedResultEnum;
  switch (actions) {
    case kTerminate:
      return RiskwareTerminated;
    case kDelete:
      return RiskwareDeleted;
    case kDeleteOnReboot:
      return RiskwareWillBeDeletedOnReboot;
    case kSkip:
      return RiskwareIgnored;
    default:
      QON_TRACE(tracer, 500) << (actions == kAddToExclusions ? "Skipped" : "Unknown")
                             << " HIPS riskware" << kSuffix << actions;
      return std::nullopt;
  }
}

// Unlike the HIPS maps, this one reports an exclusion, but gives nothing for kTerminate. Where
// actions share a result, the report can't tell them apart, as with kQuarantine and kBackup.
std::optional<AntimalwareActionEnum> MapTreatAction(std::uint32_t actions) {
  switch (actions) {
    case kCure:
    case kSpecialCure:
      return AntimalwareActionEnum::Cure;
    case kDelete:
    case kDeleteArchive:
      return AntimalwareActionEnum::Delete;
    case kQuarantine:
    case kBackup:
      return AntimalwareActionEnum::Backup;
    case kAddToExclusions:
      return AntimalwareActionEnum::AddToExclusion;
    case kCureOnReboot:
      return AntimalwareActionEnum::CureOnReboot;
    case kDeleteOnReboot:
      return AntimalwareActionEnum::DeleteOnReboot;
    case kSkip:
    case kCancel:
      return AntimalwareActionEnum::Skip;
    default:
      return std::nullopt;
  }
}

// Has a result for every number, so callers need no check: one without a case becomes Other.
AntimalwareProcessingFailureReasonEnum MapNotCuredReason(std::uint32_t reason) {
  using enum AntimalwareProcessingFailureReasonEnum;
  using product::NotCuredReason;
  switch (static_cast<NotCuredReason>(reason)) {
    case NotCuredReason::kNotCurable:
      return NotCurable;
    case NotCuredReason::kLocked:
      return Locked;
    case NotCuredReason::kAccessDenied:
      return AccessDenied;
    case NotCuredReason::kCancelled:
      return Cancelled;
    case NotCuredReason::kWriteProtected:
      return WriteProtected;
    case NotCuredReason::kPostponed:
      return Postponed;
    case NotCuredReason::kCopyFailed:
      return CopyFailed;
    case NotCuredReason::kWriteError:
      return WriteError;
    case NotCuredReason::kOutOfSpace:
      return OutOfSpace;
    case NotCuredReason::kReadError:
      return ReadError;
    case NotCuredReason::kDeviceNotReady:
      return DeviceNotReady;
    case NotCuredReason::kNotFound:
      return NotFound;
    case NotCuredReason::kReadOnly:
      return ReadOnly;
    default:
      return Other;
  }
}

}  // namespace bl::reporting
