// Brings an offered version onto the machine: has it downloaded, starts its setup program or hands
// that to the user to start, waits for its end and reads how it went. The main machine hears of
// each step by an event.
#pragma once

#include <any>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/src/product_update/new_agreements.h"
#include "wud_platform/src/product_update/process_watcher.h"
#include "wud_platform/src/product_update/product_update_detail.h"
#include "wud_platform/src/product_update/product_update_task.h"
#include "wud_platform/src/product_update/update_record.h"
#include "wud_platform/src/product_update/update_statistics.h"

namespace bl::product_update {

// Of an installation that tells nothing else.
inline constexpr std::uint32_t kUnknownCategory = 9;

class Installation {
 public:
  // How the owner of the main machine lets it work.
  struct Owner {
    std::function<void(std::any event)> Post;
    // Does something after what was given before, away from the caller.
    std::function<void(std::function<void()> action)> Run;
  };

  // Who starts the setup program. It tells each of them in a place of its own how it went.
  enum class Starter { kService, kUser };

  Installation(qon::IServiceLocator* locator, qon::objptr_t<qon::ITracer> tracer,
               UpdateRecord& record, const NewAgreements& agreements, UpdateStatistics& statistics,
               qon::objptr_t<IBalloonQueue> balloons, Owner owner);

  void StartDownload();
  void CancelDownload();
  // It has been given up meanwhile, and another one may go on.
  bool IsOutdated(std::uint32_t download) const { return download != m_download; }
  void ReleaseDownloader();
  // The program goes with its whole folder.
  void RemoveSetup();

  void Start();
  result_t GetCommandForUser(std::u16string& path, std::u16string& parameters);
  void Watch(std::uint32_t processId, Starter starter);
  bool IsWatching() const;
  // After a restart of the service.
  void Resume(Starter starter);
  // Called again and again while the result is awaited. It may still come while no program is
  // watched, but not for ever, and a program may hang.
  void LookForResult(Starter starter);
  // Whatever its programs still do or tell is nothing to the next one.
  void End();
  // For good. What runs on the machine goes on.
  void Stop();

  // False when a setup program has not told yet.
  bool ProcessResult(Starter starter);
  void Fail();
  void ProcessUsersResult();
  void ProcessLeftoverResults();
  void RemoveResults() const;
  // Of the last one that failed or succeeded for good; "false" when there was none.
  result_t GetLastResult(std::uint32_t& category, qon::FileTime& time) const;

 private:
  std::shared_ptr<ProductUpdateTask> GetDownloader();
  void OnDownloadFinished(std::uint32_t download, DownloadOutcome outcome, const SetupInfo& setup);

  result_t StartSetup();
  void PrepareFolder();
  void ReleaseSetupForUser();
  void OnEnded(std::uint32_t processId);
  RegistryLocation FindResult(Starter starter) const;
  bool HasSucceeded(Starter starter) const;
  bool ProcessResult(const RegistryLocation& key);
  void ProcessAndDelete(const RegistryLocation& key);
  void ShowResultBalloon(std::uint32_t category) const;

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  UpdateRecord& m_record;
  const NewAgreements& m_agreements;
  UpdateStatistics& m_statistics;
  const qon::objptr_t<IBalloonQueue> m_balloons;
  const Owner m_owner;

  std::atomic<std::uint32_t> m_download{0};  // the number of the present one
  std::atomic<int> m_looks{0};               // for a result that has not come
  std::atomic<bool> m_isStopping{false};

  mutable std::mutex m_lock;  // guards the members below, and what the record says of the last end
  std::shared_ptr<ProductUpdateTask> m_downloader;
  qon::objptr_t<qon::IStream> m_setupForUser;  // keeps the program as it was verified
  std::map<std::uint32_t, Starter> m_watched;  // by the id of the process

  ProcessWatcher m_watcher;
};

}  // namespace bl::product_update
