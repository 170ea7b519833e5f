// Brings the downloaded content to the state that the server wants it to have:
//
//   the server's answer -> what is new, what is obsolete -> downloads -> installation
//
// The content is described by the index in its folder, and by nothing else. So new items are put
// there first, then the index is replaced in one step, and obsolete items go last: whenever a run
// ends, or the power fails, the next start finds the old content or the new one.
//
// Ids, addresses and archives come from outside. An id that could not be the name of a folder of
// its own is left out.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/qon/storage.h"
#include "wud_platform/bl/interfaces/updatable_settings_service.h"
#include "wud_platform/src/ipm/content_client.h"
#include "wud_platform/src/ipm/content_update.h"
#include "wud_platform/src/ipm/updates/pending_packages.h"
#include "wud_platform/src/ipm/updates/resource_downloader.h"

namespace bl::ipm {

class UpdateContentTask final : public qon::Object<IContentUpdate, qon::ITask> {
 public:
  explicit UpdateContentTask(ContentUpdateSettings settings);

  qon::result_t Start(IThreadPool* pool) override;
  qon::result_t Stop() override;
  qon::result_t GiveUpOnServer() override;
  qon::result_t Run() override;

 private:
  // What Stop takes away. These throw afterwards.
  qon::objptr_t<IUpdateContentTaskObserver> Observer();
  qon::objptr_t<qon::IXmlStorageFactory> XmlStorageFactory();
  qon::objptr_t<qon::IStorageSerializer> StorageSerializer();

  bool IsCancelled() const { return m_cancels != 0; }
  void StopChildOperations();  // under the lock

  // The phases of a run.
  void RunPhases();
  qon::result_t ReceiveServerResponse();
  qon::result_t AskServer();
  qon::result_t PrepareForUpdate();
  qon::result_t DownloadContent();
  qon::result_t PerformUpdate();
  void ReportOutcome(qon::result_t result);
  void DownloadContentStatistics();
  void DeleteObsoleteItems();

  qon::result_t LoadResourceIndexFromFile(const std::u16string& path);
  void LoadResponse(const std::u16string& path, Response& response);
  void TraceServerResponse();
  void FindChanges();
  void CreateResourceDownloaders();

  bool KeepsTemporaryFiles();
  qon::result_t DownloadItems(bool keepOnFailure);
  void Drop(std::size_t item);

  void EnsureIndex();
  qon::result_t MoveNewResources();
  qon::result_t UpdateServerResponse();
  void ReplaceIndex(const Response& response);
  qon::result_t ApplyUpdateContentSettings();
  // Whether the package is done with.
  bool ApplyPackage(IUpdatableSettingsService& loader, const std::string& id);

  const ContentFolders m_folders;
  const qon::objptr_t<qon::IServiceLocator> m_serviceLocator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  const qon::objptr_t<IIpmParametersConfigurator> m_parameters;
  std::atomic<std::uint32_t> m_cancels{0};

  std::mutex m_lock;  // guards these
  qon::objptr_t<IUpdateContentTaskObserver> m_observer;
  qon::objptr_t<qon::IXmlStorageFactory> m_storages;
  qon::objptr_t<qon::IStorageSerializer> m_serializer;
  std::shared_ptr<ContentClient> m_client;
  std::vector<std::unique_ptr<ResourceDownloader>> m_downloaders;  // one for each new item

  // Of the run alone.
  const std::vector<ContentReference> m_known;
  Response m_serverResponse;
  std::vector<std::u16string> m_obsolete;
  std::vector<NewItem> m_new;
  PendingPackages m_packages;
};

// In the order of the ids, each once.
std::vector<ContentReference> ForceResourceUniqueness(qon::ITracer* tracer,
                                                      std::vector<ContentReference> list);

}  // namespace bl::ipm
