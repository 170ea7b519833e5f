#include "wud_platform/src/ipm/updates/testing/content_site.h"

#include "platform/product/certificate_check.h"
#include "platform/qon/storage.h"
#include "platform/testing/content_server.h"
#include "qon/exception.h"
#include "qon/text.h"
#include "signature/tool/test_authority.h"
#include "wud_platform/src/ipm/content_updates.h"

namespace bl::ipm {
namespace {

struct Trust final : qon::Object<product::ICertificateCheck> {
  qon::result_t Check(product::ICertificateInfoSource*, product::CertificateVerdict&) override {
    return qon::sOk;
  }
};

struct Parameters final : qon::Object<IRequestParameters> {
  qon::result_t FillRequestParameters(Request&) override { return qon::sOk; }
};

constexpr const char* kIdentity =
    R"xsl(<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
<xsl:template match="@*|node()"><xsl:copy><xsl:apply-templates select="@*|node()"/></xsl:copy>
</xsl:template></xsl:stylesheet>)xsl";

}  // namespace

ContentSite::ContentSite(fake::Host& host, fake::DriveRoot& drives, const ContentFolders& folders)
    : m_host(host) {
  drives.Write(folders.FirstSignedStorage(), signing::TestRootRegistry());
  drives.Write(folders.SecondSignedStorage(), signing::TestIntermediateRegistry());
  drives.Write(folders.Transformation(), kIdentity);
  host.Register(qon::MakeObject<Trust>());
  host.Register(qon::MakeObject<Parameters>());
}

ContentReference ContentSite::Offer(const std::string& id, const std::vector<ZipItem>& files) {
  const std::string url = "http://content.example/" + id + ".zip";
  const std::string archive = MakeZip(
      files.empty() ? std::vector{ZipItem{"meta.xml", Describe(UpdatableSettings())}} : files);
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
  m_host.Get<fake::ContentServer>().Answer(qon::anyptr_t(response));
}

std::string ContentSite::Describe(qon::RecordRef record) const {
  std::u16string text;
  qon::objptr_t<qon::IStorage> storage;
  const auto check = [](qon::result_t result) { qon::CheckResult(result, "content_site", 0); };
  check(qon::GetInterface<qon::IXmlStorageFactory>(m_host.Locator())
            ->CreateXmlStorageFromString(text, false, storage.Ref()));
  check(qon::GetInterface<qon::IStorageSerializer>(m_host.Locator())
            ->Serialize(storage.Get(), record));
  check(storage->Flush());
  return qon::ToUtf8(text);
}

}  // namespace bl::ipm
