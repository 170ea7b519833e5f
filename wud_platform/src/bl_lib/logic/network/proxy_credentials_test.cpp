// Questions for the credentials of a proxy: who is asked, how often, and who gets the answer.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <sstream>

#include "platform/qon/curl_client.h"
#include "platform/testing/accounts.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/http_server.h"
#include "wud_platform/src/bl_lib/logic/network/testing/proxy_test_host.h"

namespace bl {
namespace {

using fake::EncryptedPassword;
using ::testing::Each;

// How a request ended: the password, or the code.
struct Outcome {
  result_t result;
  std::u16string password;
  friend bool operator==(const Outcome&, const Outcome&) = default;
};

// Stands for a client. It keeps the outcome for Wait() and can run a step of the test from within
// the callback.
struct Callback final : qon::Object<qon::IProxyCredentialsCallback> {
  using Completion = std::function<void(const Outcome&)>;
  explicit Callback(Completion completion = [](const Outcome&) {}) : complete(completion) {}
  result_t Success(const Proxy& proxy) override {
    return End({qon::sOk, proxy.credentials.password});
  }
  result_t Error(result_t code) override { return End({code, u""}); }
  result_t End(const Outcome& outcome) {
    // Runs before the outcome is published, so whoever wakes in Wait() knows that this step is
    // done. If it throws, the outcome is never set, and waiting for it would not end.
    complete(outcome);
    return ended.set_value(outcome), qon::sOk;
  }
  const Completion complete;
  std::promise<Outcome> ended;  // throws when it is set twice
};

// The second one has no address and port 0, like a request that does not say which proxy it means.
const ProxyServer kServer{u"proxy", 3128}, kNamesNone;

class ProxyCredentialsThreads : public ::testing::Test, protected ProxyTestHost {
 protected:
  // Whoever asks the user still uses what is below.
  ~ProxyCredentialsThreads() {
    // Ends an open question first; otherwise the wait for the tasks could last as long as the user
    // hesitates.
    core.Signals().OnAnnounceStop();
    core.WaitForTasks();
  }

  // An empty password stands for a first request, without a name; any other says that the proxy
  // has refused it for "user".
  Outcome Request(std::u16string refusedPassword = u"", ProxyServer server = kServer) {
    Proxy proxy{server.address,
                server.port,
                {.userName = refusedPassword.empty() ? u"" : u"user", .password = refusedPassword}};
    const result_t result = provider->RequestCredentials(proxy);
    // Lets the asking thread end, so the next step finds neither an open question nor a count that
    // still changes.
    core.WaitForTasks();
    return {result, result == qon::sOk ? proxy.credentials.password : u""};
  }
  qon::objptr_t<Callback> RequestAsync(
      qon::objptr_t<Callback> callback = qon::MakeObject<Callback>(),
      qon::IProxyRequestCanceler** canceler = nullptr, ProxyServer server = kServer) {
    const Proxy proxy{server.address, server.port};
    // Success means only that the request was accepted. How it ended is told by the callback.
    EXPECT_EQ(provider->RequestProxyCredentialsAsync(0, proxy, callback.Get(), canceler), qon::sOk);
    return callback;
  }
  static Outcome Wait(const qon::objptr_t<Callback>& callback) {
    // A promise gives out its future once, so each callback can be waited for only once.
    return callback->ended.get_future().get();
  }
  // They name the server and hold a password for it.
  static ProxySettings NameServer() {
    return {.useIEProxySettings = false,
            .host = kServer.address,
            .port = kServer.port,
            .userName = u"user",
            .password = EncryptedPassword(u"stored"),
            .useAuthentication = true};
  }
  // The user looks at the question until he is told to answer, or it is taken back.
  void HoldQuestion() {
    user->answer = [this](qon::anyptr_t& given) {
      // Tells the test that the question is open. Tests acquire this before they go on, so that
      // what follows really happens during the question; each release of the other semaphore lets
      // one answer through.
      asked.release();
      answers.acquire();
      given = qon::anyptr_t(CredentialsAnswer{u"user", EncryptedPassword(u"secret")});
      return qon::sOk;
    };
  }
  bool IsTraced(const char* text) { return core.tracer->Text().find(text) != std::string::npos; }

  fake::StoppedClock clock;
  std::counting_semaphore<> asked{0}, answers{0};
};

// Four requests share one question: a synchronous one, a plain callback, one that throws and one
// that is cancelled. Neither of the last two may cost the others their answer.
TEST_F(ProxyCredentialsThreads, OneAnswerServesAllWhoWait) {
  HoldQuestion();
  auto first = std::async(std::launch::async, [this] { return Request(); });
  asked.acquire();
  const auto second = RequestAsync();
  const auto failing = RequestAsync(qon::MakeObject<Callback>([](const Outcome&) { throw 1; }));
  qon::objptr_t<qon::IProxyRequestCanceler> canceler;
  const auto cancelled = RequestAsync(qon::MakeObject<Callback>(), canceler.Ref());
  canceler->Cancel();
  // Comes while the question is still open, so a cancelled request need not wait for the user.
  EXPECT_EQ(Wait(cancelled), (Outcome{qon::eCancelled}));
  // The open question holds the prompt lock, which makes the reset give up instead of waiting.
  EXPECT_EQ(provider->ResetPromptTimeout(), qon::sFalse);
  answers.release();
  EXPECT_EQ(Wait(second), (Outcome{qon::sOk, u"secret"}));
  EXPECT_EQ(first.get(), (Outcome{qon::sOk, u"secret"}));
  // Cancelling a request that has long ended does no harm; the promise would throw if its callback
  // were called twice.
  EXPECT_EQ(canceler->Cancel(), qon::sOk);
  EXPECT_EQ(user->questions, 1);
  EXPECT_TRUE(IsTraced("Exception is thrown in complete success callback, index = "));
}

TEST_F(ProxyCredentialsThreads, TheSettingsAnswerUntilTheProxyRefusesThem) {
  const ProxySettings settings{
      .userName = u"user", .password = EncryptedPassword(u"stored"), .useAuthentication = true};
  // These settings name no server, yet they answer requests for a particular one.
  provider->SetProxySettings(&settings);
  EXPECT_EQ(Request(), (Outcome{qon::sOk, u"stored"}));
  // What was refused differs from what is stored, so the stored password is still worth a try.
  EXPECT_EQ(Request(u"older"), (Outcome{qon::sOk, u"stored"}));
  EXPECT_EQ(Wait(RequestAsync()), (Outcome{qon::sOk, u"stored"}));
  EXPECT_EQ(user->questions, 0);
  user->Give(u"user", EncryptedPassword(u"new"));
  // Now the stored password itself was refused, and only the user can help.
  EXPECT_EQ(Request(u"stored"), (Outcome{qon::sOk, u"new"}));
  // The answer has taken the place of the stored password. It differs from the refused one, so the
  // count stays at one.
  EXPECT_EQ(Request(u"stored"), (Outcome{qon::sOk, u"new"}));
  EXPECT_EQ(user->questions, 1);
}

// In a foreign network anybody may ask for a password.
TEST_F(ProxyCredentialsThreads, AnAnswerIsForTheServerThatHasAsked) {
  // One differs from the usual server by name and one only by port; both count as servers of their
  // own.
  const ProxyServer other{u"foreign", 3128}, otherPort{u"proxy", 8080};
  HoldQuestion();
  const auto first = RequestAsync();
  asked.acquire();
  // Waits in the queue behind the first question, whose answer must not reach it.
  const auto waiting = RequestAsync(qon::MakeObject<Callback>(), nullptr, other);
  answers.release();
  EXPECT_EQ(Wait(first), (Outcome{qon::sOk, u"secret"}));
  // The second question is open now, which the same thread asks after it has served the first
  // server.
  asked.acquire();
  // The first server is answered from what is known, although the user is still busy with a
  // question for another.
  EXPECT_EQ(Wait(RequestAsync()), (Outcome{qon::sOk, u"secret"}));
  answers.release();
  EXPECT_EQ(Wait(waiting), (Outcome{qon::sOk, u"secret"}));
  EXPECT_EQ(user->questions, 2);

  for (const ProxyServer& server : {kServer, other, otherPort}) {
    user->Give(u"user", EncryptedPassword(u"new"));
    // Two servers keep their "secret" and do not see the "new" that the user would give now. Only
    // the unknown port leads to a question.
    EXPECT_EQ(Request(u"", server).password, server == otherPort ? u"new" : u"secret");
  }
}

TEST_F(ProxyCredentialsThreads, TheSettingsOfOneProxyAnswerNoOther) {
  const ProxySettings settings = NameServer();
  provider->SetProxySettings(&settings);
  EXPECT_EQ(Request(), (Outcome{qon::sOk, u"stored"}));
  // A request that names no server gets the settings' credentials too.
  EXPECT_EQ(Request(u"", kNamesNone), (Outcome{qon::sOk, u"stored"}));
  // Host names are compared without regard to case.
  EXPECT_EQ(Request(u"", {u"PROXY", 3128}), (Outcome{qon::sOk, u"stored"}));
  // The foreign server must not get the stored password. The user is asked instead, and as no
  // answer has been prepared, the request ends as cancelled.
  EXPECT_EQ(Request(u"", {u"foreign", 3128}), (Outcome{qon::eCancelled}));
  EXPECT_EQ(user->questions, 1);
}

TEST_F(ProxyCredentialsThreads, AnAnswerOutlivesSettingsThatKeepTheirCredentials) {
  ProxySettings settings = NameServer();
  provider->SetProxySettings(&settings);
  user->Give(u"user", EncryptedPassword(u"new"));
  EXPECT_EQ(Request(u"stored"), (Outcome{qon::sOk, u"new"}));
  // Changes other fields while name and password stay the same: the user's newer answer must not
  // give way to the older stored password.
  for (const bool useSystem : {false, true}) {
    settings.useIEProxySettings = useSystem;
    settings.bypassLocalAddresses = !settings.bypassLocalAddresses;
    provider->SetProxySettings(&settings);
    EXPECT_EQ(Request(), (Outcome{qon::sOk, u"new"}));
  }
  // A changed password is a new decision and replaces the answer.
  settings.password = EncryptedPassword(u"newest");
  provider->SetProxySettings(&settings);
  EXPECT_EQ(Request(), (Outcome{qon::sOk, u"newest"}));
}

// Whoever names no server may mean any that the system names.
TEST_F(ProxyCredentialsThreads, AnAnswerForNobodyInParticularIsNotKept) {
  const ProxySettings settings{
      .userName = u"user", .password = EncryptedPassword(u"stored"), .useAuthentication = true};
  provider->SetProxySettings(&settings);
  user->Give(u"user", EncryptedPassword(u"secret"));
  // Each round first gets the stored password and then refuses it. Had the first answer been kept,
  // the second round would begin with "secret". As "secret" is not among what was refused, five
  // equal answers are no nuisance either.
  for (int i = 1; i <= 5; ++i) {
    EXPECT_EQ(Request(u"", kNamesNone), (Outcome{qon::sOk, u"stored"}));
    EXPECT_EQ(user->questions, i - 1);
    EXPECT_EQ(Request(u"stored", kNamesNone), (Outcome{qon::sOk, u"secret"}));
    EXPECT_EQ(user->questions, i);
  }
  // The answers have not leaked to a server that has a name.
  EXPECT_EQ(Request(), (Outcome{qon::sOk, u"stored"}));
}

TEST_F(ProxyCredentialsThreads, CancelledQuestionsComeBackAfterLongerAndLongerPauses) {
  int questions = 0;
  const auto isAskedAfter = [&](std::uint64_t milliseconds) {
    clock.Advance(milliseconds);
    EXPECT_EQ(Request(), (Outcome{qon::eCancelled}));
    // Compares the count before this request with the present one and remembers the present one
    // for the next call.
    return std::exchange(questions, user->questions) != user->questions;
  };
  EXPECT_TRUE(isAskedAfter(0));
  // Every question here is cancelled and so begins the next pause. One millisecond before its end
  // nothing is asked, at its end it is. The fourth value is the limit, as three times 27000 would
  // exceed it.
  for (const std::uint64_t pause : {3'000, 9'000, 27'000, 30'000, 30'000}) {
    EXPECT_FALSE(isAskedAfter(pause - 1)) << pause;
    EXPECT_TRUE(isAskedAfter(1)) << pause;
  }
  EXPECT_TRUE(IsTraced("Proxy credentials request is canceled due to prompt timeout"));
  EXPECT_EQ(provider->ResetPromptTimeout(), qon::sOk);
  EXPECT_TRUE(isAskedAfter(0));
  // After the reset the first pause is short again: 3000 suffices, where 30000 was needed before.
  EXPECT_TRUE(isAskedAfter(3'000));
  const ProxySettings settings{.host = u"other"};
  // The last cancel has begun a pause of 9000. Settings for another proxy end it at once.
  provider->SetProxySettings(&settings);
  EXPECT_TRUE(isAskedAfter(0));
}

TEST_F(ProxyCredentialsThreads, WhoGivesTheSameWrongAnswerThreeTimesIsLeftAlone) {
  std::u16string last;
  // Each answer is refused by the next request. The fourth, "a", repeats a refused one and gets
  // the count 1, the fifth does the same for "b", and the sixth brings "a" to 2. "c" is given once
  // and does not count.
  for (const char16_t* password : {u"a", u"b", u"c", u"a", u"b", u"a"}) {
    user->Give(u"user", EncryptedPassword(password));
    EXPECT_EQ(Request(last), (Outcome{qon::sOk, password}));
    last = password;
  }
  const int questions = user->questions;
  // Rules out the pause as the reason for the refusal that follows.
  provider->ResetPromptTimeout();
  EXPECT_EQ(Request(last), (Outcome{qon::eCancelled}));
  EXPECT_EQ(user->questions, questions);
  EXPECT_TRUE(IsTraced("Proxy credentials request is canceled as annoying"));

  // Another server is asked for as usual, and its question drops the counts of the first.
  EXPECT_EQ(Request(u"", {u"another", 80}), (Outcome{qon::sOk, last}));
  // The first server therefore starts from nothing, and even the same wrong answer is accepted
  // again.
  EXPECT_EQ(Request(last), (Outcome{qon::sOk, last}));
}

// A proxy may refuse for a while what it takes before and after.
TEST_F(ProxyCredentialsThreads, TheRightAnswerIsNoNuisance) {
  user->Give(u"user", EncryptedPassword(u"secret"));
  const Proxy proxy{kServer.address, kServer.port, {u"user", u"secret"}};
  // Without the report of success the second round would bring the count of "secret" to 2, and the
  // third would be turned away. The report clears the counts in each round.
  for (int i = 0; i < 10; ++i) {
    EXPECT_EQ(Request(u"secret"), (Outcome{qon::sOk, u"secret"}));
    provider->StoreSucceedProxyAuth(proxy, proxy);
  }
}

TEST_F(ProxyCredentialsThreads, WhoChangesBetweenTwoProxiesIsAskedEachTime) {
  user->Give(u"user", EncryptedPassword(u"secret"));
  // The host changes every day, so yesterday's answer does not serve today. The requests name no
  // refused credentials, so the same "secret" ten times over is not counted as wrong.
  for (int day = 1; day <= 10; ++day) {
    const ProxySettings settings{.useIEProxySettings = false,
                                 .host = day % 2 ? u"office" : u"home"};
    provider->SetProxySettings(&settings);
    EXPECT_EQ(Request(u"", kNamesNone), (Outcome{qon::sOk, u"secret"}));
    EXPECT_EQ(user->questions, day);
  }
}

TEST_F(ProxyCredentialsThreads, FailuresReachWhoeverAsksAndKeepNobodyFromAskingAgain) {
  user->isThere = false;
  // With nobody to ask, the request fails at once and no pause begins, so the next step is not
  // affected.
  EXPECT_EQ(Request(), (Outcome{qon::eNotFound}));
  user->isThere = true;
  core.lifeCycle->isInstallMode = true;
  EXPECT_EQ(Request(), (Outcome{qon::eCancelled}));
  core.lifeCycle->isInstallMode = false;
  // Neither failure has reached the user.
  EXPECT_EQ(user->questions, 0);

  const ProxySettings direct{.useProxy = false};
  provider->SetProxySettings(&direct);
  // With the proxy switched off there is nothing to ask for, and sFalse comes back through the
  // error path.
  EXPECT_EQ(Request(), (Outcome{qon::sFalse}));
  const ProxySettings settings;
  provider->SetProxySettings(&settings);

  // Answers with a record of another type, which must end as an error and not be read as
  // credentials.
  user->answer = [](qon::anyptr_t& given) {
    return given = qon::anyptr_t(ProxySettings()), qon::sOk;
  };
  EXPECT_EQ(Request(), (Outcome{qon::eInvalidArgument}));
  // What cannot be decrypted must not go to the proxy.
  user->Give(u"user", u"not encrypted");
  EXPECT_EQ(Request(), (Outcome{qon::eInvalidArgument}));
  user->Give(u"user", EncryptedPassword(u"secret"));
  // None of the failures above has begun a pause: the clock stands still, and yet the user is
  // asked.
  EXPECT_EQ(Request(), (Outcome{qon::sOk, u"secret"}));
  core.Remove<qon::IPasswordCrypt>();
  // Without the service that encrypts passwords the request fails with the code of the missing
  // interface.
  EXPECT_EQ(Request(u"secret"), (Outcome{qon::eNoInterface}));
}

TEST_F(ProxyCredentialsThreads, CallbacksMayAskAgain) {
  user->Give(u"user", EncryptedPassword(u"secret"));
  const auto second = qon::MakeObject<Callback>();
  const auto first = qon::MakeObject<Callback>([&](const Outcome&) {
    const Proxy refused{kServer.address, kServer.port, {u"user", u"secret"}};
    // Asks from inside the callback and refuses the very answer that was just given. The provider
    // must hold no lock here that the new request needs.
    provider->RequestProxyCredentialsAsync(0, refused, second.Get(), nullptr);
  });
  RequestAsync(first);
  EXPECT_EQ(Wait(second), (Outcome{qon::sOk, u"secret"}));
  // The stored answer equals the refused one, so it cannot serve the second request, and a second
  // question is needed.
  EXPECT_EQ(user->questions, 2);
}

TEST_F(ProxyCredentialsThreads, NobodyWaitsForAUserWhoHasLeft) {
  HoldQuestion();
  const auto request = RequestAsync();
  asked.acquire();
  // The fake session changes its state before the event is fired, so whoever looks it up on the
  // event finds the user gone.
  machine->sessions.at(0).state = windows::WTSDisconnected;
  core.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange,
                                       qon::SessionChange::kConsoleDisconnect);
  EXPECT_EQ(Wait(request), (Outcome{qon::eCancelled}));
  // The question is also taken back from the user's side. His late answer is released only
  // afterwards and changes nothing.
  user->withdrawn.acquire();
  answers.release();
}

TEST_F(ProxyCredentialsThreads, NobodyWaitsForAProductThatStops) {
  HoldQuestion();
  // Runs on a thread of its own because a synchronous request blocks until the stop ends it.
  auto sync = std::async(std::launch::async, [this] { return Request(); });
  asked.acquire();
  const auto async = RequestAsync();
  core.Signals().OnAnnounceStop();
  EXPECT_EQ(Wait(async), (Outcome{qon::eCancelled}));
  user->withdrawn.acquire();
  answers.release();
  EXPECT_EQ(sync.get(), (Outcome{qon::eCancelled}));
  // After the stop new requests are turned down at once, with no question.
  EXPECT_EQ(Request(), (Outcome{qon::eCancelled}));
  // The refusal is the return value alone. The callback has already been used, and a second call
  // would throw in its promise.
  EXPECT_EQ(provider->RequestProxyCredentialsAsync(0, {}, async.Get(), nullptr), qon::eCancelled);
}

TEST_F(ProxyCredentialsThreads, APasswordInTheNameOfAProxyIsNotTraced) {
  // The address carries a name and a password in front of the "@", with quotes and a space inside.
  // The trace is to name just the host and port, here proxy:3128.
  const Proxy proxy{u"alice:my \"secret\"@proxy", 3128};
  provider->StoreSucceedProxyAuth(proxy, proxy);
  EXPECT_TRUE(IsTraced("to host: proxy:3128"));
}

// The product's requests on the real network, through a proxy that wants a password.
class ProxyNetworkThreads : public ProxyCredentialsThreads {
 protected:
  static constexpr int kRequests = 50;

  ProxyNetworkThreads() {
    // The HTTP client is made from the same locator and finds the provider there, so a proxy's
    // refusal leads to the provider under test.
    core.Register<qon::IAsyncProxyCredentialsProvider>(provider);
    core.Register<qon::IProxyAuthStore>(provider);
    const ProxySettings settings{
        .useIEProxySettings = false, .host = u"127.0.0.1", .port = proxy.Port()};
    provider->SetProxySettings(&settings);
    factory->CreateClient(qon::IHttpClient::iid, client.Ref());
  }

  ~ProxyNetworkThreads() {
    // Runs before the base's destructor, so the provider is no longer registered when the stop is
    // announced there.
    core.Remove<qon::IAsyncProxyCredentialsProvider>();
    core.Remove<qon::IProxyAuthStore>();
  }

  std::vector<std::future<result_t>> Send(int count) {
    std::vector<std::future<result_t>> results;
    for (int i = 0; i < count; ++i) {
      results.push_back(std::async(std::launch::async, [this] {
        qon::HttpResponse response;
        const result_t result = client->Request(u"http://updates.example/list", {},
                                                qon::HttpMethod::kGet, nullptr, nullptr, response);
        // Merges two kinds of outcome into one number: the HTTP status if there was a response,
        // otherwise the code of the failure.
        return result == qon::sOk ? response.status : result;
      }));
    }
    return results;
  }
  static std::vector<result_t> Collect(std::vector<std::future<result_t>> results) {
    std::vector<result_t> codes;
    for (auto& result : results) codes.push_back(result.get());
    return codes;
  }
  // The answer comes when all requests have met the proxy.
  void AnswerOnceAllWait(std::u16string password) {
    user->answer = [this, password](qon::anyptr_t& given) {
      while (refusals < kRequests) refusals.wait(refusals);
      given = qon::anyptr_t(CredentialsAnswer{u"Zaphod", EncryptedPassword(password)});
      // An empty password stands for a user who cancels.
      return password.empty() ? qon::eCancelled : qon::sOk;
    };
  }

  fake::DriveRoot drives;
  std::atomic<int> refusals{0};
  // Demands these credentials and answers 407 without them; with them the list is served by the
  // proxy itself, so no real server is needed.
  const fake::HttpServer::Handler guard = fake::HttpServer::Proxy(
      "Zaphod", "Beeblebrox",
      [](const fake::HttpServer::Request&) { return fake::HttpServer::Answer(200, "list"); });
  // Declared after the counter and the handler that it uses, so it is destroyed before them.
  fake::HttpServer proxy{[this](const fake::HttpServer::Request& request) {
    const std::string answer = guard(request);
    // Counts the refusals and wakes the user's answer, which waits for the last of them.
    if (answer.starts_with("HTTP/1.1 407")) ++refusals, refusals.notify_all();
    return answer;
  }};
  const qon::objptr_t<qon::IHttpClientFactory> factory =
      qon::CreateHttpClientFactory(core.Locator());
  qon::objptr_t<qon::IHttpClient> client;
};

TEST_F(ProxyNetworkThreads, FiftyRequestsLeadToOneQuestionAndShowNoPassword) {
  AnswerOnceAllWait(u"Beeblebrox");
  // A request that queues only after the answer finds it stored, so the number of questions does
  // not depend on timing.
  EXPECT_THAT(Collect(Send(kRequests)), Each(200));
  EXPECT_EQ(user->questions, 1);

  const ProxySettings settings{.useIEProxySettings = false,
                               .host = u"127.0.0.1",
                               .port = proxy.Port(),
                               .userName = u"Zaphod",
                               .password = EncryptedPassword(u"Beeblebrox"),
                               .useAuthentication = true};
  // Hands over the password in the settings as well, so the search below covers what is written
  // for them.
  provider->SetProxyInfo(&settings);
  const auto isClear = [](const std::string& text) {
    return text.find("Beeblebrox") != text.npos ||
           text.find(std::string("B\0e\0e\0b", 7)) != text.npos;
  };
  EXPECT_FALSE(isClear(core.tracer->Text()));
  // Searches each file on the fake drive, whatever its name, as the password might end up in any
  // of them.
  for (const auto& entry : std::filesystem::recursive_directory_iterator(drives.Native())) {
    std::ostringstream content;
    if (entry.is_regular_file()) content << std::ifstream(entry.path()).rdbuf();
    EXPECT_FALSE(isClear(content.str())) << entry.path();
  }
}

TEST_F(ProxyNetworkThreads, FiftyRequestsGetTheSameRefusal) {
  AnswerOnceAllWait(u"");
  // A request that comes after the cancel falls into the pause, which cannot end while the clock
  // stands still. It gets the same code without a second question.
  EXPECT_THAT(Collect(Send(kRequests)), Each(qon::eCancelled));
  EXPECT_EQ(user->questions, 1);
}

TEST_F(ProxyNetworkThreads, AWrongPasswordLeadsToAnotherQuestion) {
  user->answer = [this](qon::anyptr_t& given) {
    // The count includes the question being answered, so the first answer is wrong and later ones
    // are right.
    const char16_t* password = user->questions == 1 ? u"wrong" : u"Beeblebrox";
    return given = qon::anyptr_t(CredentialsAnswer{u"Zaphod", EncryptedPassword(password)}),
           qon::sOk;
  };
  EXPECT_THAT(Collect(Send(1)), Each(200));
  // The request reports the refused password, which equals the stored answer, and that leads to
  // the second question.
  EXPECT_EQ(user->questions, 2);
}

TEST_F(ProxyNetworkThreads, ACancelledRequestDoesNotWaitForTheUser) {
  HoldQuestion();
  qon::objptr_t<qon::IHttpRequest> request;
  client->RequestAsync(u"http://updates.example/list", {}, qon::HttpMethod::kGet, nullptr, nullptr,
                       nullptr, request.Ref());
  asked.acquire();
  request->Cancel();
  // Must return although the user has not answered yet; his answer is released only in the next
  // line.
  request->Wait();
  answers.release();
}

TEST_F(ProxyNetworkThreads, RequestsEndWhenTheProductStopsInTheMiddle) {
  HoldQuestion();
  auto requests = Send(kRequests);
  asked.acquire();
  core.Signals().OnAnnounceStop();
  // Covers both those who wait for the open question and those who meet the proxy only after the
  // stop: each gets the same code.
  EXPECT_THAT(Collect(std::move(requests)), Each(qon::eCancelled));
  answers.release();
}

}  // namespace
}  // namespace bl
