#include "wud_platform/src/ipm/updates/zip_extractor.h"

#include "platform/windows/file.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/trace.h"
#include "wud_platform/src/ipm/updates/archive_extraction.h"
#include "wud_platform/src/ipm/updates/moved_file.h"
#include "wud_platform/src/ipm/updates/xslt.h"

namespace bl::ipm {
namespace {

using qon::result_t;

constexpr const char* kSource = "update_content_task\\zip_extractor";
constexpr const char* kTag = "bl\tipm.content.updater ";

std::u16string GetContentFolder(const std::u16string& archive) {
  const std::size_t dot = archive.rfind(u'.');
  if (dot == archive.npos || dot + 1 == archive.size() ||
      dot < qon::filesystem::FindFolderPartEnd(archive)) {
    throw qon::RuntimeError(kSource, 25, archive + u" has no extension");
  }
  return archive.substr(0, dot);
}

// A new folder that goes with its content, unless it is kept.
class ContentFolder {
 public:
  explicit ContentFolder(std::u16string path) : m_path(std::move(path)) {
    qon::CheckResult(qon::filesystem::CreateDirectory(m_path), kSource, 29);
  }
  ~ContentFolder() {
    if (m_isKept) return;
    qon::Guard(nullptr, [this] { return qon::filesystem::RemoveAll(m_path); });
  }
  ContentFolder(const ContentFolder&) = delete;

  void Keep() { m_isKept = true; }
  const std::u16string& Path() const { return m_path; }

 private:
  const std::u16string m_path;
  bool m_isKept = false;
};

void ExtractArchive(qon::ITracer* tracer, const std::u16string& archive,
                    const std::u16string& folder, qon::objptr_t<qon::IStream> held) {
  qon::CheckResult(ExtractAll(tracer, archive, folder), kSource, 60);
  held = nullptr;
  const result_t removed = qon::filesystem::DeleteFile(archive);
  if (!qon::QON_SUCCEEDED(removed)) {
    QON_TRACE(tracer, 500) << kTag << "Can not remove " << archive
                           << ", err = " << qon::Hex(removed);
  }
}

std::u16string FindMetaXml(qon::ITracer* tracer, const std::u16string& folder) {
  std::u16string path = folder + u"\\meta.xml";
  std::uint32_t attributes = 0;
  if (!qon::QON_SUCCEEDED(qon::filesystem::GetFileAttributes(path, attributes))) {
    throw qon::RuntimeError(kSource, 51, u"Can not get information about " + path);
  }
  if (attributes & (windows::FILE_ATTRIBUTE_DIRECTORY | windows::FILE_ATTRIBUTE_REPARSE_POINT)) {
    throw qon::RuntimeError(kSource, 47, path + u" not found");
  }
  QON_TRACE(tracer, 700) << kTag << path << " found";
  return path;
}

}  // namespace

result_t ExtractAndTransform(qon::ITracer* tracer, const std::u16string& archive,
                             const std::u16string& styleSheet, bool keepOnFailure,
                             std::u16string& folder, qon::objptr_t<qon::IStream> held) {
  try {
    QON_TRACE(tracer, 700) << kTag << "Extract archive " << archive;
    ContentFolder made(GetContentFolder(archive));
    if (keepOnFailure) made.Keep();
    ExtractArchive(tracer, archive, made.Path(), std::move(held));
    ApplyXslt(tracer, styleSheet, FindMetaXml(tracer, made.Path()));
    made.Keep();
    folder = made.Path();
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(
        tracer, "bl\tipm.content.updater Failed to extract archive or apply XSLT: ");
  }
}

void ApplyXslt(qon::ITracer* tracer, const std::u16string& styleSheet, const std::u16string& meta) {
  QON_TRACE(tracer, 700) << kTag << "Apply XSLT " << styleSheet << " to " << meta;
  const std::u16string transformed = qon::filesystem::Join(qon::filesystem::GetParentPath(meta),
                                                           qon::GuidToString(qon::CreateGuid()));
  const result_t result = TransformXml(tracer, meta, styleSheet, transformed);
  if (result == qon::eNotSupported) return;
  qon::CheckResult(result, kSource, 81);
  const result_t moved = MoveFileOver(transformed, meta);
  if (!qon::QON_SUCCEEDED(moved)) qon::filesystem::DeleteFile(transformed);
  qon::CheckResult(moved, kSource, 83);
}

}  // namespace bl::ipm
