/*
 * Downloads the archive of one content item, verifies it and unpacks it. The constructor settles
 * the URL and the archive's name and creates the downloader; if that fails, the object exists but
 * refuses to download. Prepare runs the steps in order and throws at the first failure, which
 * DownloadAndPrepareResource turns into a result. Cancel may come from another thread at any time,
 * and the steps learn of it from a shared counter.
 */
#include "wud_platform/src/ipm/updates/resource_downloader.h"

#include "common/tag_param_resolver.h"
#include "platform/qon/file_factory.h"
#include "qon/create_instance.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/system.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "qon/url.h"
#include "signature/signature_check.h"
#include "wud_platform/bl/interfaces/updatable_settings_service.h"
#include "wud_platform/src/ipm/updates/inner_path.h"
#include "wud_platform/src/ipm/updates/update_package.h"
#include "wud_platform/src/ipm/updates/zip_extractor.h"

namespace bl::ipm {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;

constexpr const char* kSource = "update_content_task\\download_and_prepare_resource";
constexpr const char* kTag = "bl\tipm.content.updater ";

// Empty for a text that is no URL.
std::u16string GetUrlPart(const std::string& url, std::u16string_view qon::network::Url::*part) {
  const auto text = qon::string_cast<std::u16string>(url);
  try {
    return std::u16string(qon::network::Url(text).*part);
  } catch (const qon::network::UrlSyntaxError&) {
    return {};
  }
}

}  // namespace

bool IsHttps(const std::string& url) {
  // A text that is no URL has an empty scheme here, so it does not count as HTTPS.
  return GetUrlPart(url, &qon::network::Url::scheme) == u"https";
}

// The tracer is asked from the member, as the parameter has been moved from by then. This relies
// on the header declaring the locator before the tracer.
ResourceDownloader::ResourceDownloader(std::string url, ContentFolders folders,
                                       qon::objptr_t<qon::IServiceLocator> locator)
    : m_folders(std::move(folders)),
      m_serviceLocator(std::move(locator)),
      m_tracer(qon::TryGetInterface<qon::ITracer>(m_serviceLocator.Get())),
      m_url(std::move(url)) {
  // This may replace m_url, so it has to come after the members are set and before any download.
  const std::u16string name = MakeArchiveName();
  if (!IsInnerPath(name)) {
    QON_TRACE(m_tracer, 300) << kTag << "Can not extract filename from URL " << m_url;
    return;
  }
  m_archive = qon::filesystem::Join(m_folders.Downloads(), name);
  const result_t result =
      qon::CreateInstance<ContentDownloader>(m_serviceLocator.Get(), m_downloader.Ref());
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << kTag
                             << "Can not create downloader instance, err = " << qon::Hex(result);
  }
}

// An ordinary URL gives its last part as the name. A link to the redirect host is resolved first,
// its target becomes the URL to download, and the archive gets a new GUID as its name, whatever
// the target is called.
std::u16string ResourceDownloader::MakeArchiveName() {
  const auto url = qon::string_cast<std::u16string>(m_url);
  if (GetUrlPart(m_url, &qon::network::Url::host) != kRedirectHost) {
    return url.substr(qon::filesystem::FindFolderPartEnd(url));
  }
  std::u16string resolved;
  qon::CheckResult(CreateTagParamResolver(m_serviceLocator.Get())->ResolveUrl(url, resolved),
                   kSource, 130);
  m_url = qon::ToUtf8(resolved);
  return qon::GuidToString(qon::CreateGuid()) + u".zip";
}

result_t ResourceDownloader::DownloadAndPrepareResource(NewItem& item, bool keepOnFailure) {
  if (!m_downloader) return qon::eNotInitialized;
  try {
    Prepare(item, keepOnFailure);
    return qon::sOk;
  } catch (...) {
    // The exception is turned into a result here, within the handler, so nothing that Prepare
    // throws reaches the caller.
    const result_t result = qon::ManageException();
    QON_TRACE(m_tracer, 300) << kTag << "Error while download: " << qon::Hex(result);
    // Without HTTPS a failure is final: the counter stays above zero, so another attempt ends with
    // eCancelled at its first check.
    if (!item.isHttps) Cancel();
    return result;
  }
}

void ResourceDownloader::Cancel() {
  // Counted before the stop, so that a Prepare that is between two steps, with no download to end,
  // still finds out at its next check.
  ++m_cancels;
  if (m_downloader) m_downloader->Stop();
}

void ResourceDownloader::Prepare(NewItem& item, bool keepOnFailure) {
  CheckNotCancelled(94);
  qon::CheckResult(m_downloader->Download(m_url, m_archive), kSource, 96);
  // Open until it is unpacked: what is unpacked is what was verified.
  qon::objptr_t<qon::IStream> archive = OpenArchive();
  // This must come before the unpacking, so that nothing from an unsigned archive reaches the disk
  // as content.
  if (!item.isHttps) qon::CheckResult(CheckSignature(archive.Get()), kSource, 98);
  qon::CheckResult(ExtractAndTransform(m_tracer.Get(), m_archive, m_folders.Transformation(),
                                       keepOnFailure, item.source, std::move(archive)),
                   kSource, 100);
  // This reads "meta.xml" from the finished folder, so it can only follow the unpacking.
  if (item.isHttps) CheckUpdateDescription(item);
  // A cancel that came during the unpacking still makes the whole fail, although the folder is
  // complete.
  CheckNotCancelled(104);
}

void ResourceDownloader::CheckNotCancelled(std::uint32_t line) const {
  if (m_cancels != 0) throw qon::CheckResultFailedException(kSource, line, qon::eCancelled);
}

qon::objptr_t<qon::IStream> ResourceDownloader::OpenArchive() const {
  using qon::IFileFactory;
  const auto files = qon::GetInterface<IFileFactory>(m_serviceLocator.Get(), IFileFactory::clsid);
  qon::objptr_t<qon::IStream> archive;
  // Sharing for reading only keeps others from writing to the archive or deleting it while the
  // stream is open, which is what ties the verified bytes to the unpacked ones.
  qon::CheckResult(files->Open(m_archive, IFileFactory::kRead, IFileFactory::kShareRead,
                               IFileFactory::Disposition::kOpenExisting,
                               IFileFactory::kNormalAttributes, archive.Ref()),
                   kSource, 97);
  return archive;
}

result_t ResourceDownloader::CheckSignature(qon::IStream* archive) const {
  // The callback gives false after a cancel, so that a long check need not run to its end. Any
  // verdict but kValid becomes eInvalidSignature.
  const auto verdict = signature::CheckStorage(m_tracer.Get(), m_folders.FirstSignedStorage(),
                                               m_folders.SecondSignedStorage(), m_archive, archive,
                                               [this] { return m_cancels == 0; });
  if (verdict == signature::Verdict::kValid) return qon::sOk;
  QON_TRACE(m_tracer, 300) << kTag << "Archive signature is incorrect";
  return qon::eInvalidSignature;
}

void ResourceDownloader::CheckUpdateDescription(const NewItem& item) const {
  qon::objptr_t<IUpdatableSettingsService> loader;
  qon::CheckResult(qon::GetInterface(m_serviceLocator.Get(), loader), kSource, 68);
  qon::anyptr_t description;
  qon::CheckResult(
      loader->LoadFromXmlFile(qon::filesystem::Join(item.source, u"meta.xml"), description),
      kSource, 71);
  // An empty description is told apart from one of another type: the first gives eUnspecified, the
  // second eInvalidType.
  qon::CheckResult(description ? qon::sOk : qon::eUnspecified, kSource, 102);
  qon::CheckResult(description.As<UpdateContent>() ? qon::sOk : qon::eInvalidType, kSource, 102);
}

}  // namespace bl::ipm
