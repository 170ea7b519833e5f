// Drives the setup program of a new version: fetches it, has it fetch the rest, and starts it as
// the installer.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/windows/named_event.h"
#include "qon/proxy_question.h"
#include "wud_platform/bl/interfaces/agreements.h"
#include "wud_platform/bl/logic_pipeline.h"
#include "wud_platform/src/product_update/cmd_pipes.h"
#include "wud_platform/src/product_update/file_downloader.h"
#include "wud_platform/src/product_update/setup_program.h"

namespace bl::product_update {

using qon::Proxy;
using qon::result_t;

// What is known of a downloaded version.
struct SetupInfo {
  std::u16string setupPath;
  std::vector<AgreementInfo> nyqAgreements;
  std::vector<AgreementInfo> eulaAgreements;
  std::uint64_t setupSize = 0;  // in bytes
};

// Tells a setup program that it may replace drivers, also one that an earlier run of the service
// has started.
void LetSetupGoOn(qon::IServiceLocator* locator, qon::ITracer* tracer,
                  const std::u16string& continueEvent);

class SetupProcessWrapper {
 public:
  SetupProcessWrapper(qon::IServiceLocator* locator, qon::objptr_t<qon::ITracer> tracer);
  ~SetupProcessWrapper();
  SetupProcessWrapper(const SetupProcessWrapper&) = delete;

  // These throw what does not come from the server or the program. Before each download the first
  // says what is to be fetched, and for how long.
  void PrepareDownload(const std::u16string& url, std::function<bool()> isWanted);
  DownloadOutcome DownloadVerInfo(bool isSetupDownloaded);
  DownloadOutcome DownloadRemainingDistributive();
  SetupInfo GetSetupInfo() const;
  const std::u16string& GetContinueEvent() const { return m_continueInstallName; }
  // Gives the id of the installer's process.
  std::uint32_t StartSetupExe(const std::u16string& parameters);

  // These may come from other threads. After a cancellation all can begin again, after a stop
  // nothing.
  void CancelDownloading();
  void StopDownloading();

 private:
  enum Item : std::uint32_t { kVersionInformation = 1, kRemainingDistributive = 3 };

  // To a program that runs, and to the user whom it may ask. Both end with it.
  struct Channel : CmdPipes {
    qon::ProxyQuestion question;
    bool isDownloader = false;  // that waits for the next item
  };

  // The program as it was verified. Until it runs, nobody changes it, and nobody stops the wrapper.
  struct HeldSetup {
    qon::objptr_t<qon::IStream> program;
    std::unique_lock<std::recursive_mutex> lock;
  };

  DownloadOutcome DownloadSetup();
  bool IsSetupTrusted() const;
  HeldSetup HoldSetup(const char16_t* step, const std::function<bool()>& isWanted) const;
  std::shared_ptr<Channel> StartDownloaderProcess();
  std::shared_ptr<Channel> StartChild(const std::u16string& parameters, std::uint32_t& processId);

  DownloadOutcome Exchange(Item item);
  DownloadOutcome RequestItem(Channel& channel, Item item);
  void AddAgreement(MessageReader& message);
  void PromptProxySettings(Channel& channel, Proxy& refused);
  void EndExchange();
  void WaitForDriverInstallation();

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;

  windows::NamedEvent m_driverInstallStarted, m_continueInstall;
  std::u16string m_driverInstallStartedName, m_continueInstallName;

  std::atomic<bool> m_stopped{false};
  FileDownloader m_fileDownloader;

  // Of the thread that downloads.
  std::u16string m_url;
  std::function<bool()> m_isWanted;
  SetupInfo m_info;

  mutable std::recursive_mutex m_lock;  // guards the next; held while a program is started
  std::shared_ptr<Channel> m_mainCmdPipes;

  const qon::objptr_t<ILogicPipeline> m_pipeline;  // ends first
};

}  // namespace bl::product_update
