/*
 * Tests the downloader against real local servers through the curl client, and against a fake web
 * that can hold its answers back. The fixture gives each test a host and drives of its own, and
 * its Download makes a fresh downloader for each call. Tests that call one downloader twice, or
 * that need a file to be there beforehand, make the downloader themselves.
 */
#include "wud_platform/src/ipm/updates/content_downloader.h"

#include "platform/qon/curl_client.h"
#include "platform/testing/certificate_check.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/http_server.h"
#include "platform/testing/web.h"
#include "platform/windows/file.h"
#include "qon/exception.h"

namespace bl::ipm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

const std::u16string kPath = u"C:\\a.zip";

struct ContentDownloaderThreads : testing::Test {
  // Into a new file.
  qon::result_t Download(const std::string& url) {
    host.tracer->Clear();
    // The downloader takes only new files, so what an earlier case has left must go first.
    windows::DeleteFile(kPath);
    return qon::MakeObject<ContentDownloader>(host.Locator())->Download(url, kPath);
  }
  // A file that cannot be read gives "none", so a comparison with the expected content fails
  // instead of the test breaking off.
  std::string File() const { return windows::ReadWholeFile(kPath).value_or("none"); }

  fake::DriveRoot drives;
  fake::Host host;
};

TEST_F(ContentDownloaderThreads, TakesArchivesFromRealServers) {
  host.Register(qon::IDefaultHttpClientFactory::iid,
                qon::CreateHttpClientFactory(host.Locator()).Get());
  using Server = fake::HttpServer;
  // The handler holds this map by reference. It is filled once the servers exist, as the targets
  // contain their URLs, and before the first request.
  std::map<std::string, std::string> redirects;
  const Server::Handler site = [&](const Server::Request& request) {
    if (request.target == "/a.zip") return Server::Answer(200, "archive");
    const auto to = redirects.find(request.target);
    if (to == redirects.end()) return Server::Answer(404, "");
    return Server::Answer(302, "", "Location: " + to->second + "\r\n");
  };
  Server plain(site), secure(site, Server::kHttps), stranger(site, Server::kHttps);
  redirects = {{"/to-plain", plain.Url("/a.zip")},
               {"/to-secure", secure.Url("/a.zip")},
               {"/to-stranger", stranger.Url("/a.zip")}};
  // The two HTTPS servers differ only in this: the certificate of "secure" is trusted, that of
  // "stranger" is not.
  host.Get<fake::CertificateCheck>().Trust(secure.Certificate());
  // Each trace is a part of the expected text. A 404 is a transfer that went well, hence err = 0
  // beside a failed result. A redirect from HTTP to HTTPS is followed and the new server is
  // checked, while one from HTTPS down to HTTP fails.
  const struct {
    std::string url;
    qon::result_t result;
    const char* trace;
  } cases[] = {
      {plain.Url("/a.zip"), qon::sOk, "Saved to C:\\a.zip (HTTP response code 200)"},
      {plain.Url("/none"), qon::eUnspecified, "err = 0x00000000; HTTP response code 404"},
      {plain.Url("/to-plain"), qon::sOk, "Saved to"},
      {plain.Url("/to-secure"), qon::sOk, ": trusted"},
      {plain.Url("/to-stranger"), qon::eAccessDenied, ": not trusted"},
      {secure.Url("/a.zip"), qon::sOk, ": trusted"},
      {secure.Url("/to-plain"), qon::eNotFound, "Download failure, err = 0x8000004c"},
      {secure.Url("/to-stranger"), qon::eAccessDenied, ": not trusted"},
      {stranger.Url("/a.zip"), qon::eAccessDenied, ": not trusted"},
      {"file:///etc/passwd", qon::eNotFound, "Download failure"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.url);
    EXPECT_EQ(Download(c.url), c.result);
    EXPECT_THAT(host.tracer->Text(), HasSubstr(c.trace));
    // The content counts only after a success, as a failed download may leave a file, too.
    EXPECT_TRUE(c.result != qon::sOk || File() == "archive");
  }
}

TEST_F(ContentDownloaderThreads, AsksForTheTrustOfEachServerByItsPort) {
  auto& web = host.Get<fake::Web>();
  auto& check = host.Get<fake::CertificateCheck>();
  // The first URL has no port and is asked for as "a:443", the second as "b:8443". The third has
  // no number for a port: it is denied without the check being asked.
  for (const char16_t* url : {u"https://a/1", u"https://b:8443/1", u"https://c:port/1"}) {
    web.Put(url, {});
    EXPECT_EQ(Download(qon::ToUtf8(url)), qon::eAccessDenied);
  }
  EXPECT_THAT(check.TakeServers(), ElementsAre("a:443", "b:8443"));
  // A host without a certificate check trusts no server.
  host.Remove<product::ICertificateCheck>();
  EXPECT_EQ(Download("https://a/1"), qon::eAccessDenied);
  // Neither a failure nor a decision: sFalse with the verdict left as it was must not count as
  // trust.
  struct Undecided final : qon::Object<product::ICertificateCheck> {
    qon::result_t Check(product::ICertificateInfoSource*, product::CertificateVerdict&) override {
      return qon::sFalse;
    }
  };
  host.Register<product::ICertificateCheck>(qon::MakeObject<Undecided>());
  EXPECT_EQ(Download("https://a/1"), qon::eAccessDenied);
}

TEST_F(ContentDownloaderThreads, EndsWhenItIsStopped) {
  auto& web = host.Get<fake::Web>();
  // The held answer keeps the download running until the stop, and the cancelling of the request
  // throws.
  web.Put(u"http://a/1", {.body = "archive", .isHeld = true, .throwsAtCancel = true});
  const auto downloader = qon::MakeObject<ContentDownloader>(host.Locator());
  std::thread download(
      [&] { EXPECT_EQ(downloader->Download("http://a/1", kPath), qon::eCancelled); });
  while (web.TakeRequests().empty()) std::this_thread::yield();
  // Stop reports that the cancelling failed, yet the download ends with eCancelled. The loop above
  // makes sure that the request is under way by now.
  EXPECT_LT(downloader->Stop(), 0);
  download.join();
  // A stopped downloader refuses further work with eInvalidState, unlike the download that the
  // stop has ended.
  EXPECT_EQ(downloader->Download("http://a/1", kPath), qon::eInvalidState);
}

TEST_F(ContentDownloaderThreads, WritesOnlyNewFiles) {
  drives.Write(kPath, "content");
  const auto downloader = qon::MakeObject<ContentDownloader>(host.Locator());
  EXPECT_LT(downloader->Download("http://a/1", kPath), 0);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("Can not create C:\\a.zip for writing, err = 0x8"));
  EXPECT_EQ(File(), "content");
  // No server has shown a certificate here, so there is no chain to take a hash from.
  product::CertificateHash hash;
  EXPECT_EQ(downloader->GetCertificateHash(hash), qon::eUnexpected);
}

}  // namespace
}  // namespace bl::ipm
