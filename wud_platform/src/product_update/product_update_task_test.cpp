#include "wud_platform/src/product_update/product_update_task.h"

#include <gmock/gmock.h>

#include <condition_variable>

#include "platform/testing/web.h"
#include "platform/windows/child_process.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/interfaces/proxy_provider.h"
#include "wud_platform/bl/interfaces/self_protected_processes.h"
#include "wud_platform/src/product_update/testing/setup_server.h"

namespace bl::product_update {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

struct Proxies final : qon::Object<IProxyProvider> {
  qon::result_t RequestCredentials(Proxy& proxy) override {
    ++asked;
    proxy.credentials = {u"user", u"password"};
    return qon::sOk;
  }
  int asked = 0;
};

struct SelfProtected final : qon::Object<ISelfProtectedProcesses> {
  explicit SelfProtected(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}
  qon::result_t Pause() override { return calls->Add("Pause"), qon::sOk; }
  const std::shared_ptr<fake::CallLog> calls;
};

// All of them start programs, and the task's own thread.
class ProductUpdateTaskThreads : public ::testing::Test {
 protected:
  struct Finished {
    DownloadOutcome outcome;
    SetupInfo setup;
  };

  ProductUpdateTaskThreads() {
    host.Register<ISelfProtectedProcesses>(qon::MakeObject<SelfProtected>(host.calls));
  }

  Finished Download(const std::string& script, bool isSetupDownloaded = false) {
    server.SetScript(script);
    task.StartDownload(SetupServer::kUrl, isSetupDownloaded);
    return Await();
  }
  Finished Await() {
    std::unique_lock lock(m_lock);
    m_changed.wait(lock, [this] { return m_finished.has_value(); });
    return *std::exchange(m_finished, std::nullopt);
  }
  std::uint32_t StartSetup(const std::string& script) {
    server.SetScript(script);
    std::uint32_t processId = 0;
    EXPECT_EQ(task.StartSetup(true, false, processId), qon::sOk) << host.tracer->Text();
    return processId;
  }
  static void AwaitEnd(std::uint32_t processId) {
    windows::ProcessEndWatch watch;
    if (watch.Open(processId)) watch.Wait();
  }
  // The old program may still run.
  void Replace(const std::string& content) {
    qon::filesystem::DeleteFile(Path());
    drives.Write(Path(), content);
  }
  std::u16string Path() const { return GetSetupPath(host.Locator()); }

  fake::Machine machine;
  fake::DriveRoot drives;
  fake::Host host;
  SetupServer server{host, drives};
  int setupsDownloaded = 0;

 private:
  std::mutex m_lock;
  std::condition_variable m_changed;
  std::optional<Finished> m_finished;

 protected:
  ProductUpdateTask task{host.Locator(),
                         host.tracer,
                         {[this] { ++setupsDownloaded; },
                          [this](DownloadOutcome outcome, const SetupInfo& setup) {
                            std::scoped_lock lock(m_lock);
                            m_finished = {outcome, setup};
                            m_changed.notify_all();
                          }}};
};

TEST_F(ProductUpdateTaskThreads, DownloadsTheSetupAndWhatItAsksFor) {
  const Finished first = Download(
      "1 agreement 0 en C:\\nyq.txt, agreement 7 de C:\\eula.txt, strange, result 0\n3 result 0\n");
  EXPECT_EQ(first.outcome, DownloadOutcome::kDone) << host.tracer->Text();
  EXPECT_EQ(setupsDownloaded, 1);
  EXPECT_EQ(first.setup.setupPath, Path());
  EXPECT_EQ(first.setup.setupSize, server.Program().size());
  ASSERT_THAT(first.setup.nyqAgreements, SizeIs(1));
  EXPECT_EQ(first.setup.eulaAgreements[0].path, u"C:\\eula.txt");
  EXPECT_THAT(host.calls->Take(), ElementsAre(HasSubstr("SetProcessesProtection"),
                                              HasSubstr("RegisterInvisibleProcess")));

  // What is there already is not fetched again.
  host.Get<fake::Web>().TakeRequests();
  EXPECT_EQ(Download("", /*isSetupDownloaded=*/true).outcome, DownloadOutcome::kDone);
  EXPECT_EQ(setupsDownloaded, 1);
  EXPECT_THAT(host.Get<fake::Web>().TakeRequests(), IsEmpty());
}

TEST_F(ProductUpdateTaskThreads, TellsHowDownloadsEnd) {
  const auto proxies = qon::MakeObject<Proxies>();
  host.Register<IProxyProvider>(proxies);
  const struct {
    const char* script;
    int outcome;
    int asked;
  } cases[] = {{"1 result 6\n1 result 0\n3 result 0", 0, 1},
               {"1 result 6", 1, 3},
               {"1 result 4", 2, 0},
               {"1 result 0\n3 result 5", 3, 0},
               {"1 result 9", -1, 0},
               {"1 crash", -1, 0},
               {"1 result 0\n3 crash", -1, 0}};
  for (const auto& c : cases) {
    task.CancelDownloading();  // the program of the last one
    EXPECT_EQ(static_cast<int>(Download(c.script, true).outcome), c.outcome) << c.script;
    EXPECT_EQ(std::exchange(proxies->asked, 0), c.asked) << c.script;
  }
  host.Get<fake::Web>().Put(SetupServer::kUrl, {.status = 404, .body = "none"});
  qon::filesystem::DeleteFile(Path());
  task.CancelDownloading();
  EXPECT_EQ(Download("").outcome, DownloadOutcome::kNotFound);
}

TEST_F(ProductUpdateTaskThreads, StartsNothingWithoutAGoodSignature) {
  std::string changed = server.Program();
  changed[1000] ^= 1;
  auto& web = host.Get<fake::Web>();
  web.Put(SetupServer::kUrl, {.body = changed});
  EXPECT_EQ(Download("").outcome, DownloadOutcome::kNone);
  EXPECT_THAT(host.calls->Take(), IsEmpty());
  EXPECT_NE(qon::filesystem::CheckExists(Path()), qon::sOk);

  // A file that somebody has put there does not count as downloaded.
  web.Put(SetupServer::kUrl, {.body = server.Program()});
  Replace("#!/bin/sh\n");
  EXPECT_EQ(Download("", /*isSetupDownloaded=*/true).outcome, DownloadOutcome::kDone);

  task.CancelDownloading();
  Replace("#!/bin/sh\n");
  std::uint32_t processId = 0;
  EXPECT_EQ(task.StartSetup(false, false, processId), qon::eInvalidSignature);
}

TEST_F(ProductUpdateTaskThreads, GoesOnWithAPartialFile) {
  auto& web = host.Get<fake::Web>();
  const auto fill = [&](std::size_t size) {
    Download("");
    task.CancelDownloading();
    Replace(server.Program().substr(0, size));
    web.TakeRequests();
  };
  const std::string& program = server.Program();
  const struct {
    std::uint16_t status;
    std::string body;
    std::vector<qon::HttpHeader> headers;
    DownloadOutcome outcome;
  } cases[] = {
      {206,
       program.substr(1000),
       {{"Content-Range", "bytes 1000-9999/10000"}},
       DownloadOutcome::kDone},
      {200, program, {}, DownloadOutcome::kDone},
      {206, program, {{"Content-Range", "bytes 0-9999/10000"}}, DownloadOutcome::kFailed},
      {500, "sorry", {}, DownloadOutcome::kFailed},
  };
  for (const auto& c : cases) {
    web.Put(SetupServer::kUrl, {.body = program});
    fill(1000);
    web.Put(SetupServer::kUrl, {.status = c.status, .body = c.body, .headers = c.headers});
    EXPECT_EQ(Download("").outcome, c.outcome) << c.status;
    const auto requests = web.TakeRequests();
    ASSERT_THAT(requests, SizeIs(1));
    EXPECT_EQ(requests[0].headers[0].value, "bytes=1000-");
    std::uint64_t size = 0;
    qon::filesystem::GetFileSize(Path(), size);
    EXPECT_EQ(size, c.outcome == DownloadOutcome::kDone ? program.size() : 1000u);
  }
}

TEST_F(ProductUpdateTaskThreads, ForgetsACancelledDownload) {
  host.Get<fake::Web>().Put(SetupServer::kUrl, {.body = server.Program(), .isHeld = true});
  task.StartDownload(SetupServer::kUrl, false);
  while (host.Get<fake::Web>().TakeRequests().empty()) std::this_thread::yield();
  task.CancelDownloading();
  host.Get<fake::Web>().Put(SetupServer::kUrl, {.body = server.Program()});
  EXPECT_EQ(Download("").outcome, DownloadOutcome::kDone);

  server.SetScript("1 hang");
  task.CancelDownloading();
  task.StartDownload(SetupServer::kUrl, true);
  task.Stop();
  EXPECT_EQ(task.StartDownload(SetupServer::kUrl, true), qon::sFalse);
  std::uint32_t processId = 0;
  EXPECT_EQ(task.StartSetup(false, false, processId), qon::sFalse);
}

TEST_F(ProductUpdateTaskThreads, LetsTheInstallationReplaceDrivers) {
  Download("");
  host.calls->Take();
  AwaitEnd(StartSetup("install driver"));
  EXPECT_THAT(host.calls->Take(), ElementsAre(HasSubstr("SetProcessesProtection"),
                                              HasSubstr("RegisterInvisibleProcess"), "Pause"));
  AwaitEnd(StartSetup("install crash"));
}

}  // namespace
}  // namespace bl::product_update
