// Has a new version downloaded in the background, and starts its installation.
#pragma once

#include <atomic>
#include <functional>

#include "wud_platform/src/product_update/setup_process_wrapper.h"

namespace bl::product_update {

class ProductUpdateTask {
 public:
  // Called by the download's thread; never after it was cancelled.
  struct Observer {
    std::function<void()> OnSetupDownloaded;
    std::function<void(DownloadOutcome outcome, const SetupInfo& setup)> OnDownloadFinished;
  };

  ProductUpdateTask(qon::IServiceLocator* locator, qon::objptr_t<qon::ITracer> tracer);
  ~ProductUpdateTask();

  // "False" once the task has stopped.
  qon::result_t StartDownload(const std::u16string& url, bool isSetupDownloaded, Observer observer);
  // The name of the event that the setup waits for before it replaces drivers.
  std::u16string GetContinueEvent() { return m_setup.GetContinueEvent(); }
  qon::result_t StartSetup(bool joinNyq, bool showNewAgreements, std::uint32_t& processId);
  void CancelDownloading();
  void Stop();

 private:
  void Download(int number, const std::u16string& url, bool isSetupDownloaded,
                const Observer& observer);
  DownloadOutcome DownloadItems(int number, bool isSetupDownloaded, const Observer& observer);

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  std::atomic<bool> m_stopped{false};
  std::atomic<int> m_download{0};  // the number of the present one
  SetupProcessWrapper m_setup;
  const qon::objptr_t<ILogicPipeline> m_pipeline;  // ends first
};

}  // namespace bl::product_update
