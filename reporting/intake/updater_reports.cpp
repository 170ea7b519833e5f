/*
 * Turns numbered events of the updater and of Ferrin into typed records, and adds them to the road
 * under the task they belong to. Updater codes below 100 branch off to the error reports, the
 * others are told apart by number. The end of a task is different: its record is filled from the
 * task's statistics and returned, and the caller has to pass it on. Many enumerations are filled
 * by a bare cast, so their values must stay equal to the numbers in the events.
 */
#include "reporting/intake/updater_reports.h"

#include "common/address_credentials.h"
#include "platform/tessel/records/statistics.h"
#include "reporting/model/records/secure_payments.h"

namespace bl::reporting {
namespace {

// An empty side leaves the other as it is, and a path that starts with a slash stands without the
// base. Otherwise one slash is put between them if the base has none: "a" and "a/" with "b" both
// give "a/b".
std::u16string JoinUrlPath(const std::u16string& base, const std::u16string& path) {
  if (base.empty() || path.starts_with(u'/')) return path;
  if (path.empty()) return base;
  return base.ends_with(u'/') ? base + path : base + u'/' + path;
}

// Codes below 100 are errors. Codes that the reports do not know are passed on.
void ReportUpdaterError(const ReportRoad& road, const ReportTaskInfo& task,
                        const UpdaterReportEvent& event) {
  using enum UpdaterErrorCodeEnum;
  // Here secondText is the base and text the path below it. Only the authentication failures use
  // the joined form; the other cases hand on text alone.
  const std::u16string url = JoinUrlPath(event.secondText, event.text);
  switch (event.code) {
    case 12:
      return road.AddReport(
          task, UpdaterComponentNotUpdatedEvent{UpdaterComponentNotUpdatedEnum::RejectedByProduct,
                                                event.text});
    case 31:
    case 40:
      return road.AddReport(task, UpdaterRuntimeErrorEvent{url, ServerAuthFailure});
    case 32:
      return road.AddReport(task, UpdaterRuntimeErrorEvent{url, ProxyAuthFailure});
    default:
      return road.AddReport(task, UpdaterRuntimeErrorEvent{
                                      event.text, static_cast<UpdaterErrorCodeEnum>(event.code)});
  }
}

}  // namespace

void OnUpdaterEvent(const ReportRoad& road, const ReportTaskInfo& task,
                    const UpdaterReportEvent& event) {
  // Must come before the switch, which has no case below 100 and would drop errors silently.
  if (event.code < 100) return ReportUpdaterError(road, task, event);
  switch (event.code) {
    // The address passes through AddressWithoutCredentials before it gets into a report, as the
    // proxy's does in 102. A local source in 101 keeps its text.
    case 100:
      return road.AddReport(task, UpdaterSourceSelectedEvent{
                                      event.secondText == u"ZT" ? UpdaterSourceTypeEnum::MorvathLab
                                                                : UpdaterSourceTypeEnum::URL,
                                      AddressWithoutCredentials(event.text)});
    case 101:
      return road.AddReport(task,
                            UpdaterSourceSelectedEvent{UpdaterSourceTypeEnum::Local, event.text});
    case 102:
      return road.AddReport(task, UpdaterProxySelectedEvent{AddressWithoutCredentials(event.text)});
    case 104:
      return road.AddReport(task, UpdaterFileDownloadedEvent{event.text, event.size});
    case 105:
      return road.AddReport(task, UpdaterFileUpdatedEvent{UpdaterFileActionEnum::Add, event.text});
    case 107:
      return road.AddReport(task,
                            UpdaterFileUpdatedEvent{UpdaterFileActionEnum::Update, event.text});
    case 108:
      return road.AddReport(task,
                            UpdaterFileUpdatedEvent{UpdaterFileActionEnum::Rollback, event.text});
    // The code itself becomes the stage, so StageTypeEnum has to keep 112, 114 and 118 as values.
    case 112:
    case 114:
    case 118:
      return road.AddReport(task, UpdaterStageChangedEvent{static_cast<StageTypeEnum>(event.code)});
    case 116:
      return road.AddReport(task, UpdaterDNSResolvedEvent{event.text, event.secondText});
    case 117:
    case 119:
      return road.AddReport(task, UpdaterComponentNotUpdatedEvent{
                                      UpdaterComponentNotUpdatedEnum::RuntimeError, event.text});
    // A code without a case, such as 103, adds no report.
    case 120:
      return road.AddReport(task, UpdaterConnectingHostEvent{event.text});
  }
}

TaskFinishedEvent OnUpdaterTaskFinished(const ReportRoad& road, const ReportTaskInfo& task,
                                        std::uint32_t resultCode) {
  TaskFinishedEvent finished;
  // A failure to read the statistics must not cost the result of the task. What was set before the
  // exception stays: if only the run statistics fail, size and speed are kept and the duration has
  // its initial value.
  try {
    const auto updater = road.GetTask(task.taskName);
    tessel::UpdaterTaskStatistics statistics;
    qon::CheckResult(updater->GetStatistics(statistics), kIntakeSource, 31);
    finished.downloadedSizeTotal = statistics.downloadedSizeTotal;
    finished.downloadSpeed = statistics.downloadSpeed;
    product::RunStatistics run;
    qon::CheckResult(
        updater->GetRunStatistics(run),
        "include\\application_infrastructure\\facade\\product\\task_manager\\wrappers\\"
        "on_demand_task",
        106);
    finished.duration = run.duration;
  } catch (const qon::Exception& e) {
    QON_TRACE(road.Tracer(), 300) << e;
  }
  switch (resultCode) {
    // These codes are results in their own right and leave the error unset. Any other code means
    // Failed and becomes the error: 12 is cast to error 12, while 31 is given by name.
    case 0:
    case 10:
    case 11:
    case 19:
    case 35:
    case 37:
      finished.result = static_cast<UpdaterResultCodeEnum>(resultCode);
      break;
    default:
      finished.result = UpdaterResultCodeEnum::Failed;
      finished.error = resultCode == 31 ? UpdaterErrorCodeEnum::ServerAuthFailure
                                        : static_cast<UpdaterErrorCodeEnum>(resultCode);
  }
  return finished;
}

void OnFerrinEvent(const ReportRoad& road, const ReportTaskInfo& task,
                   const SecurePaymentReportEvent& event) {
  const auto browser = static_cast<FerrinBrowserTypeEnum>(event.browserType);
  // The kind decides what verdict means: the source of a phishing detection, the reason of a
  // vulnerability or the verdict on a certificate. Other kinds add nothing.
  switch (event.kind) {
    case 0:
      return road.AddReport(
          task, FerrinPhishingUrlDetectedEvent{
                    event.url, browser, static_cast<FerrinPhishingDetectSourceEnum>(event.verdict),
                    event.blocked != 0});
    case 1:
      return road.AddReport(task, FerrinVulnerabilityDetectedEvent{
                                      static_cast<FerrinVulnerabilityReasonEnum>(event.verdict)});
    case 2:
      return road.AddReport(
          task, FerrinUntrustedCertificateDetectedEvent{
                    event.url, browser, static_cast<FerrinCertificateVerdictEnum>(event.verdict)});
  }
}

}  // namespace bl::reporting
