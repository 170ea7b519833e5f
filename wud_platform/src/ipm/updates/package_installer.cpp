/*
 * Changes a content item as an update package says. The item's folder is copied to a work folder
 * among the downloads, the copy gets its new meta file and then the replacements from the
 * package's folder, and it takes the item's place only when all of that went well. The first
 * failure ends the work and leaves the item untouched.
 */
#include "wud_platform/src/ipm/updates/package_installer.h"

#include <algorithm>

#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/trace.h"
#include "wud_platform/src/ipm/updates/inner_path.h"
#include "wud_platform/src/ipm/updates/moved_file.h"
#include "wud_platform/src/ipm/updates/update_folders.h"
#include "wud_platform/src/ipm/updates/zip_extractor.h"

namespace bl::ipm {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;
using qon::filesystem::Join;

constexpr const char* kSource = "update_content_task\\update_content_task_perform_update";
constexpr const char* kTag = "UpdateContentSettings\t";

// The id becomes the name of a folder and the rest are joined to folders, so all are checked
// before the first use. One bad path refuses the whole package: a source of "..\x.xml" fails
// because its first name is nothing but dots.
bool HasOnlyInnerPaths(const UpdateContent& package) {
  return IsSafeContentId(package.destinationContentId) &&
         IsInnerPath(package.replaceContentMetaFileUri) &&
         std::all_of(package.replacements.begin(), package.replacements.end(),
                     [](const ContentReplacement& replacement) {
                       return IsInnerPath(replacement.sourceFileUri) &&
                              IsInnerPath(replacement.destinationFileUri);
                     });
}

// A folder that is gone at the end, with whatever it holds by then.
struct WorkFolder {
  explicit WorkFolder(std::u16string folder) : path(std::move(folder)) {}
  ~WorkFolder() {
    // An exception that left a destructor would end the program, so a folder that cannot be
    // removed just stays behind.
    qon::Guard(nullptr, [this] { return qon::filesystem::RemoveAll(path); });
  }
  WorkFolder(const WorkFolder&) = delete;

  const std::u16string path;
};

}  // namespace

result_t PackageInstaller::PerformContentReplacement(const UpdateContent* package,
                                                     const std::string& id) {
  if (!package) {
    QON_TRACE(m_tracer, 300) << "Resource " << id
                             << " is not of required type, so we skip replacement";
    return qon::eUnspecified;
  }
  QON_TRACE(m_tracer, 700) << kTag << "Going to update: " << package->replaceContentMetaFileUri;
  if (!HasOnlyInnerPaths(*package)) return qon::eInvalidPathName;
  const std::u16string root = m_folders.Custom();
  const std::u16string item = ContentFolders::ResourceIn(root, package->destinationContentId);
  // sFalse is not a failure, so a caller can tell a package whose item is yet to come from one
  // that went wrong.
  if (qon::filesystem::CheckIsDirectory(item) != qon::sOk) return qon::sFalse;

  // The new GUID keeps the copy apart from leftovers of earlier runs. The folder is removed only
  // after the move below: by then it holds the item's old files, or the unfinished copy if a step
  // failed.
  const WorkFolder copy(Join(m_folders.Downloads(), qon::GuidToString(qon::CreateGuid())));
  result_t result = CopyFolder(item, copy.path);
  if (QON_SUCCEEDED(result)) {
    result = ChangeCopy(*package, ContentFolders::ResourceIn(root, id), copy.path);
  }
  return QON_SUCCEEDED(result) ? MoveFolderInto(copy.path, item) : result;
}

result_t PackageInstaller::ChangeCopy(const UpdateContent& package, const std::u16string& source,
                                      const std::u16string& copy) {
  result_t result = qon::TraceFailedResult(
      m_tracer, kSource, 136,
      "PerformMetaFileReplacement(sourceResourceFolder, destinationResourceFolder, "
      "updates->replaceContentMetaFileUri)",
      PerformMetaFileReplacement(source, copy, package.replaceContentMetaFileUri));
  // Replacements run in the package's order, after the meta file. When two have the same
  // destination, the later one wins.
  for (const ContentReplacement& replacement : package.replacements) {
    if (!QON_SUCCEEDED(result)) break;
    result = qon::TraceFailedResult(
        m_tracer, kSource, 141,
        "CopyFromUpdatesToResource(sourceResourceFolder, destinationResourceFolder, "
        "replacement.sourceFileUri, replacement.destinationFileUri)",
        CopyFromUpdatesToResource(source, copy, replacement.sourceFileUri,
                                  replacement.destinationFileUri));
  }
  return result;
}

result_t PackageInstaller::PerformMetaFileReplacement(const std::u16string& source,
                                                      const std::u16string& destination,
                                                      const std::u16string& metaFile) {
  // The steps inside report failures by throwing, and the guard makes a result of that for
  // ChangeCopy.
  return qon::Guard(m_tracer, [&] {
    // Whatever the package calls its meta file, the item's is "meta.xml": "new\m.xml" lands under
    // that name, too. The style sheet is applied to the file in the copy, so the package's own
    // stays as it is.
    qon::CheckResult(CopyFromUpdatesToResource(source, destination, metaFile, u"meta.xml"), kSource,
                     109);
    ApplyXslt(m_tracer, m_folders.Transformation(), Join(destination, u"meta.xml"));
  });
}

result_t PackageInstaller::CopyFromUpdatesToResource(const std::u16string& sourceFolder,
                                                     const std::u16string& destinationFolder,
                                                     const std::u16string& source,
                                                     const std::u16string& destination) {
  const std::u16string from = Join(sourceFolder, source), to = Join(destinationFolder, destination);
  // A replacement may bring a file for a folder that the item does not have yet, such as
  // "img\new\a.png".
  qon::filesystem::CreateDirectories(qon::filesystem::GetParentPath(to));
  QON_TRACE(m_tracer, 700) << kTag << "Performing replacement: " << from << ' ' << to;
  // The copy usually has the old file under this name, so an existing one must not make this fail.
  return qon::filesystem::CopyFile(from, to, /*failIfExists=*/false);
}

}  // namespace bl::ipm
