#include "wud_platform/src/product_update/product_update_task.h"
#include "platform/testing/machine.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <filesystem>
#include <semaphore>

#include "platform/qon/curl_client.h"
#include "platform/qon/file_factory.h"
#include "platform/testing/http_server.h"
#include "platform/testing/web.h"
#include "platform/windows/child_process.h"
#include "platform/windows/file.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "qon/filesystem.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/self_protected_processes.h"
#include "wud_platform/src/product_update/testing/setup_server.h"
#include "wud_platform/src/product_update/testing/slow_files.h"

namespace bl::product_update {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// Answers at once, or never.
struct Proxies final : qon::Object<qon::IAsyncProxyCredentialsProvider> {
  struct Question final : qon::Object<qon::IProxyRequestCanceler> {
    explicit Question(qon::IProxyCredentialsCallback* c) : callback(c) {}
    qon::result_t Cancel() override { return callback->Error(qon::eCancelled); }
    const qon::objptr_t<qon::IProxyCredentialsCallback> callback;
  };
  qon::result_t RequestProxyCredentialsAsync(std::uint32_t, const Proxy& refused,
                                             qon::IProxyCredentialsCallback* callback,
                                             qon::IProxyRequestCanceler** canceler) override {
    passwords.push_back(refused.credentials.password);
    *canceler = qon::MakeObject<Question>(callback).Detach();
    Proxy proxy;
    proxy.credentials = {u"user", u"password"};
    if (isUserThere) callback->Success(proxy);
    asked.release();
    return qon::sOk;
  }
  bool isUserThere = true;
  std::vector<std::u16string> passwords;  // that were refused
  std::counting_semaphore<> asked{0};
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

  qon::result_t StartDownload(bool isSetupDownloaded,
                              const std::u16string& url = SetupServer::kUrl) {
    const auto onFinished = [this](DownloadOutcome outcome, const SetupInfo& setup) {
      std::scoped_lock lock(m_lock);
      m_finished = {outcome, setup};
      m_changed.notify_all();
    };
    return task.StartDownload(url, isSetupDownloaded, {[this] { ++setupsDownloaded; }, onFinished});
  }
  Finished Download(const std::string& script, bool isSetupDownloaded = false) {
    server.SetScript(script);
    StartDownload(isSetupDownloaded);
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
  ProductUpdateTask task{host.Locator(), host.tracer};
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
  host.Register<qon::IAsyncProxyCredentialsProvider>(proxies);
  const struct {
    const char* script;
    int outcome;
    std::vector<std::u16string> refused;
  } cases[] = {{"1 result 6\n1 result 0\n3 result 0", 0, {u""}},
               {"1 result 6", 1, {u"", u"password", u"password"}},
               {"1 result 4", 2, {}},
               {"1 result 0\n3 result 5", 3, {}},
               {"1 result 9", -1, {}},
               {"1 crash", -1, {}},
               {"1 result 0\n3 crash", -1, {}}};
  for (const auto& c : cases) {
    task.CancelDownloading();  // the program of the last one
    EXPECT_EQ(static_cast<int>(Download(c.script, true).outcome), c.outcome) << c.script;
    EXPECT_EQ(std::exchange(proxies->passwords, {}), c.refused) << c.script;
  }
  host.Get<fake::Web>().Put(SetupServer::kUrl, {.status = 404, .body = "none"});
  qon::filesystem::DeleteFile(Path());
  task.CancelDownloading();
  EXPECT_EQ(Download("").outcome, DownloadOutcome::kNotFound);
}

// Attempts to have something else run as the service.
TEST_F(ProductUpdateTaskThreads, RunsNothingButWhatWasSigned) {
  const std::string program = server.Program(), script = "#!/bin/sh\n";
  std::string changed = program;
  changed[1000] ^= 1;
  const struct {
    const char* attempt;
    std::string atServer, beforeDownload, beforeStart;  // put in the program's place
    DownloadOutcome download;
    qon::result_t start;
  } cases[] = {
      {"none", program, "", "", DownloadOutcome::kDone, qon::sOk},
      {"changed at the server", changed, "", "", DownloadOutcome::kNone, qon::eInvalidSignature},
      {"there already", program, script, "", DownloadOutcome::kDone, qon::sOk},
      {"replaced", program, "", script, DownloadOutcome::kDone, qon::eInvalidSignature},
      {"changed", program, "", changed, DownloadOutcome::kDone, qon::eInvalidSignature},
      {"cut", program, "", program.substr(0, 5000), DownloadOutcome::kDone, qon::eInvalidSignature},
      {"with holes that everybody knows", SetupServer::MakeProgram(u"16.0.1.595"), "", "",
       DownloadOutcome::kNone, qon::eInvalidSignature},
      {"of the same version", SetupServer::MakeProgram(u"16.0.1.596"), "", "",
       DownloadOutcome::kDone, qon::sOk},
      {"of no version", program, "", SetupServer::MakeProgram(u""), DownloadOutcome::kDone,
       qon::eInvalidSignature},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.attempt);
    task.CancelDownloading();
    qon::filesystem::DeleteFile(Path());
    host.Get<fake::Web>().Put(SetupServer::kUrl, {.body = c.atServer});
    if (!c.beforeDownload.empty()) Replace(c.beforeDownload);
    host.calls->Take();
    EXPECT_EQ(Download("", /*isSetupDownloaded=*/!c.beforeDownload.empty()).outcome, c.download);
    task.CancelDownloading();
    if (!c.beforeStart.empty()) Replace(c.beforeStart);
    std::uint32_t processId = 0;
    EXPECT_EQ(task.StartSetup(false, false, processId), c.start);
    EXPECT_EQ(processId != 0, c.start == qon::sOk);
    if (processId != 0) AwaitEnd(processId);
    // A program that was refused does not stay.
    EXPECT_EQ(qon::filesystem::CheckExists(Path()), c.start == qon::sOk ? qon::sOk : qon::sFalse);
  }
}

// What has waited for a thread runs as its pool stops.
TEST_F(ProductUpdateTaskThreads, BeginsNoDownloadOnceItHasStopped) {
  struct Pool final : qon::Object<qon::IFrameworkThreadPool> {
    qon::result_t Submit(qon::ITask*, std::uint32_t) override { return qon::sOk; }
    qon::result_t Stop() override { return qon::sOk; }
  };
  struct Pools final : qon::Object<qon::IThreadPoolFactory> {
    qon::result_t Create(const qon::ThreadPoolOptions&, const char*,
                         qon::IFrameworkThreadPool** out) override {
      return *out = qon::MakeObject<Pool>().Detach(), qon::sOk;
    }
  };
  host.Register<qon::IThreadPoolFactory>(qon::MakeObject<Pools>());
  {
    ProductUpdateTask busy(host.Locator(), host.tracer);
    const auto onFinished = [](DownloadOutcome, const SetupInfo&) {};
    EXPECT_EQ(busy.StartDownload(SetupServer::kUrl, false, {[] {}, onFinished}), qon::sOk);
    busy.Stop();
  }
  EXPECT_THAT(host.Get<fake::Web>().TakeRequests(), IsEmpty());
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

// What is no part of the program never counts as its beginning, wherever the connection breaks.
TEST_F(ProductUpdateTaskThreads, TakesTheProgramInPiecesFromARealServer) {
  using Server = fake::HttpServer;
  host.Register(qon::IDefaultHttpClientFactory::iid,
                qon::CreateHttpClientFactory(host.Locator()).Get());
  const std::string& program = server.Program();
  std::mutex lock;
  std::vector<std::string> ranges;
  const Server site([&](const Server::Request& request) {
    std::scoped_lock guard(lock);
    const auto range = request.headers.find("range");
    ranges.push_back(range == request.headers.end() ? "" : range->second);
    if (ranges.size() == 1) return Server::AnswerInPart(500, "Come back later");
    if (ranges.size() == 2) return Server::AnswerInPart(200, program.substr(0, 1000));
    if (ranges.size() == 3) return Server::AnswerInPart(503, "Come back later");
    if (ranges.size() == 4) return Server::AnswerInPart(200, program.substr(0, 500));
    return Server::Answer(206, program.substr(500), "Content-Range: bytes 500-9999/10000\r\n");
  });
  for (const auto outcome :
       {DownloadOutcome::kFailed, DownloadOutcome::kFailed, DownloadOutcome::kFailed,
        DownloadOutcome::kFailed, DownloadOutcome::kDone}) {
    StartDownload(false, qon::FromUtf8(site.Url()));
    EXPECT_EQ(Await().outcome, outcome);
  }
  EXPECT_THAT(ranges, ElementsAre("", "", "bytes=1000-", "bytes=1000-", "bytes=500-"));
  EXPECT_TRUE(windows::ReadWholeFile(Path()) == program);
}

TEST_F(ProductUpdateTaskThreads, KeepsItsFolderToItself) {
  using namespace windows;
  const AccessEntry others{*ConvertStringSidToSid(kEveryone), GENERIC_ALL,
                           OBJECT_INHERIT_ACE | CONTAINER_INHERIT_ACE};
  const std::u16string folder = GetSetupFolder(host.Locator()), planted = folder + u"\\version.dll";
  drives.MakeFolder(qon::filesystem::GetParentPath(folder));
  SetFileAccessList(qon::filesystem::GetParentPath(folder), {others});
  Download("");
  drives.Write(planted, "");
  Download("");
  EXPECT_EQ(qon::filesystem::CheckExists(planted), qon::sOk) << "nobody else can have put it there";

  AccessList list;
  GetFileAccessList(Path(), list);
  std::uint32_t forUsers = 0;
  const Sid users = *ConvertStringSidToSid(kUsers);
  for (const AccessEntry& entry : list) forUsers |= entry.user == users ? entry.mask : 0;
  EXPECT_EQ(forUsers, GENERIC_READ | GENERIC_EXECUTE) << "to read agreements and to install";

  // Whatever stands in its place: a folder of others, a link to one, or a file.
  const auto loosen = [&] {
    GetFileAccessList(folder, list);
    list.push_back(others);
    SetFileAccessList(folder, list, true);
  };
  const auto moveAway = [&] {
    ASSERT_TRUE(MoveFile(folder, u"C:\\mine"));
    drives.Link(folder, u"C:\\mine");
  };
  const auto putFile = [&] {
    qon::filesystem::RemoveAll(folder);
    drives.Write(folder, "");
  };
  for (const std::function<void()>& attack :
       {std::function<void()>(loosen), std::function<void()>(moveAway),
        std::function<void()>(putFile)}) {
    task.CancelDownloading();
    attack();
    std::uint32_t processId = 0;
    EXPECT_EQ(task.StartSetup(false, false, processId), qon::eInvalidSignature);
    host.Get<fake::Web>().TakeRequests();
    EXPECT_EQ(Download("", /*isSetupDownloaded=*/true).outcome, DownloadOutcome::kDone);
    EXPECT_THAT(host.Get<fake::Web>().TakeRequests(), SizeIs(1)) << "all is fetched again";
    EXPECT_EQ(qon::filesystem::CheckExists(planted), qon::sFalse);
    EXPECT_EQ(qon::filesystem::CheckIsDirectory(folder), qon::sOk);
    drives.Write(planted, "");
  }
  for (const std::u16string_view file :
       {u"version.dll", u"oxr_7D65C94A-2E46-4ABA-A075-8DB61D2FD6CD.exe"}) {
    EXPECT_EQ(qon::filesystem::CheckExists(qon::filesystem::Join(u"C:\\mine", file)), qon::sOk);
  }

  // One that cannot be removed.
  loosen();
  File held;
  ASSERT_TRUE(held.Open(planted, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING));
  task.CancelDownloading();
  EXPECT_EQ(Download("").outcome, DownloadOutcome::kNone);
  EXPECT_THAT(host.Get<fake::Web>().TakeRequests(), IsEmpty());
}

// What a service makes belongs to administrators there, and generic rights come back as what they
// mean.
TEST_F(ProductUpdateTaskThreads, KnowsItsFolderAsWindowsKeepsIt) {
  using namespace windows;
  Download("");
  task.CancelDownloading();
  const std::u16string folder = GetSetupFolder(host.Locator());
  constexpr std::uint8_t kAllBelow = OBJECT_INHERIT_ACE | CONTAINER_INHERIT_ACE;
  SetFileOwner(folder, *ConvertStringSidToSid(kAdministrators));
  SetFileAccessList(folder,
                    {{*ConvertStringSidToSid(kLocalSystem), 0x1F01FF, kAllBelow},
                     {*ConvertStringSidToSid(kEveryone), 0x1200A9, kAllBelow}},
                    /*isProtected=*/true);
  host.Get<fake::Web>().TakeRequests();
  EXPECT_EQ(Download("", /*isSetupDownloaded=*/true).outcome, DownloadOutcome::kDone);
  EXPECT_THAT(host.Get<fake::Web>().TakeRequests(), IsEmpty());
  AwaitEnd(StartSetup("install result 0"));
}

// Tries at each step of the service's to put a library where a program will start.
struct LibraryOfAUser final : fake::CallLog {
  void Add(std::string) override {
    if (isTrying.exchange(true)) return;
    windows::ImpersonateLoggedOnUser({*windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1001")});
    if (file.Open(path, windows::GENERIC_WRITE, 0, windows::CREATE_NEW)) isPlanted = true;
    windows::RevertToSelf();
    isTrying = false;
  }
  std::u16string path;
  windows::File file;
  std::atomic<bool> isTrying{false}, isPlanted{false};
};

TEST_F(ProductUpdateTaskThreads, StartsNothingBesideALibraryOfAUser) {
  using namespace windows;
  const std::u16string folder = GetSetupFolder(host.Locator()),
                       above(qon::filesystem::GetParentPath(folder));
  drives.MakeFolder(above);
  SetFileAccessList(above,
                    {{*ConvertStringSidToSid(kUsers), GENERIC_WRITE, CONTAINER_INHERIT_ACE}});
  const auto user = std::make_shared<LibraryOfAUser>();
  user->path = folder + u"\\version.dll";
  machine->calls = user;
  EXPECT_EQ(Download("").outcome, DownloadOutcome::kDone);
  EXPECT_FALSE(user->isPlanted);
}

// Somebody reads the keys, or the program itself, without sharing them.
TEST_F(ProductUpdateTaskThreads, KeepsAProgramThatCannotBeCheckedNow) {
  Download("");
  task.CancelDownloading();
  host.Get<fake::Web>().TakeRequests();
  std::u16string keys;
  host.environment->Expand(u"%ProductRoot%\\oper.pbv", keys);
  std::uint32_t processId = 0;
  for (const std::u16string& file : {keys, Path()}) {
    windows::File reader;
    ASSERT_TRUE(reader.Open(file, windows::GENERIC_READ, 0, windows::OPEN_EXISTING));
    EXPECT_EQ(task.StartSetup(false, false, processId), qon::eNotReady);
    EXPECT_EQ(Download("", /*isSetupDownloaded=*/true).outcome, DownloadOutcome::kNone);
  }
  EXPECT_EQ(Download("", /*isSetupDownloaded=*/true).outcome, DownloadOutcome::kDone);
  EXPECT_EQ(task.StartSetup(false, false, processId), qon::sOk);
  EXPECT_THAT(host.Get<fake::Web>().TakeRequests(), IsEmpty());
  AwaitEnd(processId);
}

TEST_F(ProductUpdateTaskThreads, RefusesAProgramThatIsTooLarge) {
  const std::u16string path = u"C:\\setup.exe";
  FileDownloader downloader(host.Locator(), host.tracer, server.Program().size() - 1);
  const auto download = [&] {
    return downloader.Download(SetupServer::kUrl, path, [] { return true; });
  };
  EXPECT_EQ(download(), DownloadOutcome::kFailed);
  EXPECT_EQ(qon::filesystem::CheckExists(path), qon::sFalse);
  drives.Write(path, server.Program().substr(0, 1000));
  host.Get<fake::Web>().Put(SetupServer::kUrl, {.status = 206, .body = server.Program()});
  EXPECT_EQ(download(), DownloadOutcome::kFailed);
  EXPECT_EQ(qon::filesystem::CheckExists(path), qon::sFalse);

  // Nor does one, or the page of an error, go on for ever.
  host.Register(qon::IDefaultHttpClientFactory::iid,
                qon::CreateHttpClientFactory(host.Locator()).Get());
  for (const int status : {200, 404}) {
    const fake::HttpServer site([&](const fake::HttpServer::Request&) {
      return fake::HttpServer::Answer(status, std::string(1 << 20, 'a'));
    });
    FileDownloader client(host.Locator(), host.tracer, /*maximumSize=*/1000);
    EXPECT_EQ(client.Download(qon::FromUtf8(site.Url()), path, [] { return true; }),
              DownloadOutcome::kFailed);
    EXPECT_EQ(qon::filesystem::CheckExists(path), qon::sFalse);
  }
}

// Refuses to wait, and goes on with what it has begun.
struct ImpatientClient final
    : qon::Object<qon::IDefaultHttpClientFactory, qon::IHttpClient, qon::IHttpRequest> {
  qon::result_t CreateClient(qon::IHttpClient** client) override {
    *client = qon::objptr_t<qon::IHttpClient>(this).Detach();
    return qon::sOk;
  }
  qon::result_t RequestAsync(const std::u16string&, const qon::HttpRequestParams&, qon::HttpMethod,
                             qon::IStream*, qon::IStream* responseBody, qon::IHttpRequestCallback*,
                             qon::IHttpRequest** request) override {
    body = qon::objptr_t<qon::IStream>(responseBody);
    *request = qon::objptr_t<qon::IHttpRequest>(this).Detach();
    return qon::sOk;
  }
  qon::result_t Wait() override { return qon::eUnexpected; }
  qon::objptr_t<qon::IStream> body;
};

TEST_F(ProductUpdateTaskThreads, TakesNothingAfterTheEndOfADownload) {
  const auto client = qon::MakeObject<ImpatientClient>();
  host.Register(qon::IDefaultHttpClientFactory::iid,
                static_cast<qon::IDefaultHttpClientFactory*>(client.Get()));
  FileDownloader(host.Locator(), host.tracer, /*maximumSize=*/1000)
      .Download(SetupServer::kUrl, u"C:\\setup.exe", [] { return true; });
  EXPECT_LT(client->body->Write("late", 4, nullptr), 0);
  EXPECT_EQ(qon::filesystem::CheckExists(u"C:\\setup.exe"), qon::sFalse);
}

TEST_F(ProductUpdateTaskThreads, StartsNoProgramThatIsTooLarge) {
  Download("");
  task.CancelDownloading();
  Replace("");
  std::filesystem::resize_file(windows::NativePath(Path()), kMaximumSetupSize + 1);
  std::uint32_t processId = 0;
  EXPECT_EQ(task.StartSetup(false, false, processId), qon::eInvalidSignature);
  EXPECT_EQ(qon::filesystem::CheckExists(Path()), qon::sFalse);
}

TEST_F(ProductUpdateTaskThreads, KeepsNobodyWaitingForTheCheckOfAProgram) {
  Download("");
  task.CancelDownloading();
  const auto slow = SlowFiles::PutInto(host);
  StartDownload(/*isSetupDownloaded=*/true);
  slow->reads.acquire();
  task.CancelDownloading();
  slow->TakeOutOf(host);
  slow->goOn.release();  // for one read: no other one follows
  EXPECT_EQ(Download("", /*isSetupDownloaded=*/true).outcome, DownloadOutcome::kDone);
  EXPECT_FALSE(slow->reads.try_acquire());
}

TEST_F(ProductUpdateTaskThreads, ForgetsACancelledDownload) {
  host.Get<fake::Web>().Put(SetupServer::kUrl, {.body = server.Program(), .isHeld = true});
  StartDownload(false);
  while (host.Get<fake::Web>().TakeRequests().empty()) std::this_thread::yield();
  task.CancelDownloading();
  host.Get<fake::Web>().Put(SetupServer::kUrl, {.body = server.Program()});
  EXPECT_EQ(Download("").outcome, DownloadOutcome::kDone);

  // Nor does it wait for a user who is asked meanwhile.
  const auto proxies = qon::MakeObject<Proxies>();
  proxies->isUserThere = false;
  host.Register<qon::IAsyncProxyCredentialsProvider>(proxies);
  server.SetScript("1 result 6");
  task.CancelDownloading();
  StartDownload(true);
  proxies->asked.acquire();
  task.CancelDownloading();
  EXPECT_EQ(Download("", true).outcome, DownloadOutcome::kDone);

  server.SetScript("1 hang");
  task.CancelDownloading();
  StartDownload(true);
  task.Stop();
  EXPECT_EQ(StartDownload(true), qon::sFalse);
  std::uint32_t processId = 0;
  EXPECT_EQ(task.StartSetup(false, false, processId), qon::sFalse);
}

TEST_F(ProductUpdateTaskThreads, EndsADownloadWhoseClientThrows) {
  host.Get<fake::Web>().Put(SetupServer::kUrl,
                            {.body = server.Program(), .isHeld = true, .throwsAtCancel = true});
  StartDownload(false);
  while (host.Get<fake::Web>().TakeRequests().empty()) std::this_thread::yield();
  task.Stop();
}

TEST_F(ProductUpdateTaskThreads, LetsTheInstallationReplaceDrivers) {
  Download("");
  host.calls->Take();
  AwaitEnd(StartSetup("install driver"));
  EXPECT_THAT(host.calls->Take(), ElementsAre(HasSubstr("SetProcessesProtection"),
                                              HasSubstr("RegisterInvisibleProcess"), "Pause"));
  AwaitEnd(StartSetup("install crash"));

  // Also when the product ends first, and its self-defence with it.
  const std::uint32_t processId = StartSetup("install driver");
  task.Stop();
  AwaitEnd(processId);
}

}  // namespace
}  // namespace bl::product_update
