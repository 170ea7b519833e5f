#include "wud_platform/src/product_update/installation.h"

#include <optional>

#include "qon/datetime.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/sync.h"
#include "qon/trace.h"
#include "wud_platform/src/product_update/product_update.h"

namespace bl::product_update {
namespace {

constexpr std::uint32_t kLastCategory = 12;
constexpr int kMostLooks = 12;
constexpr int kMostLooksAtAProgram = 288;  // a day

using Event = ProductUpdate::Event;

// For the user, who knows only the declared ones.
std::uint32_t ErrorCategoryFromValue(qon::ITracer* tracer, std::uint32_t value) {
  if (value <= kLastCategory) return value;
  QON_TRACE(tracer, 300) << "Unknown setup::ErrorCategory: " << value;
  return kUnknownCategory;
}

}  // namespace

Installation::Installation(qon::IServiceLocator* locator, qon::objptr_t<qon::ITracer> tracer,
                           UpdateRecord& record, const NewAgreements& agreements,
                           UpdateStatistics& statistics, qon::objptr_t<IBalloonQueue> balloons,
                           Owner owner)
    : m_locator(locator),
      m_tracer(std::move(tracer)),
      m_record(record),
      m_agreements(agreements),
      m_statistics(statistics),
      m_balloons(std::move(balloons)),
      m_owner(std::move(owner)),
      m_watcher(locator, [this](std::uint32_t processId) {
        QON_TRACE(m_tracer, 700) << "Process finished, pid: " << processId;
        m_owner.Run([=, this] { OnEnded(processId); });
      }) {}

// --- The download ---

void Installation::StartDownload() {
  const std::uint32_t download = ++m_download;
  const auto onSetupDownloaded = [this] { m_owner.Post(Event::SetupDownloaded{}); };
  const auto onFinished = [=, this](DownloadOutcome outcome, const SetupInfo& setup) {
    m_owner.Run([=, this] { OnDownloadFinished(download, outcome, setup); });
  };
  ReleaseSetupForUser();
  const result_t started = qon::Guard(m_tracer.Get(), [&] {
    PrepareFolder();
    return GetDownloader()->StartDownload(m_record.distributiveUrl.Get(),
                                          m_record.isSetupDownloaded.Get(),
                                          {onSetupDownloaded, onFinished});
  });
  // Nobody else would tell of its end.
  if (started != qon::sOk) m_owner.Post(Event::DownloadFinished{false, download});
}

// What lies there may be left of another offer: it would count as the beginning of this one.
void Installation::PrepareFolder() {
  const std::u16string path = GetSetupPath(m_locator);
  if (m_record.setupPath.Get() == path) return;
  m_record.isSetupDownloaded.Reset();
  MakeSetupFolder(m_locator);
  m_record.setupPath.Set(path);
}

std::shared_ptr<ProductUpdateTask> Installation::GetDownloader() {
  std::scoped_lock lock(m_lock);
  if (!m_downloader) m_downloader = std::make_shared<ProductUpdateTask>(m_locator, m_tracer);
  if (m_isStopping) m_downloader->Stop();
  return m_downloader;
}

void Installation::CancelDownload() {
  ++m_download;
  if (const auto downloader = qon::CopyUnder(m_lock, m_downloader)) downloader->CancelDownloading();
}

// Its end waits for its thread, so no lock is held then.
void Installation::ReleaseDownloader() { qon::TakeUnder(m_lock, m_downloader); }

void Installation::OnDownloadFinished(std::uint32_t download, DownloadOutcome outcome,
                                      const SetupInfo& setup) {
  if (IsOutdated(download)) return;
  QON_TRACE(m_tracer, 700) << "OnDownloadDistributiveFinished, result: "
                           << static_cast<std::int32_t>(outcome);
  const auto keep = [&] {
    m_record.isDistributiveDownloaded.Set(true);
    m_agreements.Read(setup);
    m_record.setupSize.Set(setup.setupSize);
  };
  // A version whose agreements nobody can read is fetched again.
  const bool isDone =
      outcome == DownloadOutcome::kDone && qon::QON_SUCCEEDED(qon::Guard(m_tracer.Get(), keep));
  m_owner.Post(Event::DownloadFinished{isDone, download});
}

void Installation::RemoveSetup() {
  ReleaseDownloader();
  ReleaseSetupForUser();
  m_record.setupPath.Reset();
  const std::u16string folder = GetSetupFolder(m_locator);
  if (qon::filesystem::CheckExists(folder) != qon::sOk) return;
  const result_t result = qon::filesystem::RemoveAll(folder);
  QON_TRACE(m_tracer, 700) << "Removed distr, path: " << folder << ", res: " << std::hex << result;
}

// --- The start ---

void Installation::Start() {
  ReleaseDownloader();
  const result_t started = qon::Guard(m_tracer.Get(), [this] { return StartSetup(); });
  const bool isUntrusted = started == qon::eInvalidSignature || started == qon::eNotReady;
  if (isUntrusted || (started != qon::sOk && m_isStopping)) {
    m_owner.Post(Event::SetupLost{});
  } else if (started != qon::sOk) {
    Fail();
  }
}

result_t Installation::StartSetup() {
  const bool showAfter = m_agreements.ShowAfter();
  const auto downloader = GetDownloader();
  m_record.continueInstall.Set(downloader->GetContinueEvent());
  std::uint32_t processId = 0;
  const result_t result =
      downloader->StartSetup(m_agreements.ShouldJoinNyq(), showAfter, processId);
  if (result != qon::sOk) return result;
  Watch(processId, Starter::kService);
  m_record.isForceUpdateInProgress.Set(u"1");
  return qon::sOk;
}

// The program that the user interface starts has the same right to be trusted as ours: it stays as
// it was verified until it is downloaded anew or given up.
result_t Installation::GetCommandForUser(std::u16string& path, std::u16string& parameters) {
  qon::objptr_t<qon::IStream> setup;
  const auto isWanted = [this] { return !m_isStopping; };
  if (HoldTrustedSetup(m_locator, m_tracer.Get(), isWanted, setup) != qon::sOk) {
    return qon::eAccessDenied;
  }
  {
    std::scoped_lock lock(m_lock);
    std::swap(m_setupForUser, setup);
  }
  // What an earlier attempt has told says nothing of this one, unless it has succeeded.
  if (!IsWatching() && !HasSucceeded(Starter::kUser)) {
    detail::CreateUnprotectedKey(m_locator);
    m_looks = 0;
  }
  const bool knowsEula = m_record.notAcceptedEula.Get().empty();
  const bool knowsNyq = m_record.notAcceptedNyq.Get().empty();
  path = GetSetupPath(m_locator);
  parameters = u" /u";
  if (knowsEula) parameters += u'e';
  if (knowsNyq) parameters += u'k';
  if (knowsEula) parameters += u" /pAGREETOEULA=1";
  if (knowsNyq && m_agreements.IsNyqMember()) parameters += u" /pJOINNYQ=1";
  parameters += GetUnprotectedKeyLocation(m_locator).MakeResultKeySwitch();
  QON_TRACE(m_tracer, 700) << "path: " << path << ", params: " << parameters;
  return qon::sOk;
}

void Installation::ReleaseSetupForUser() { qon::TakeUnder(m_lock, m_setupForUser); }

// --- The end ---

// A program that cannot be watched may still tell how it goes: whoever looks for its result finds
// it.
void Installation::Watch(std::uint32_t processId, Starter starter) {
  QON_TRACE(m_tracer, 700) << "Setup pid: " << processId;
  {
    std::scoped_lock lock(m_lock);
    m_watched[processId] = starter;
  }
  const result_t watched = m_watcher.Watch(processId);
  if (qon::QON_SUCCEEDED(watched)) return;
  QON_TRACE(m_tracer, 300) << "Failed to open process pid " << processId << ": " << std::hex
                           << watched;
  std::scoped_lock lock(m_lock);
  m_watched.erase(processId);
}

void Installation::OnEnded(std::uint32_t processId) {
  std::optional<Starter> starter;
  {
    std::scoped_lock lock(m_lock);
    if (const auto found = m_watched.extract(processId)) starter = found.mapped();
  }
  // One that fails while another runs, as two users may have started it, says nothing of that one.
  if (!starter || (IsWatching() && !HasSucceeded(*starter))) return;
  if (ProcessResult(*starter)) return End();
  if (!IsWatching()) Fail();
}

bool Installation::HasSucceeded(Starter starter) const {
  std::uint32_t category = 0;
  return FindResult(starter).ReadDwordValue(m_locator, "ErrorCategory", category) >= 0 &&
         category == 0;
}

// A service that was killed has not given the program the word that it may wait for.
void Installation::Resume(Starter starter) {
  if (starter == Starter::kService) {
    LetSetupGoOn(m_locator, m_tracer.Get(), m_record.continueInstall.Get());
  }
  ProcessResult(starter);
}

bool Installation::IsWatching() const {
  std::scoped_lock lock(m_lock);
  return !m_watched.empty();
}

void Installation::LookForResult(Starter starter) {
  const bool isRunning = IsWatching();
  const bool isLast = ++m_looks >= (isRunning ? kMostLooksAtAProgram : kMostLooks);
  // A program may have told, and still show that to a user who has gone.
  if ((!isRunning || isLast) && ProcessResult(starter)) return;
  if (isLast) Fail();
}

void Installation::End() {
  m_looks = 0;
  std::scoped_lock lock(m_lock);
  m_watched.clear();
}

void Installation::Fail() { m_owner.Post(Event::InstallFinished{kUnknownCategory, false}); }

void Installation::Stop() {
  m_isStopping = true;
  m_watcher.Stop();
  if (const auto downloader = qon::CopyUnder(m_lock, m_downloader)) downloader->Stop();
}

RegistryLocation Installation::FindResult(Starter starter) const {
  return starter == Starter::kUser ? GetUnprotectedKeyLocation(m_locator)
                                   : GetProtectedKeyLocation();
}

bool Installation::ProcessResult(Starter starter) { return ProcessResult(FindResult(starter)); }

bool Installation::ProcessResult(const RegistryLocation& key) {
  std::uint32_t category = 0, wasSilent = 0, retriable = 0;
  if (key.ReadDwordValue(m_locator, "ErrorCategory", category) < 0) return false;
  if (key.ReadDwordValue(m_locator, "WasSilent", wasSilent) < 0) return false;
  key.ReadDwordValue(m_locator, "IsErrorRetriable", retriable);
  QON_TRACE(m_tracer, 700) << "Err cat: " << category << ", was silent: " << (wasSilent != 0)
                           << ", is retriable: " << (retriable != 0);
  if (retriable == 0) {
    m_statistics.SendMinStat(category == 0 ? UpdateEventType::kInstalled : UpdateEventType::kFailed,
                             category);
    {
      std::scoped_lock lock(m_lock);
      m_record.lastUpdateErrorCategory.Set(category);
      m_record.lastErrorTimeUtc.Set({qon::GetCurrentUtcTime()});
    }
    if (wasSilent != 0 && (category != 0 || m_agreements.ShowBefore())) ShowResultBalloon(category);
  }
  m_owner.Post(Event::InstallFinished{category, retriable != 0});
  return true;
}

void Installation::ShowResultBalloon(std::uint32_t category) const {
  const InstallResultBalloonData data{ErrorCategoryFromValue(m_tracer.Get(), category)};
  QON_TRACE(m_tracer, 700) << "Show balloon, id: " << std::hex
                           << std::uint32_t{eNtfNewVersionInstallResult} << std::dec
                           << ", err cat: " << data.errorCategory;
  m_balloons->ShowBalloon(eNtfNewVersionInstallResult, qon::anyptr_t(data));
}

result_t Installation::GetLastResult(std::uint32_t& category, qon::FileTime& time) const {
  std::scoped_lock lock(m_lock);
  category = m_record.lastUpdateErrorCategory.Get();
  const qon::datetime_t stored = m_record.lastErrorTimeUtc.Get();
  if (stored == kNoTime) return qon::sFalse;
  time = stored.value;
  QON_TRACE(m_tracer, 700) << "GetLastUpdateResult, err cat: " << category << ", time: " << stored;
  return qon::sOk;
}

void Installation::ProcessAndDelete(const RegistryLocation& key) {
  ProcessResult(key);
  key.Delete(m_locator);
}

void Installation::ProcessUsersResult() { ProcessAndDelete(GetUnprotectedKeyLocation(m_locator)); }

void Installation::ProcessLeftoverResults() {
  ProcessUsersResult();
  ProcessAndDelete(GetUntypedKeyLocation());
}

void Installation::RemoveResults() const {
  GetUnprotectedKeyLocation(m_locator).Delete(m_locator);
  GetProtectedKeyLocation().Delete(m_locator);
}

}  // namespace bl::product_update
