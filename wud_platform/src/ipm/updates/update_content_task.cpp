/*
 * Runs one update of the content as a task of a thread pool. Start fetches the services and
 * submits the task; Run goes through the phases, whose failures come as exceptions, then reports
 * the outcome and cleans up. Stop may come from another thread: it raises a counter that the
 * phases poll, cancels the transfers and takes the observer away. What both threads touch is
 * guarded by one mutex, while the lists of new and obsolete items belong to the run.
 */
#include "wud_platform/src/ipm/updates/update_content_task.h"

#include <algorithm>

#include "common/com_initialize_guard.h"
#include "qon/filesystem.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "wud_platform/bl/interfaces/statistics.h"

namespace bl::ipm {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;

constexpr const char* kSource = "update_content_task";
constexpr const char* kTag = "bl\tipm.content.updater ";

// The copy is made under the lock, so the caller's object outlives a Stop that clears the member
// meanwhile.
template <class I>
qon::objptr_t<I> CopyOrThrow(std::mutex& lock, const qon::objptr_t<I>& reference) {
  std::scoped_lock guard(lock);
  qon::Check(!!reference, kSource, 210);
  return reference;
}

// A run may still be deleting what is obsolete when the next one begins: they take turns.
std::recursive_mutex& TurnOfRuns() {
  // One for all tasks of the process; recursive, so that a run begun on the same thread inside
  // another doesn't wait for itself.
  static std::recursive_mutex turn;
  return turn;
}

}  // namespace

qon::objptr_t<IContentUpdate> CreateContentUpdate(ContentUpdateSettings settings) {
  return qon::MakeObject<UpdateContentTask>(std::move(settings));
}

// m_known has to be sorted and without repeats for FindChanges. It is traced while being made so,
// which needs m_tracer, declared before it.
UpdateContentTask::UpdateContentTask(ContentUpdateSettings settings)
    : m_folders(std::move(settings.folders)),
      m_serviceLocator(std::move(settings.locator)),
      m_tracer(qon::TryGetInterface<qon::ITracer>(m_serviceLocator.Get())),
      m_parameters(std::move(settings.parameters)),
      m_observer(std::move(settings.observer)),
      m_known(ForceResourceUniqueness(m_tracer.Get(), std::move(settings.known))),
      m_packages(settings.storage) {}

result_t UpdateContentTask::Start(IThreadPool* pool) {
  QON_TRACE(m_tracer, 700) << kTag << "Starting";
  const auto start = [&]() -> result_t {
    {
      std::scoped_lock lock(m_lock);
      if (m_serializer) return qon::eAlreadyDone;
      result_t result = qon::GetInterface(m_serviceLocator.Get(), m_storages);
      if (QON_SUCCEEDED(result)) result = qon::GetInterface(m_serviceLocator.Get(), m_serializer);
      if (!QON_SUCCEEDED(result)) return result;
    }
    // The lock is released by now: a pool that ran the task at once would take it again in
    // Observer(), and m_lock is not recursive.
    return pool->RunAsync(this, 0);
  };
  const result_t result = start();
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << kTag << "Can not start, err = " << qon::Hex(result);
  }
  return result;
}

// In one step: a run that ends because of it finds nobody to tell.
result_t UpdateContentTask::Stop() {
  // Counted before the lock is taken: AskServer tests the counter under the lock, so either it
  // sees the stop or this finds its client.
  ++m_cancels;
  // Declared before the lock, hence destroyed after it: the reference is released with the mutex
  // free.
  qon::objptr_t<IUpdateContentTaskObserver> observer;
  std::scoped_lock lock(m_lock);
  StopChildOperations();
  m_storages = nullptr;
  m_serializer = nullptr;
  std::swap(observer, m_observer);
  return qon::sOk;
}

// Leaves m_cancels and the downloaders alone, unlike Stop.
result_t UpdateContentTask::GiveUpOnServer() {
  std::scoped_lock lock(m_lock);
  if (m_client) m_client->Cancel();
  return qon::sOk;
}

void UpdateContentTask::StopChildOperations() {
  if (m_client) m_client->Cancel();
  for (const auto& downloader : m_downloaders) downloader->Cancel();
}

qon::objptr_t<IUpdateContentTaskObserver> UpdateContentTask::Observer() {
  return CopyOrThrow(m_lock, m_observer);
}
qon::objptr_t<qon::IXmlStorageFactory> UpdateContentTask::XmlStorageFactory() {
  return CopyOrThrow(m_lock, m_storages);
}
qon::objptr_t<qon::IStorageSerializer> UpdateContentTask::StorageSerializer() {
  return CopyOrThrow(m_lock, m_serializer);
}

result_t UpdateContentTask::Run() {
  std::scoped_lock turn(TurnOfRuns());
  QON_TRACE(m_tracer, 700) << kTag << "Started";
  result_t result = qon::sOk;
  try {
    try {
      RunPhases();
    } catch (...) {
      result = qon::ManageException(m_tracer.Get(), "Failure #1: ");
    }
    // Comes before the cleanup, so the observer doesn't wait for slow deletions. An exception from
    // here on makes the result a failure even after phases that succeeded.
    ReportOutcome(result);
    if (QON_SUCCEEDED(result)) {
      DownloadContentStatistics();
      DeleteObsoleteItems();
    }
  } catch (...) {
    result = qon::ManageException(m_tracer.Get(), "Failure #2: ");
  }
  QON_TRACE(m_tracer, 700) << kTag << "Finished, err = " << qon::Hex(result);
  return result;
}

void UpdateContentTask::RunPhases() {
  qon::CheckResult(Observer()->CheckNotStopped(), kSource, 108);
  const ComInitializeGuard com(windows::COINIT_MULTITHREADED);
  qon::CheckResult(ReceiveServerResponse(), kSource, 112);
  qon::CheckResult(PrepareForUpdate(), kSource, 113);
  qon::CheckResult(DownloadContent(), kSource, 114);
  qon::CheckResult(PerformUpdate(), kSource, 115);
}

void UpdateContentTask::ReportOutcome(result_t result) {
  const auto observer = qon::CopyUnder(m_lock, m_observer);
  if (!observer) return;
  // A lone package that was dropped leaves m_new empty, so with nothing obsolete that run counts
  // as unchanged too.
  const bool isUnchanged = result == qon::sOk && m_new.empty() && m_obsolete.empty();
  observer->OnUpdateFinished(isUnchanged ? qon::sFalse : result);
}

void UpdateContentTask::DownloadContentStatistics() {
  if (IsCancelled() || m_new.empty()) return;
  qon::objptr_t<IHtmlStatistics> statistics;
  const result_t result = qon::GetInterface(m_serviceLocator.Get(), statistics);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << kTag << "Can not create DownloadContentStatistics instance, err = "
                             << qon::Hex(result);
    return;
  }
  for (const NewItem& item : m_new) statistics->ContentDownloaded(item.reference.id);
}

void UpdateContentTask::DeleteObsoleteItems() {
  QON_TRACE(m_tracer, 700) << kTag << "Delete " << m_obsolete.size() << " obsolete resources";
  for (const std::u16string& folder : m_obsolete) {
    const result_t result = qon::filesystem::RemoveAll(folder);
    if (!QON_SUCCEEDED(result)) {
      QON_TRACE(m_tracer, 300) << kTag << "Can not delete directory " << folder
                               << ", err = " << qon::Hex(result);
    }
  }
}

bool UpdateContentTask::KeepsTemporaryFiles() {
  qon::variant_t value;
  const result_t result =
      m_parameters->GetParameter(IpmParameter::kPreserveTemporaryFilesOnFailure, value);
  const bool* const keeps = value.GetIf<bool>();
  return QON_SUCCEEDED(result) && keeps && *keeps;
}

result_t UpdateContentTask::DownloadContent() {
  const bool keepOnFailure = KeepsTemporaryFiles();
  QON_TRACE(m_tracer, 700) << kTag << "Download content";
  const result_t result = DownloadItems(keepOnFailure);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << kTag << "Download error, err = " << qon::Hex(result);
  }
  return result;
}

// An update package that fails is left out, and the items behind it move up. Any other item that
// fails ends the update.
result_t UpdateContentTask::DownloadItems(bool keepOnFailure) {
  // The downloader advances with each turn, the index just after a success. For new items a, p, b
  // where package p fails: the second turn drops m_new[1], b moves there, the index stays 1, and
  // the third downloader gets b.
  std::size_t at = 0;
  for (const auto& downloader : m_downloaders) {
    if (at == m_new.size()) break;
    qon::CheckResult(Observer()->CheckNotStopped(), kSource, 114);
    NewItem& item = m_new[at];
    const result_t result = downloader->DownloadAndPrepareResource(item, keepOnFailure);
    // A package cut off by Stop is dropped too; the next turn's Observer() or PerformUpdate then
    // ends the run.
    if (!QON_SUCCEEDED(result) && item.isHttps) {
      Drop(at);
      continue;
    }
    if (!QON_SUCCEEDED(result)) {
      if (!keepOnFailure) {
        std::scoped_lock lock(m_lock);
        StopChildOperations();
      }
      return result;
    }
    if (IsCancelled()) return qon::eCancelled;
    // Stored before the index is replaced, and applied after it.
    if (item.isHttps) m_packages.Add(item.reference.id);
    ++at;
  }
  return qon::sOk;
}

// What the index doesn't name is new again for the next update.
void UpdateContentTask::Drop(std::size_t item) {
  // First the response, since the comparison still reads m_new[item]. The response may repeat an
  // id; each of its entries goes.
  std::erase_if(m_serverResponse.content, [&](const ContentReference& reference) {
    return reference.id == m_new[item].reference.id;
  });
  m_new.erase(m_new.begin() + static_cast<std::ptrdiff_t>(item));
}

}  // namespace bl::ipm
