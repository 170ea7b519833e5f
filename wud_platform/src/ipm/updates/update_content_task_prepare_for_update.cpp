// What the server wants, and what has to be done for it.
#include <algorithm>
#include <map>
#include <set>

#include "platform/windows/text_case.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "qon/utf.h"
#include "wud_platform/src/ipm/secure_content.h"
#include "wud_platform/src/ipm/updates/update_content_task.h"
#include "wud_platform/src/ipm/updates/update_folders.h"

namespace bl::ipm {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;

constexpr const char* kSource = "update_content_task\\update_content_task_prepare_for_update";
constexpr const char* kTag = "bl\tipm.content.updater ";

// Compares ids alone and by their bytes: an item whose address changes is still the same, while
// "News" and "news" are two.
bool IsIdLess(const ContentReference& a, const ContentReference& b) { return a.id < b.id; }

std::string JoinIds(const std::vector<ContentReference>& list) {
  std::string text;
  for (const ContentReference& reference : list) {
    text += (text.empty() ? "" : ", ") + reference.id;
  }
  return text;
}

// Leaves items each of which has a folder of its own. Windows knows no case.
void DropUnsafeIds(qon::ITracer* tracer, std::vector<ContentReference>& list) {
  // Maps a folder to the first id that claimed it. After "news", "NEWS" finds that entry, differs
  // from it and goes; a second "news" matches and stays for ForceResourceUniqueness to remove.
  std::map<std::u16string, std::string, windows::LessNoCase> folders;
  std::erase_if(list, [&](const ContentReference& reference) {
    const std::string& id = reference.id;
    if (IsSafeContentId(id) && folders.try_emplace(qon::FromUtf8(id), id).first->second == id) {
      return false;
    }
    QON_TRACE(tracer, 300) << kTag << "No content may have the id \"" << id << "\"";
    return true;
  });
}

}  // namespace

// Sorting brings equal ids together, which std::unique needs; being stable, it lets the first of
// them survive. So b, a, b becomes a, b with the address of the first b. FindChanges relies on the
// order.
std::vector<ContentReference> ForceResourceUniqueness(qon::ITracer* tracer,
                                                      std::vector<ContentReference> list) {
  if (list.empty()) return list;
  QON_TRACE(tracer, 800) << kTag << "Force resource uniqueness " << JoinIds(list);
  std::stable_sort(list.begin(), list.end(), &IsIdLess);
  const auto isSame = [](const ContentReference& a, const ContentReference& b) {
    return a.id == b.id;
  };
  list.erase(std::unique(list.begin(), list.end(), isSame), list.end());
  QON_TRACE(tracer, 800) << kTag << JoinIds(list);
  return list;
}

// Takes the answer from the test's file where that parameter is set, else from the server, into
// m_serverResponse.
result_t UpdateContentTask::ReceiveServerResponse() {
  if (IsCancelled()) return qon::eCancelled;
  qon::variant_t testFile;
  if (QON_SUCCEEDED(
          m_parameters->GetParameter(IpmParameter::kTestServerResponseFilePath, testFile))) {
    const auto* const path = testFile.GetIf<std::u16string>();
    // A value that is no string becomes an empty path, which is refused with eInvalidPathName.
    const result_t result = qon::TraceFailedResult(
        m_tracer.Get(), kSource, 38, "LoadResourceIndexFromFile(serverResponseFilePath)",
        LoadResourceIndexFromFile(path ? *path : std::u16string()));
    if (!QON_SUCCEEDED(result)) return result;
  } else {
    const result_t result = qon::TraceFailedResult(
        m_tracer.Get(), kSource, 34, "client->SendRequestAndReceiveResponse(m_serverResponse)",
        AskServer());
    if (!QON_SUCCEEDED(result)) return result;
  }
  // The observer sees the answer as it came, repeats and unusable ids included, and also one that
  // asks to come back later; eNotReady then ends the run before a folder is touched.
  Observer()->OnServerResponse(m_serverResponse);
  if (!m_serverResponse.askLater) return qon::sOk;
  QON_TRACE(m_tracer, 600)
      << "Server is not ready to process our request and asks check for updates later";
  return qon::eNotReady;
}

result_t UpdateContentTask::AskServer() {
  const auto client = std::make_shared<ContentClient>(m_serviceLocator);
  {
    std::scoped_lock lock(m_lock);
    // Tested under the lock because Stop counts first and locks afterwards: a Stop that had the
    // lock earlier shows here, a later one finds m_client and cancels it.
    if (IsCancelled()) return qon::eCancelled;
    m_client = client;
  }
  // Runs without the lock, or Stop would have to wait for the very answer that it is to cut short.
  return client->SendRequestAndReceiveResponse(m_folders.Locale(), *Observer(), m_serverResponse);
}

result_t UpdateContentTask::LoadResourceIndexFromFile(const std::u16string& path) {
  if (path.empty()) return qon::eInvalidPathName;
  try {
    LoadResponse(path, m_serverResponse);
    // Part of the load: an answer that can't be written out again is refused as well.
    TraceServerResponse();
    return qon::sOk;
  } catch (...) {
    QON_TRACE(m_tracer, 300) << kTag << "Can not load ***test*** server response from file \""
                             << path << "\"";
    return qon::ManageException(m_tracer.Get(), "");
  }
}

void UpdateContentTask::LoadResponse(const std::u16string& path, Response& response) {
  qon::objptr_t<qon::IStorage> file;
  qon::CheckResult(
      XmlStorageFactory()->CreateXmlStorageFromFile(path, /*readOnly=*/true, file.Ref()), kSource,
      66);
  qon::CheckResult(StorageSerializer()->Deserialize(file.Get(), response), kSource, 67);
}

void UpdateContentTask::TraceServerResponse() {
  std::u16string text;
  qon::objptr_t<qon::IStorage> storage;
  qon::CheckResult(
      XmlStorageFactory()->CreateXmlStorageFromString(text, /*readOnly=*/false, storage.Ref()),
      kSource, 72);
  qon::CheckResult(StorageSerializer()->Serialize(storage.Get(), m_serverResponse), kSource, 73);
  // Comes before the text is traced: what the storage still holds back would be missing from it.
  qon::CheckResult(storage->Flush(), kSource, 74);
  QON_TRACE(m_tracer, 700) << kTag << ">>> IPM response\r\n" << text;
  QON_TRACE(m_tracer, 700) << kTag << "<<< IPM response";
}

result_t UpdateContentTask::PrepareForUpdate() {
  if (IsCancelled()) return qon::eCancelled;
  try {
    qon::RequireResult(m_tracer.Get(), kSource, 151, "PrepareDownloadDirectory()",
                       PrepareDownloadDirectory(m_tracer.Get(), m_folders.Downloads()));
    qon::RequireResult(m_tracer.Get(), kSource, 152, "EnsureLocalizedContentDirectoryExists()",
                       EnsureLocalizedContentDirectoryExists(m_tracer.Get(), m_folders.Custom()));
    // By the style sheet a user could change all that comes.
    SecureContent(std::u16string(qon::filesystem::GetParentPath(m_folders.Transformation())),
                  ContentOrigin::kInstalled);
    // Comes before FindChanges, which makes paths out of the ids, and before PerformUpdate writes
    // this list as the new index.
    DropUnsafeIds(m_tracer.Get(), m_serverResponse.content);
    FindChanges();
    if (!m_new.empty()) CreateResourceDownloaders();
    return qon::sOk;
  } catch (...) {
    QON_TRACE(m_tracer, 300) << kTag << "Failed to prepare content update";
    return qon::ManageException(m_tracer.Get(), "");
  }
}

// Both lists are in the order of their ids.
void UpdateContentTask::FindChanges() {
  const std::u16string root = m_folders.Custom();
  const auto wanted = ForceResourceUniqueness(m_tracer.Get(), m_serverResponse.content);
  std::vector<ContentReference> obsolete, added;
  // With a, b known and a, c wanted, b is obsolete and c is added; a is left alone even if its
  // address has changed.
  std::set_difference(m_known.begin(), m_known.end(), wanted.begin(), wanted.end(),
                      std::back_inserter(obsolete), &IsIdLess);
  std::set_difference(wanted.begin(), wanted.end(), m_known.begin(), m_known.end(),
                      std::back_inserter(added), &IsIdLess);
  std::set<std::u16string, windows::LessNoCase> taken;
  for (const ContentReference& reference : added) {
    const std::u16string folder = ContentFolders::ResourceIn(root, reference.id);
    // IsHttps marks the item as a package for DownloadItems: a failure drops it instead of ending
    // the update.
    m_new.push_back({reference, {}, folder, IsHttps(reference.url)});
    taken.insert(folder);
  }
  // These folders are going to be deleted with all they hold, so an id such as ".." must not get
  // that far.
  DropUnsafeIds(m_tracer.Get(), obsolete);
  for (const ContentReference& reference : obsolete) {
    const std::u16string folder = ContentFolders::ResourceIn(root, reference.id);
    // An id that changes its case only keeps its folder.
    if (!taken.contains(folder)) m_obsolete.push_back(folder);
  }
  QON_TRACE(m_tracer, 700) << kTag << m_new.size() << " new resources, " << m_obsolete.size()
                           << " obsolete resources";
}

void UpdateContentTask::CreateResourceDownloaders() {
  QON_TRACE(m_tracer, 700) << "Using zt.pbv file " << m_folders.FirstSignedStorage();
  QON_TRACE(m_tracer, 700) << "Using oper.pbv file " << m_folders.SecondSignedStorage();
  // Built outside the lock and in the order of m_new, since DownloadItems pairs the two by
  // position. The list is short when a stop breaks the loop; PerformUpdate or the observer's
  // absence then ends the run.
  std::vector<std::unique_ptr<ResourceDownloader>> downloaders;
  for (const NewItem& item : m_new) {
    if (IsCancelled()) break;
    downloaders.push_back(
        std::make_unique<ResourceDownloader>(item.reference.url, m_folders, m_serviceLocator));
  }
  {
    std::scoped_lock lock(m_lock);
    m_downloaders = std::move(downloaders);
  }
  // Stop may have found none.
  if (IsCancelled()) StopChildOperations();
}

}  // namespace bl::ipm
