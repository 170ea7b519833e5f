#include "wud_platform/src/product_update/setup_process_wrapper.h"

#include <string.h>

#include "common/tag_param_resolver.h"
#include "platform/product/self_defence.h"
#include "platform/windows/child_process.h"
#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/system.h"
#include "wud_platform/bl/interfaces/self_protected_processes.h"
#include "wud_platform/src/product_update/product_update_detail.h"

namespace bl::product_update {
namespace {

constexpr const char* kSource = "setup_process_wrapper";
constexpr int kProxyRetries = 3;
// How the program tells that it has no credentials for the proxy.
constexpr std::uint32_t kProxyRefused = 6;

std::u16string MakeEventName() { return u"Global\\" + qon::GuidToString(qon::CreateGuid()); }

DownloadOutcome ToOutcome(std::uint32_t result) {
  switch (result) {
    case 0:
      return DownloadOutcome::kDone;
    case 1:
    case kProxyRefused:
      return DownloadOutcome::kFailed;
    case 4:
      return DownloadOutcome::kNotFound;
    case 5:
      return DownloadOutcome{3};
    default:
      return DownloadOutcome::kNone;
  }
}

struct RefusedProxy : Proxy {
  ~RefusedProxy() {
    ::explicit_bzero(credentials.password.data(), credentials.password.size() * 2);
  }
};

void RequireSuccess(qon::ITracer* tracer, std::uint32_t line, const char* call, result_t result) {
  qon::RequireResult(tracer, kSource, line, call, result);
}

// The guard may be missing or refuse to pause.
void LetGoOn(qon::IServiceLocator* locator, qon::ITracer* tracer, windows::NamedEvent& event) {
  const auto guard = qon::TryGetInterface<ISelfProtectedProcesses>(locator);
  if (guard) qon::Guard(tracer, [&] { return guard->Pause(); });
  event.Set();
}

}  // namespace

void LetSetupGoOn(qon::IServiceLocator* locator, qon::ITracer* tracer,
                  const std::u16string& continueEvent) {
  windows::NamedEvent event;
  if (event.Open(continueEvent)) LetGoOn(locator, tracer, event);
}

SetupProcessWrapper::SetupProcessWrapper(qon::IServiceLocator* locator,
                                         qon::objptr_t<qon::ITracer> tracer)
    : m_locator(locator),
      m_tracer(std::move(tracer)),
      m_driverInstallStartedName(MakeEventName()),
      m_continueInstallName(MakeEventName()),
      m_fileDownloader(locator, m_tracer),
      m_pipeline(LogicPipeline::Create(locator)) {
  m_driverInstallStarted.Create(m_driverInstallStartedName);
  m_continueInstall.Create(m_continueInstallName);
}

SetupProcessWrapper::~SetupProcessWrapper() { StopDownloading(); }

void SetupProcessWrapper::PrepareDownload(const std::u16string& url,
                                          std::function<bool()> isWanted) {
  m_isWanted = [this, isWanted = std::move(isWanted)] { return !m_stopped && isWanted(); };
  m_url.clear();
  CreateTagParamResolver(m_locator)->ResolveUrl(url, m_url);
  QON_TRACE(m_tracer, 500) << "product update\tUrl: " << url << ", resolved: " << m_url;
}

DownloadOutcome SetupProcessWrapper::DownloadSetup() {
  qon::Check(!m_url.empty(), kSource, 135);
  if (m_stopped) throw qon::RuntimeError(kSource, 0, u"Stopped in CreateDownloader");
  // What anybody else can have put there counts for nothing.
  if (!IsSetupFolderSafe(m_locator)) MakeSetupFolder(m_locator);
  return m_fileDownloader.Download(m_url, GetSetupPath(m_locator), m_isWanted);
}

// A setup that was there counts only while it is whole. One that cannot be checked now is neither
// used nor fetched again.
DownloadOutcome SetupProcessWrapper::DownloadVerInfo(bool isSetupDownloaded) {
  if (!isSetupDownloaded || !IsSetupTrusted()) {
    const DownloadOutcome outcome = DownloadSetup();
    if (outcome != DownloadOutcome::kDone) return outcome;
  }
  return Exchange(kVersionInformation);
}

DownloadOutcome SetupProcessWrapper::DownloadRemainingDistributive() {
  return Exchange(kRemainingDistributive);
}

bool SetupProcessWrapper::IsSetupTrusted() const {
  qon::objptr_t<qon::IStream> program;
  const result_t result = HoldTrustedSetup(m_locator, m_tracer.Get(), m_isWanted, program);
  if (result != qon::eInvalidSignature) qon::CheckResult(result, kSource, 308);
  return result == qon::sOk;
}

SetupInfo SetupProcessWrapper::GetSetupInfo() const {
  SetupInfo info = m_info;
  info.setupPath = GetSetupPath(m_locator);
  qon::filesystem::GetFileSize(info.setupPath, info.setupSize);
  return info;
}

// The check of a large program takes long: whoever cancels or stops it is not kept waiting.
SetupProcessWrapper::HeldSetup SetupProcessWrapper::HoldSetup(
    const char16_t* step, const std::function<bool()>& isWanted) const {
  HeldSetup held;
  const result_t result = HoldTrustedSetup(m_locator, m_tracer.Get(), isWanted, held.program);
  held.lock = std::unique_lock(m_lock);
  if (!isWanted()) throw qon::RuntimeError(kSource, 0, std::u16string(u"Stopped in ") + step);
  if (result != qon::sOk) throw qon::ResultCodeException(kSource, 308, result);
  return held;
}

std::shared_ptr<SetupProcessWrapper::Channel> SetupProcessWrapper::StartDownloaderProcess() {
  {
    std::scoped_lock lock(m_lock);
    if (m_mainCmdPipes && m_mainCmdPipes->isDownloader) return m_mainCmdPipes;
  }
  const HeldSetup held = HoldSetup(u"StartDownloaderProcess", m_isWanted);
  std::uint32_t processId = 0;
  const auto channel = StartChild(u"/c", processId);
  channel->isDownloader = true;
  return channel;
}

// The program stays suspended until the self-defence guards it.
std::shared_ptr<SetupProcessWrapper::Channel> SetupProcessWrapper::StartChild(
    const std::u16string& parameters, std::uint32_t& processId) {
  EndExchange();
  m_mainCmdPipes = std::make_shared<Channel>();

  qon::objptr_t<product::ISelfDefenceControl> selfDefence;
  RequireSuccess(
      m_tracer.Get(), 344, "qon::GetInterface(ts_qon::GetSL(), selfDefence.Ref())",
      m_locator->GetService(product::ISelfDefenceControl::iid, 0, selfDefence.RefVoid()));
  const std::u16string path = GetSetupPath(m_locator);
  windows::SuspendedProcess process;
  const bool isCreated = process.Create(
      {.path = path,
       .commandLine = u'"' + path + u"\" " + parameters,
       .environment = {{u"ZT_SETUP_LOG_FOLDER", ExpandVariableOrThrow(m_locator, u"%TraceRoot%")},
                       {u"ZT_SETUP_TEMP_FOLDER", GetSetupFolder(m_locator)}},
       .standardInput = m_mainCmdPipes->GetClientEnd()});
  RequireSuccess(m_tracer.Get(), 350, "detail::CreateProcessW",
                 isCreated ? qon::sOk : qon::Win32ErrorToResult(windows::GetLastError()));
  m_mainCmdPipes->OnProgramStarted();
  RequireSuccess(m_tracer.Get(), 353, "selfDefence->SetProcessesProtection",
                 selfDefence->SetProcessesProtection({process.Id()}, true));
  RequireSuccess(m_tracer.Get(), 354, "selfDefence->RegisterInvisibleProcess",
                 selfDefence->RegisterInvisibleProcess(process.Id()));
  RequireSuccess(m_tracer.Get(), 355, "detail::ResumeThread",
                 process.Resume() ? qon::sOk : qon::Win32ErrorToResult(windows::GetLastError()));
  processId = process.Id();
  return m_mainCmdPipes;
}

DownloadOutcome SetupProcessWrapper::Exchange(Item item) {
  const auto channel = StartDownloaderProcess();
  try {
    std::u16string localization;
    ExpandVariable(m_locator, u"%Localization%", localization);
    channel->WriteMessage(MessageWriter(MessageId::Localization).Add(localization));
    return RequestItem(*channel, item);
  } catch (...) {
    // The program has gone, or its channel was closed: the next attempt starts a new one.
    std::scoped_lock lock(m_lock);
    channel->isDownloader = false;
    throw;
  }
}

DownloadOutcome SetupProcessWrapper::RequestItem(Channel& channel, Item item) {
  const auto ask = [&] {
    channel.WriteMessage(MessageWriter(MessageId::DownloadDistrItem).Add(std::uint32_t{item}));
  };
  ask();
  RefusedProxy proxy;
  for (int retries = kProxyRetries;;) {
    MessageReader message = channel.ReadMessage();
    switch (message.Id()) {
      case MessageId::KeepAlive:
        break;
      case MessageId::DownloadDistrItemResult: {
        const std::uint32_t result = message.ReadNumber();
        QON_TRACE(m_tracer, 500) << "product update\tDownloadDistrItem item: " << item
                                 << ", res: " << result;
        if (result != kProxyRefused || retries-- == 0) return ToOutcome(result);
        PromptProxySettings(channel, proxy);
        ask();
        break;
      }
      case MessageId::VersionInfo: {
        const std::size_t eula = message.ReadText().size(), nyq = message.ReadText().size();
        QON_TRACE(m_tracer, 500) << "product update\tGot VersionInfo, eula len: " << eula
                                 << ", nyq len: " << nyq
                                 << ", distr size: " << message.ReadNumber();
        break;
      }
      case MessageId::Agreement:
        AddAgreement(message);
        break;
      default:
        QON_TRACE(m_tracer, 300) << "product update\tUnknown message id " << message.Id();
    }
  }
}

void SetupProcessWrapper::AddAgreement(MessageReader& message) {
  AgreementInfo agreement;
  agreement.locale = message.ReadWideText();
  agreement.path = message.ReadWideText();
  const bool isForCloudNetwork = message.ReadNumber() == 0;
  (isForCloudNetwork ? m_info.nyqAgreements : m_info.eulaAgreements)
      .push_back(std::move(agreement));
}

void SetupProcessWrapper::PromptProxySettings(Channel& channel, Proxy& refused) {
  const auto proxies = qon::TryGetInterface<qon::IAsyncProxyCredentialsProvider>(m_locator);
  if (!proxies) return;
  QON_TRACE(m_tracer, 500) << "product update\tPrompting proxy settings...";
  const result_t result = channel.question.Ask(*proxies, refused);
  QON_TRACE(m_tracer, 500) << "product update\tPrompting proxy settings done: " << std::hex
                           << result;
  if (!qon::QON_SUCCEEDED(result)) return;
  channel.WriteMessage(MessageWriter(MessageId::ProxyCredentials)
                           .Add(refused.credentials.userName)
                           .Add(refused.credentials.password));
}

// Even while the user is asked.
void SetupProcessWrapper::EndExchange() {
  if (!m_mainCmdPipes) return;
  m_mainCmdPipes->question.Cancel();
  m_mainCmdPipes->Close();
  m_mainCmdPipes.reset();
}

std::uint32_t SetupProcessWrapper::StartSetupExe(const std::u16string& parameters) {
  const HeldSetup held = HoldSetup(u"StartSetupExe", [this] { return !m_stopped; });
  std::uint32_t processId = 0;
  const auto channel = StartChild(parameters, processId);
  const auto wait = [this] { WaitForDriverInstallation(); };
  m_pipeline->Enqueue(LogicPipelineTask::Create(wait, u"setup process").Get());
  channel->WriteMessage(MessageWriter(MessageId::DriverInstallEvents)
                            .Add(m_driverInstallStartedName)
                            .Add(m_continueInstallName));
  return processId;
}

// The new version replaces drivers that guard the product's own processes. It waits for this
// answer.
void SetupProcessWrapper::WaitForDriverInstallation() {
  QON_TRACE(m_tracer, 700) << "Drv inst wait start";
  if (m_stopped || !m_driverInstallStarted.Wait() || m_stopped) {
    QON_TRACE(m_tracer, 700) << "Drv inst wait interrupted";
    return;
  }
  QON_TRACE(m_tracer, 700) << "Drv inst started";
  LetGoOn(m_locator, m_tracer.Get(), m_continueInstall);
}

void SetupProcessWrapper::CancelDownloading() {
  std::scoped_lock lock(m_lock);
  if (m_stopped) return;
  QON_TRACE(m_tracer, 500) << "product update\tSetupProcessWrapper::CancelDownloading "
                              "fileDownloader valid: 1";
  m_fileDownloader.CancelDownloading();
  EndExchange();
}

void SetupProcessWrapper::StopDownloading() {
  {
    std::scoped_lock lock(m_lock);
    if (m_stopped.exchange(true)) return;
    QON_TRACE(m_tracer, 500) << "product update\tSetupProcessWrapper::StopDownloading "
                                "fileDownloader valid: 1";
    EndExchange();
  }
  // Outside the lock, which the running download may need for its end.
  m_fileDownloader.Stop();
  m_driverInstallStarted.Set();
  // An installation that waits goes on: the self-defence ends with the product.
  m_continueInstall.Set();
  m_pipeline->Stop();
}

}  // namespace bl::product_update
