#include "wud_platform/src/product_update/product_update_task.h"

#include "qon/exception.h"
#include "qon/trace.h"
#include "wud_platform/src/product_update/product_update_detail.h"

namespace bl::product_update {

using qon::result_t;

ProductUpdateTask::ProductUpdateTask(qon::IServiceLocator* locator,
                                     qon::objptr_t<qon::ITracer> tracer)
    : m_locator(locator),
      m_tracer(std::move(tracer)),
      m_setup(locator, m_tracer),
      m_pipeline(LogicPipeline::Create(locator)) {}

ProductUpdateTask::~ProductUpdateTask() { Stop(); }

result_t ProductUpdateTask::StartDownload(const std::u16string& url, bool isSetupDownloaded,
                                          Observer observer) {
  if (m_stopped) return qon::sFalse;
  const auto download = [this, number = ++m_download, url, isSetupDownloaded,
                         observer = std::move(observer)] {
    Download(number, url, isSetupDownloaded, observer);
  };
  return m_pipeline->Enqueue(LogicPipelineTask::Create(download, u"product update").Get());
}

void ProductUpdateTask::Download(int number, const std::u16string& url, bool isSetupDownloaded,
                                 const Observer& observer) {
  DownloadOutcome outcome = DownloadOutcome::kNone;
  SetupInfo info;
  const result_t result = qon::Guard(m_tracer.Get(), [&] {
    m_setup.PrepareDownload(url, [this, number] { return number == m_download; });
    outcome = DownloadItems(number, isSetupDownloaded, observer);
    info = m_setup.GetSetupInfo();
  });
  if (number != m_download) return;
  if (!qon::QON_SUCCEEDED(result)) outcome = DownloadOutcome::kNone;
  observer.OnDownloadFinished(outcome, info);
  if (outcome == DownloadOutcome::kDone) detail::CreateUnprotectedKey(m_locator);
}

DownloadOutcome ProductUpdateTask::DownloadItems(int number, bool isSetupDownloaded,
                                                 const Observer& observer) {
  const auto attempt = [&](const char* step, const auto& download) {
    if (number != m_download) return DownloadOutcome::kNone;
    try {
      return download();
    } catch (...) {
      const result_t result = qon::ManageException(m_tracer.Get(), "");
      QON_TRACE(m_tracer, 500) << "product update\t" << step << " failed: " << std::hex << result;
      return DownloadOutcome::kNone;
    }
  };
  const DownloadOutcome outcome =
      attempt("DownloadVerInfo", [&] { return m_setup.DownloadVerInfo(isSetupDownloaded); });
  if (outcome != DownloadOutcome::kDone) return outcome;
  if (!isSetupDownloaded && number == m_download) observer.OnSetupDownloaded();
  return attempt("DownloadRemainingDistributive",
                 [&] { return m_setup.DownloadRemainingDistributive(); });
}

result_t ProductUpdateTask::StartSetup(bool joinNyq, bool showNewAgreements,
                                       std::uint32_t& processId) {
  if (m_stopped) return qon::sFalse;
  return qon::Guard(m_tracer.Get(), [&]() -> result_t {
    const auto trace = [&](std::uint32_t line, const char* call, result_t result) {
      return qon::TraceFailedResult(m_tracer.Get(), "task", line, call, result);
    };
    result_t result =
        trace(115, "detail::CreateProtectedKey()", detail::CreateProtectedKey(m_locator));
    if (!qon::QON_SUCCEEDED(result)) return result;
    result = trace(116, "detail::CreateUnprotectedKey()", detail::CreateUnprotectedKey(m_locator));
    if (!qon::QON_SUCCEEDED(result)) return result;

    std::u16string parameters = u"-s -force" + GetProtectedKeyLocation().MakeResultKeySwitch() +
                                GetUnprotectedKeyLocation(m_locator).MakeResultKeySwitch();
    if (joinNyq) parameters += u" /pJOINNYQ=1";
    parameters += u" /pSHOULD_SHOW_NEW_AGREEMENTS=";
    parameters += showNewAgreements ? u'1' : u'0';
    processId = m_setup.StartSetupExe(parameters);
    return qon::sOk;
  });
}

void ProductUpdateTask::CancelDownloading() {
  if (m_stopped) return;
  QON_TRACE(m_tracer, 700) << "product update\tProductUpdateTask::CancelDownloading";
  ++m_download;
  m_setup.CancelDownloading();
}

void ProductUpdateTask::Stop() {
  QON_TRACE(m_tracer, 700) << "product update\tProductUpdateTask::Stop";
  m_stopped = true;
  m_setup.StopDownloading();
}

}  // namespace bl::product_update
