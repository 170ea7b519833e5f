/*
 * Plays the provider of content for tests. The constructor writes what the product needs to check
 * and transform items, the offers put archives on the fake web, and Answer sets what the content
 * server lists. An offer is not listed by itself: its reference has to be passed to Answer.
 */
#include "wud_platform/src/ipm/updates/testing/content_site.h"

#include "platform/qon/storage.h"
#include "platform/testing/content_server.h"
#include "platform/windows/file.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/text.h"
#include "signature/tool/test_authority.h"
#include "wud_platform/bl/interfaces/content_records.h"

namespace bl::ipm {

ContentSite::ContentSite(fake::Host& host, const ContentFolders& folders) : m_host(host) {
  const auto write = [](const std::u16string& path, std::string_view content) {
    qon::filesystem::CreateDirectories(qon::filesystem::GetParentPath(path));
    // Throwing here shows the cause at once; otherwise a test would fail later, at a signature or
    // a style sheet.
    if (!windows::WriteFileAtomically(path, content)) throw std::runtime_error("cannot write");
  };
  // Both registries come from the test authority whose signature Offer puts on archives, so they
  // have to match it.
  write(folders.FirstSignedStorage(), signing::TestRootRegistry());
  write(folders.SecondSignedStorage(), signing::TestIntermediateRegistry());
  write(folders.Transformation(), kIdentityStyleSheet);
}

ContentReference ContentSite::Offer(const std::string& id, const std::vector<ZipItem>& files) {
  const std::string url = "http://content.example/" + id + ".zip";
  const std::string archive = MakeZip(
      files.empty() ? std::vector{ZipItem{"meta.xml", Describe(UpdatableSettings())}} : files);
  // The signature gets the same file name that the product takes from the URL: for "news" both are
  // "news.zip".
  Put(url, signing::SignForTests(archive, qon::string_cast<std::u16string>(id) + u".zip"));
  return {id, url};
}

ContentReference ContentSite::OfferSecurely(const std::string& id,
                                            const std::vector<ZipItem>& files) {
  const std::string url = "https://content.example/" + id + ".zip";
  Put(url, MakeZip(files));
  return {id, url};
}

void ContentSite::Put(const std::string& url, std::string body) {
  m_host.Get<fake::Web>().Put(qon::string_cast<std::u16string>(url), {.body = std::move(body)});
}

void ContentSite::Answer(std::vector<ContentReference> content, bool askLater) {
  Response response;
  response.content = std::move(content);
  response.askLater = askLater;
  response.secondsTillNextRequest = 3 * 3600;  // with 0 the product would ask again at once
  m_host.Get<fake::ContentServer>().Answer(qon::anyptr_t(response));
}

std::string ContentSite::Describe(qon::RecordRef record) const {
  // The storage works on this text, so it is declared first and outlives the storage. The finished
  // XML is read from it only after the flush.
  std::u16string text;
  qon::objptr_t<qon::IStorage> storage;
  const auto check = [](qon::result_t result) { qon::CheckResult(result, "content_site", 0); };
  check(qon::GetInterface<qon::IXmlStorageFactory>(m_host.Locator())
            ->CreateXmlStorageFromString(text, /*readOnly=*/false, storage.Ref()));
  check(qon::GetInterface<qon::IStorageSerializer>(m_host.Locator())
            ->Serialize(storage.Get(), record));
  check(storage->Flush());
  return qon::ToUtf8(text);
}

}  // namespace bl::ipm
