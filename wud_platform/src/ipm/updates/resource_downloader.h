// Fetches one new content item and makes its folder ready to be moved into its place.
//
// An item that comes by HTTPS has the trust that its server has, and may only be an update package.
// Any other must be signed by the maker.
#pragma once

#include <atomic>
#include <string>

#include "wud_platform/src/ipm/content_exchange.h"
#include "wud_platform/src/ipm/content_folders.h"
#include "wud_platform/src/ipm/updates/content_downloader.h"

namespace bl::ipm {

struct NewItem {
  ContentReference reference;
  std::u16string source;  // the finished folder; empty until it is there
  std::u16string destination;
  bool isHttps = false;
};

// Exactly "https", and nothing else that means the same.
bool IsHttps(const std::string& url);

class ResourceDownloader {
 public:
  // Links to this host lead on to others, which the product's parameters choose.
  static constexpr std::u16string_view kRedirectHost = u"redirect.update.example";

  // Throws when a link cannot be followed.
  ResourceDownloader(std::string url, ContentFolders folders,
                     qon::objptr_t<qon::IServiceLocator> locator);
  ~ResourceDownloader() { Cancel(); }
  ResourceDownloader(const ResourceDownloader&) = delete;

  // Once.
  qon::result_t DownloadAndPrepareResource(NewItem& item, bool keepOnFailure);
  // For good; from any thread.
  void Cancel();

 private:
  std::u16string MakeArchiveName();
  void Prepare(NewItem& item, bool keepOnFailure);
  void CheckNotCancelled(std::uint32_t line) const;
  qon::objptr_t<qon::IStream> OpenArchive() const;
  qon::result_t CheckSignature(qon::IStream* archive) const;
  // Throws unless the item describes changes to another one.
  void CheckUpdateDescription(const NewItem& item) const;

  const ContentFolders m_folders;
  const qon::objptr_t<qon::IServiceLocator> m_serviceLocator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  std::string m_url;
  std::u16string m_archive;
  qon::objptr_t<IContentDownloader> m_downloader;  // null when there is nothing to download
  std::atomic<std::uint32_t> m_cancels{0};
};

}  // namespace bl::ipm
