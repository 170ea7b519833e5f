/*
 * Finds the .msp files beside the running program, sorts out those that are not to be installed,
 * and gives the rest to the Windows Installer in the order of their sequence numbers. The delayed
 * startup and a completed updater task both lead to TriggerPatchJob, which lets one job run at a
 * time. The search throws on trouble, which ends the job; otherwise its packages go to a task on a
 * thread of their own, and EndJob opens the way for the next job. Stored values carry the count of
 * attempts and the wish for a restart beyond the end of the process.
 */
#include "msp_watcher.h"

#include <algorithm>

#include "apply_patch_package.h"
#include "common/system_owned.h"
#include "common/task_manager_service.h"
#include "common/wildcard.h"
#include "platform/tessel/crypto_helper.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_manager.h"
#include "platform/tessel/task_names.h"
#include "platform/windows/clock.h"
#include "platform/windows/last_error.h"
#include "platform/windows/msi.h"
#include "platform/windows/text_case.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/system.h"
#include "qon/utf.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/reboot_manager.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\patches\\msp_watcher";
constexpr std::size_t kCodeLength = 38;  // "{…}"
// What an answer without a verdict leaves.
constexpr std::uint32_t kNotVerified = 0x800B0100;
// So many attempts in a row may follow each other at any distance; from then on a day must lie
// between two of them.
constexpr std::uint32_t kFrequentAttempts = 3;
using qon::in_file_time::kDay;

// Missing digits are 0.
std::vector<long> ParseSequence(const std::u16string& text) {
  std::vector<long> numbers;
  if (text.empty()) return numbers;
  // The last number has no dot behind it: find gives npos, substr takes the rest, and the loop
  // ends. "1.2.10" gives 1, 2 and 10; an empty part, as in "1..2", gives 0.
  for (std::size_t begin = 0, end = 0; end != text.npos; begin = end + 1) {
    end = text.find(u'.', begin);
    numbers.push_back(std::atol(qon::ToUtf8(text.substr(begin, end - begin)).c_str()));
  }
  return numbers;
}

// The code passes through MapMsiError, so GetLastMsiError tells of failures in reading a package
// as well as of those in applying one.
void CheckMsi(std::uint32_t error, const std::u16string& message) {
  if (error != windows::ERROR_SUCCESS) {
    throw qon::SystemException("logic\\patches\\msi_helpers", 0, MapMsiError(error), message);
  }
}

// False for a patch of other products.
bool ReadPatchSequence(const windows::MsiDatabase& package, const std::u16string& productCode,
                       std::u16string& sequence) {
  const std::uint32_t error = package.FetchFirst(
      "SELECT Sequence FROM MsiPatchSequence WHERE ProductCode=?", productCode, sequence);
  // No row means that the patch does not name this product, which is an ordinary answer. A row
  // with an empty sequence is an error, since the patch could not be put in order.
  if (error == windows::ERROR_NO_MORE_ITEMS) return false;
  CheckMsi(error, u"");
  if (sequence.empty()) {
    throw qon::CheckFailedException(
        kSource, 263, u"There is no patchSequence defined for product code " + productCode);
  }
  return true;
}

// Empty for a patch that is not installed.
std::u16string GetLocalPackage(const std::u16string& patchCode) {
  std::u16string path;
  const std::uint32_t error = windows::MsiGetPatchInfo(patchCode, u"LocalPackage", path);
  if (error == windows::ERROR_UNKNOWN_PRODUCT) {
    QON_TRACE(ModuleTracer(), 700) << "Patch " << patchCode << " is not installed.";
    return {};
  }
  CheckMsi(error, u"Failed to read patch info property LocalPackage for patch " + patchCode);
  return path;
}

// Removes what fits and all that comes before it.
template <class Fits>
void DropUpToLast(std::vector<PatchPackageRecord>& packages, const Fits& fits) {
  // The search runs from the back, and base() of what it finds points one element behind it. With
  // a, b, c and a fit at b, a and b go and c stays. Without a fit, base() is begin() and nothing
  // is erased.
  const auto last = std::find_if(packages.rbegin(), packages.rend(), fits);
  packages.erase(packages.begin(), last.base());
}

}  // namespace

bool IsSequenceLess(const PatchPackageRecord& a, const PatchPackageRecord& b) {
  // Vectors compare number by number, and a shorter one that is the beginning of the other is
  // less: 1.2 < 1.2.0 < 1.10. Compared as text, 1.10 would come first.
  return ParseSequence(a.Sequence) < ParseSequence(b.Sequence);
}

const LogicConstructor kConstructor =
    Constructs<MspWatcher, IPersistentStorage>(0x760D4E11, Inside<IPatchInstaller>());

MspWatcher::MspWatcher(LogicEnvironment& environment,
                       const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "MspWatcher"),
      m_excludePatches(storage, "", "ExcludePatches"),
      m_triedPatch(storage, "", "TriedPatch"),
      m_attempts(storage, "", "TriedPatchAttempts"),
      m_lastAttempt(storage, "", "TriedPatchTime"),
      m_needsRestart(storage, "", "PatchNeedsRestart") {
  Connect(Signals().OnStartup, &MspWatcher::OnStartup);
  Connect(Signals().OnStartupDelayed, &MspWatcher::TriggerPatchJob);
  Connect(Signals().OnTaskStateChanged, &MspWatcher::OnTaskStateChanged);
}

void MspWatcher::OnStartup(bool isFirstStart) {
  if (isFirstStart) {
    m_needsRestart.Set(false);  // the machine has restarted
    return;
  }
  // The machine has not restarted since, so a wish that the former service stored may still be
  // open.
  RetryUntilDone(&MspWatcher::FinishFormerInstallation);
}

void MspWatcher::OnTaskStateChanged(const tessel::cProfileBase& task) {
  const bool isUpdater = windows::EqualNoCase(task.name, tessel::profile::kUpdater);
  if (isUpdater && task.state == tessel::kTaskCompleted) TriggerPatchJob();
}

void MspWatcher::TriggerPatchJob() {
  // The flag stays set from here through the whole installation, not just the search, so a signal
  // in the meantime starts no second job. Every way out must reach EndJob, or no patch is looked
  // for again until the component is made anew.
  if (m_isQueued.exchange(true)) return;
  FireAsync([this] {
    const result_t result = Guard([this] {
      Packages packages = FindPendingPatches();
      // Install returns as soon as its task is submitted, so in that case the task calls EndJob,
      // not this lambda.
      packages.empty() ? EndJob() : Install(std::move(packages));
    });
    if (!qon::QON_SUCCEEDED(result)) EndJob();
  });
}

// What was held back is tried again after the next update.
result_t MspWatcher::HoldPatches(bool hold) {
  // This only sets a flag: a patch that is being applied runs to its end, and BeginInstallation
  // refuses the next one. Taking the hold back starts no job by itself.
  m_isHeld = hold;
  return qon::sOk;
}

// An installer that hangs holds nobody up for good.
bool MspWatcher::IsInstalling() { return windows::GetTickCount64() < m_installationEnd; }

void MspWatcher::EndJob() {
  m_installationEnd = 0;
  m_isQueued = false;
}

void MspWatcher::CheckStopping() const {
  if (IsStopping()) throw qon::RuntimeError(kSource, 0, u"The proccess is stopping.");
}

MspWatcher::Packages MspWatcher::FindPendingPatches() {
  Packages packages = FindPatchPackages();
  if (packages.empty()) {
    QON_TRACE(Tracer(), 700) << "No msp files found";
    return packages;
  }
  CheckStopping();
  // Exclusions come first, so an excluded patch does not count as the last installed one. The
  // signatures come last, because they need the service and are checked only for what is left.
  ApplyExclusions(packages);
  DropUpToLast(packages, [](const PatchPackageRecord& p) { return !p.LocalPackage.empty(); });
  if (!packages.empty()) DropUntrusted(packages);
  if (packages.empty()) QON_TRACE(Tracer(), 700) << "No pending patches found";
  return packages;
}

void MspWatcher::Install(Packages packages) {
  const auto threads = qon::GetInterface<qon::IThreadPoolFactory>(GetServiceLocator());
  qon::objptr_t<qon::IFrameworkThreadPool> thread;
  qon::CheckResult(threads->Create({.workers = 1}, nullptr, thread.Ref()), kSource, 0);
  // The task keeps its thread, and with it the module in memory. It stores the wish for a restart
  // itself: there may be no component to ask for it, or only that of the next start.
  const auto task = MakeTask([thread, packages = std::move(packages), needed = m_needsRestart,
                              begin = MakeTrackedHandler(&MspWatcher::BeginInstallation),
                              end = MakeTrackedHandler(&MspWatcher::EndInstallation),
                              endJob = MakeTrackedHandler(&MspWatcher::EndJob)] {
    // The first patch that is refused or fails ends the loop, so that no later one is installed
    // ahead of it.
    for (const PatchPackageRecord& package : packages) {
      bool needsRestart = false;
      if (!begin(package)) break;
      const result_t result =
          ApplyPatchPackage(package.PackagePath, u"EXTERNAL_UI=1", needsRestart);
      // Stored before end is called, because EndInstallation reads this value to decide whether to
      // ask for the restart.
      if (needsRestart) TryThreeTimes([&] { return needed.Set(true); });
      if (!end(result)) break;
    }
    endJob();
  });
  // If this throws, the task has not taken over the job, and TriggerPatchJob ends it through the
  // failed result.
  qon::CheckResult(thread->Submit(task.Get(), 0), kSource, 0);
}

// Huge when the clock was ahead at that time.
std::uint64_t MspWatcher::GetTimeSinceAttempt() const {
  // The subtraction is unsigned: with an attempt at 100 and the clock now at 90 it gives 2^64 -
  // 10, which is more than a day. A clock that was set back therefore allows an attempt instead of
  // blocking it for long.
  return qon::GetCurrentUtcTime() - m_lastAttempt.Get();
}

// Counts as a failure until it has succeeded: the installer may end this process.
bool MspWatcher::BeginInstallation(const PatchPackageRecord& package) {
  CheckStopping();
  // In this order: whoever holds the patches asks afterwards whether one is installed.
  m_installationEnd = windows::GetTickCount64() + qon::in_milliseconds::kDay;
  // The end time set above does no harm when the patch is refused: the loop breaks, and EndJob
  // sets it back to 0.
  if (m_isHeld) {
    QON_TRACE(Tracer(), 600) << "Patches make way for a new version";
    return false;
  }
  if (m_triedPatch.Get() != package.PatchCode) {
    // The count goes first. If the process ends between the two writes, the former patch has lost
    // its failures, but the new one does not inherit them.
    m_attempts.Set(0);
    m_triedPatch.Set(package.PatchCode);
  }
  const auto attempts = m_attempts.Get();
  // With three failures the count is 3, and a fourth attempt waits until a day has passed since
  // the last one. It raises the count to 4, so the wait applies again after it.
  if (attempts >= kFrequentAttempts && GetTimeSinceAttempt() < kDay) {
    QON_TRACE(Tracer(), 600) << "Patch " << package.PatchCode << " has failed " << attempts
                             << " times, and is not tried again today";
    return false;
  }
  m_lastAttempt.Set(qon::GetCurrentUtcTime());
  // Written before the installer runs, so that a patch during which the process ends has its
  // attempt counted too.
  m_attempts.Set(attempts + 1);
  QON_TRACE(Tracer(), 700) << "Installing patch packages: " << package.PackagePath;
  return true;
}

bool MspWatcher::EndInstallation(result_t result) {
  QON_TRACE(Tracer(), 700) << "Installation result: " << qon::Hex(result)
                           << "(msi:" << qon::Hex(GetLastMsiError()) << ")";
  if (!qon::QON_SUCCEEDED(result)) {
    // While another product is installed, no patch has been tried.
    if (GetLastMsiError() == windows::ERROR_INSTALL_ALREADY_RUNNING) {
      // Takes back what BeginInstallation has added. The cap matters after daily attempts: 1
      // becomes 0, but 5 becomes 2 and not 4, which is below the limit, so the next job may try at
      // once instead of a day later.
      const auto attempts = m_attempts.Get();
      m_attempts.Set(std::min(attempts, kFrequentAttempts) - 1);
    }
    return false;
  }
  // The count is of failures in a row, so a success clears it.
  m_attempts.Set(0);
  if (m_needsRestart.Get()) RetryUntilDone(&MspWatcher::AskForOsRestart);
  return true;
}

result_t MspWatcher::AskForOsRestart() const {
  const auto core = Environment().Core();
  const auto restarts = core ? core->QueryService<IRebootManager>() : nullptr;
  // Without the core or the reboot manager the answer is a failure, which makes RetryUntilDone
  // call again.
  const result_t result =
      restarts ? restarts->SetOsRebootTime(qon::GetCurrentUtcTime()) : qon::eNotFound;
  // The wish is cleared only after it was accepted; until then it stays stored, and a later start
  // of the service can ask again.
  if (qon::QON_SUCCEEDED(result)) m_needsRestart.Set(false);
  return result;
}

// An installer that has stopped the former service may answer long after this one has started.
result_t MspWatcher::FinishFormerInstallation() const {
  // The task of a former component writes through its own copy of the stored value, so it is read
  // anew at each try.
  m_needsRestart.Refresh();
  if (m_needsRestart.Get()) return AskForOsRestart();
  // "Not ready" keeps the retries going while a former installer may still answer. A day after the
  // last attempt, the same span that IsInstalling allows, the waiting ends.
  return GetTimeSinceAttempt() >= kDay ? qon::sOk : qon::eNotReady;
}

MspWatcher::Packages MspWatcher::FindPatchPackages() {
  const std::u16string program = windows::GetModuleFileName(windows::GetModuleHandle(u""));
  qon::Check(!program.empty(), kSource, 185);
  const std::u16string folder(qon::filesystem::GetParentPath(program));
  Packages packages;
  qon::FileFind search;
  result_t more = search.Open(folder);
  qon::CheckResult(more, kSource, 191);
  // An exception from ReadPatchPackage leaves the loop and the whole search: one package that
  // cannot be read stops the run, since its place in the order is unknown.
  for (; more == qon::sOk; more = search.Next()) {
    if (!WildcardMatch(search.GetName(), u"*.msp")) continue;
    auto package = ReadPatchPackage(qon::filesystem::Join(folder, search.GetName()));
    if (!package) continue;
    QON_TRACE(Tracer(), 700) << "Found msp " << package->PatchCode << ", " << package->Sequence
                             << ", " << package->PackagePath << ", " << package->LocalPackage;
    packages.push_back(std::move(*package));
  }
  // DropUpToLast relies on this order: what stands before the last installed patch must be what
  // precedes it by sequence.
  std::sort(packages.begin(), packages.end(), IsSequenceLess);
  return packages;
}

std::optional<PatchPackageRecord> MspWatcher::ReadPatchPackage(const std::u16string& path) {
  const auto file = std::make_shared<windows::File>();
  // Opened before anything is read, and shared for reading only: others can read the package, but
  // not write or delete it while the handle lives. The record carries the handle through the
  // signature check to the installation.
  if (!OpenItself(path, windows::GENERIC_READ, windows::FILE_SHARE_READ, *file)) {
    CheckMsi(windows::GetLastError(), u"Failed to open msi image " + path);
  }
  windows::MsiDatabase database;
  CheckMsi(database.Open(path), u"Failed to open msi image " + path);
  std::u16string revision;
  CheckMsi(database.GetSummaryProperty(windows::PID_REVNUMBER, revision),
           u"Failed to read string property 9 from SummaryInformation stream");
  // The size is tested first, which keeps front() and the index 37 in range. More codes may follow
  // the first; only the first 38 characters are the patch's own.
  if (revision.size() < kCodeLength || revision.front() != u'{' ||
      revision[kCodeLength - 1] != u'}') {
    throw qon::CheckFailedException(kSource, 242,
                                    u"Invalid RevisionNumber \"" + revision + u"\" for " + path);
  }
  PatchPackageRecord package;
  package.PatchCode = revision.substr(0, kCodeLength);
  package.PackagePath = path;
  package.Hold = file;
  // For another product nothing is returned, and the file handle closes with the last shared_ptr
  // to it.
  if (!ReadPatchSequence(database, GetEnvironmentString(u"ProductCode"), package.Sequence)) {
    return std::nullopt;
  }
  package.LocalPackage = GetLocalPackage(package.PatchCode);
  return package;
}

// The codes stand one behind the other.
void MspWatcher::ApplyExclusions(Packages& packages) const {
  const auto excluded = m_excludePatches.Get();
  if (excluded.empty()) QON_TRACE(Tracer(), 800) << "ExcludePatches list is empty";
  // The list has no separators: two codes make 76 characters, read at 0 and at 38. A separator
  // would shift all codes behind it. A shorter rest matches no patch, and the comparison minds
  // upper and lower case.
  for (std::size_t at = 0; at < excluded.size(); at += kCodeLength) {
    const std::u16string code = excluded.substr(at, kCodeLength);
    const auto found =
        std::find_if(packages.begin(), packages.end(),
                     [&](const PatchPackageRecord& package) { return package.PatchCode == code; });
    if (found == packages.end()) continue;
    QON_TRACE(Tracer(), 700) << "Excluding patch " << code;
    packages.erase(found);
  }
}

void MspWatcher::DropUntrusted(Packages& packages) const {
  TaskManagerService service;
  qon::CheckResult(
      GetTaskManagerService(Environment(), tessel::task_service::kCryptoHelper, service), kSource,
      133);
  auto* crypto = dynamic_cast<tessel::ICryptoHelper*>(service.get());
  qon::Check(crypto, kSource, 134);

  // The pointers lead into packages, which must not change until DropUpToLast has found its
  // element by address.
  std::vector<const PatchPackageRecord*> refused;
  for (const PatchPackageRecord& package : packages) {
    if (!VerifyPackageSignature(*crypto, package.PackagePath)) refused.push_back(&package);
    CheckStopping();
  }
  if (refused.empty()) return;
  // The last refused patch takes all before it along: of a, b, c with b refused, only c is left.
  DropUpToLast(packages, [&](const PatchPackageRecord& p) { return &p == refused.back(); });
}

bool MspWatcher::VerifyPackageSignature(tessel::ICryptoHelper& crypto,
                                        const std::u16string& path) const {
  tessel::FileSignatureCheckRequest request;
  request.target.path = path;
  // The refusal is filled in beforehand: a call that succeeds without giving a verdict leaves it
  // there, and trust != 0 rejects the package below.
  tessel::FileSignatureCheckResult checked{.trust = kNotVerified};
  const result_t result = crypto.CheckFileSignature(request, checked);
  if (result < 0) {
    QON_TRACE(Tracer(), 300) << "Error " << qon::Hex(result) << " verifing signature of package "
                             << path;
    return false;
  }
  if (checked.trust == 0) return true;
  QON_TRACE(Tracer(), 300) << "Failed to verify signature of package \"" << path
                           << "\", wvtResult: " << qon::Hex(checked.trust);
  return false;
}

}  // namespace bl
