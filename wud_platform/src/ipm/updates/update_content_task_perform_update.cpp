// Puts what was downloaded into its place.
#include "platform/windows/file.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "wud_platform/src/ipm/updates/moved_file.h"
#include "wud_platform/src/ipm/updates/package_installer.h"
#include "wud_platform/src/ipm/updates/update_content_task.h"

namespace bl::ipm {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;
using qon::filesystem::CheckExists;

constexpr const char* kSource = "update_content_task\\update_content_task_perform_update";
constexpr const char* kTag = "bl\tipm.content.updater ";
constexpr const char* kPackagesTag = "UpdateContentSettings\t";

}  // namespace

result_t UpdateContentTask::PerformUpdate() {
  if (IsCancelled()) return qon::eCancelled;
  QON_TRACE(m_tracer, 700) << kTag << "Perform update";
  const result_t result = qon::Guard(m_tracer.Get(), [&] {
    result_t done = MoveNewResources();
    if (QON_SUCCEEDED(done)) done = UpdateServerResponse();
    return QON_SUCCEEDED(done) ? ApplyUpdateContentSettings() : done;
  });
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << kTag << "Perform update, err = " << qon::Hex(result);
  }
  return result;
}

// Where there is none, whatever is found in the folder counts as content: an index of what the
// product knows keeps half an update from being found there.
void UpdateContentTask::EnsureIndex() {
  if (CheckExists(ContentFolders::IndexOf(m_folders.Custom())) != qon::sFalse) return;
  Response index;
  index.content = m_known;
  ReplaceIndex(index);
}

result_t UpdateContentTask::MoveNewResources() {
  QON_TRACE(m_tracer, 700) << kTag << "Move " << m_new.size() << " new resources";
  if (m_new.empty()) return qon::sOk;
  EnsureIndex();
  for (const NewItem& item : m_new) {
    if (IsCancelled()) return qon::eCancelled;  // a slow disk takes seconds for all of them
    // Its place may be taken: by what an update has left that did not come to its end, by an item
    // that could not be read, or by one whose id has changed its case only.
    const result_t result = MoveFolderInto(item.source, item.destination);
    if (!QON_SUCCEEDED(result)) {
      QON_TRACE(m_tracer, 300) << kTag << "Can not move resource, source " << item.source
                               << ", destination " << item.destination
                               << ", err = " << qon::Hex(result);
      return result;
    }
  }
  return qon::sOk;
}

result_t UpdateContentTask::UpdateServerResponse() {
  QON_TRACE(m_tracer, 700) << kTag << "Update server response";
  const std::u16string path = ContentFolders::IndexOf(m_folders.Custom());
  std::uint32_t attributes = 0;
  if (QON_SUCCEEDED(qon::filesystem::GetFileAttributes(path, attributes)) &&
      attributes & (windows::FILE_ATTRIBUTE_DIRECTORY | windows::FILE_ATTRIBUTE_REPARSE_POINT)) {
    QON_TRACE(m_tracer, 300) << kTag << "Resource index " << path << " is directory !!!";
    return qon::eUnexpected;
  }
  // What the index names is known, and will not come again. So it must be there, and a package on
  // the list.
  std::erase_if(m_serverResponse.content, [this](const ContentReference& item) {
    return CheckExists(ContentFolders::DescriptionOf(m_folders.Custom(), item.id)) == qon::sFalse;
  });
  m_packages.Store();
  ReplaceIndex(m_serverResponse);
  return qon::sOk;
}

// In one step: without an index, or with half of one, obsolete content would come back.
void UpdateContentTask::ReplaceIndex(const Response& response) {
  const std::u16string path = ContentFolders::IndexOf(m_folders.Custom());
  const std::u16string written =
      qon::filesystem::Join(m_folders.Downloads(), qon::GuidToString(qon::CreateGuid()));
  qon::objptr_t<qon::IStorage> file;
  qon::RequireResult(
      m_tracer.Get(), kSource, 232,
      "GetXmlStorageFactory()->CreateXmlStorageFromFile(m_serverResponseFilePath, "
      "false, temporaryFile.Ref())",
      XmlStorageFactory()->CreateXmlStorageFromFile(written, /*readOnly=*/false, file.Ref()));
  result_t result = StorageSerializer()->Serialize(file.Get(), response);
  if (QON_SUCCEEDED(result)) result = file->Flush();
  qon::RequireResult(m_tracer.Get(), kSource, 233,
                     "GetStorageSerializer()->Serialize(temporaryFile, &m_serverResponse, "
                     "qon::SerObjDescriptorImpl<ServerResponse>::GetDescriptor())",
                     result);
  file = nullptr;
  result = MoveFileOver(written, path);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << kTag << "Failed to remove resource index file \"" << path
                             << "\", err = " << qon::Hex(result);
  }
  qon::CheckResult(result, kSource, 233);
}

result_t UpdateContentTask::ApplyUpdateContentSettings() {
  QON_TRACE(m_tracer, 700) << kPackagesTag << "Applying update content settings";
  return qon::Guard(m_tracer.Get(), [&] {
    qon::objptr_t<IUpdatableSettingsService> loader;
    qon::CheckResult(qon::GetInterface(m_serviceLocator.Get(), loader), kSource, 158);
    std::erase_if(m_packages.ids, [&](const std::string& id) { return ApplyPackage(*loader, id); });
    const std::string stored = m_packages.Store();
    QON_TRACE(m_tracer, 700) << kPackagesTag << "New UCS list: " << stored;
  });
}

bool UpdateContentTask::ApplyPackage(IUpdatableSettingsService& loader, const std::string& id) {
  try {
    const std::u16string meta = ContentFolders::DescriptionOf(m_folders.Custom(), id);
    if (CheckExists(meta) != qon::sOk) {
      QON_TRACE(m_tracer, 700) << kPackagesTag << id << " removed from list";
      return true;
    }
    qon::anyptr_t description;
    qon::CheckResult(loader.LoadFromXmlFile(meta, description), kSource, 177);
    const auto* const package = description.As<UpdateContent>();
    qon::CheckResult(package || !description ? qon::sOk : qon::eInvalidType, kSource, 177);

    const std::string destination = package ? package->destinationContentId : "";
    const result_t result =
        PackageInstaller(m_tracer.Get(), m_folders).PerformContentReplacement(package, id);
    if (result == qon::sFalse) return false;
    if (!QON_SUCCEEDED(result)) {
      QON_TRACE(m_tracer, 300) << "PerformContentReplacement failed: rc = " << qon::Hex(result)
                               << ", sourceId = " << id << (package ? ", destId = " : "")
                               << destination;
      return true;
    }
    QON_TRACE(m_tracer, 700) << "Content was replaced successfully, sourceId = " << id
                             << ", destId = " << destination;
    Observer()->OnContentChanged(destination);
    return true;
  } catch (...) {
    qon::ManageException(m_tracer.Get(), "Failed to apply UpdateContent: ");
    return false;
  }
}

}  // namespace bl::ipm
