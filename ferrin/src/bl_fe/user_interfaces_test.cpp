// User interfaces that hang, die or fail in anything that the product calls there: everybody else
// goes on, and so does the product.
#include <gtest/gtest.h>

#include "event_listeners.h"
#include "ferrin/src/bl_fe/testing/machine_life.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/detections.h"
#include "platform/tessel/task_names.h"
#include "platform/testing/secure_banking.h"
#include "wud_platform/bl/interfaces/reboot_manager.h"

namespace bl {
namespace {

using Answer = std::function<qon::result_t(const std::string& operation)>;

// What the product never calls in a user interface.
template <class Listener>
constexpr bool kIsInside = std::is_same_v<Listener, IScreenSaverStateSinkListener> ||
                           std::is_same_v<Listener, IErrorReportsSenderEventsListener> ||
                           std::is_same_v<Listener, ipm::IUpdateContentTaskObserverListener>;

// The tuple pointer only carries the types and is never followed, so null will do. GetService is
// named by hand because UserInterface answers it itself, not through one of the listeners.
template <class... Listeners>
std::set<std::string> ListOperations(std::tuple<Listeners...>*) {
  std::set<std::string> all = {"GetService"};
  const auto add = [&]<class Listener>(Listener*) {
    if (kIsInside<Listener>) return;
    for (const std::string& operation : Listener::Operations()) all.insert(operation);
  };
  (add(static_cast<Listeners*>(nullptr)), ...);
  return all;
}

// Subscribes to everything, and serves whatever the product asks for.
class UserInterface final : public qon::Object<qon::IServiceLocator> {
 public:
  // One function answers for all listeners of this user interface. It gets the name of the
  // operation, as in "IAskProxyCredentials::Ask", and may return an error, block or throw.
  UserInterface(TestProduct& product, Answer answer)
      : m_product(product), m_answer(std::move(answer)) {}

  // Called anew whenever the product has been loaded, and makes fresh listeners each time.
  void Open(std::uint32_t session) {
    SubscribeAll(static_cast<EventListeners*>(nullptr));
    m_product.GetService<IUIServiceLocatorRegistrar>()->RegisterServiceLocator(session, this);
  }

  void RequestContent() {
    const auto content = m_product.GetService<ipm::IContentService>();
    for (const qon::SerialId type : {ipm::NewsItem::serid, ipm::NewsContainer::serid}) {
      const auto callback = qon::MakeObject<ipm::IContentRequestCallbackListener>(m_answer);
      content->GetContentAsync(type, nullptr, callback.Get());
    }
  }

  // The answer comes first: only where it is a success is there an object to hand out, and
  // QueryInterface then decides whether it has the interface asked for.
  qon::result_t GetService(qon::InterfaceId id, qon::ClassId, void** out) override {
    const qon::result_t answer = m_answer("GetService");
    return answer == qon::sOk
               ? qon::MakeObject<IAskProxyCredentialsListener>(m_answer)->QueryInterface(id, out)
               : answer;
  }

 private:
  // Makes one listener for each type in the tuple. Nothing is kept here, so the listeners live on
  // only through whoever they subscribe to.
  template <class... Listeners>
  void SubscribeAll(std::tuple<Listeners...>*) {
    (Subscribe(*qon::MakeObject<Listeners>(m_answer)), ...);
  }
  template <class Listener>
  void Subscribe(Listener& listener) {
    // A listener whose subscription is void has no source to go to and is left out.
    if constexpr (!std::is_void_v<typename Listener::Subscription>) {
      const auto source = m_product.GetService<typename Listener::Subscription>();
      EXPECT_EQ(source->Subscribe(&listener), qon::sOk);
    }
  }
  // Chosen before the template above, because content is subscribed to by type and in two ways:
  // for a single item and for an array, each with its own listener.
  void Subscribe(ipm::IContentUpdatesSubscriberListener& listener) {
    const auto content = m_product.GetService<ipm::IContentService>();
    content->SubscribeToContentUpdates(ipm::VerCheck::serid, nullptr, &listener);
    const auto another = qon::MakeObject<ipm::IContentUpdatesSubscriberListener>(m_answer);
    content->SubscribeToContentArrayUpdates(ipm::NewsItem::serid, nullptr, another.Get());
  }
  void Subscribe(ipm::IContentRequestCallbackListener&) {}  // see RequestContent
  // Nothing to subscribe to: the product gets this one through GetService.
  void Subscribe(IAskProxyCredentialsListener&) {}

  TestProduct& m_product;
  const Answer m_answer;
};

// May be called once in the life of a SharedMachine, because the promises there that order the
// question and its withdrawal can be fulfilled only once.
void AskForPassword(TestProduct& product) {
  const ProxySettings settings{.useIEProxySettings = false, .host = u"proxy", .port = 3128};
  product.GetService<IProxySettings>()->SetProxySettings(&settings);
  qon::Proxy proxy{.address = u"proxy", .port = 3128};
  const auto provider = product.GetService<qon::IProxyCredentialsProvider>();
  EXPECT_EQ(provider->RequestProxyCredentials(0, proxy), qon::sOk);
}

// Some days in which the product has something to tell of each kind.
void LetAllHappen(MachineLife& life, const std::vector<qon::objptr_t<UserInterface>>& all) {
  TestProduct& product = life.product;
  // The agreement has to be on the drive before the script that names it is run.
  product.drives.Write(u"C:\\new.txt", "Agreement");
  life.setupServer.SetScript(
      "1 agreement 1 en C:\\new.txt, result 0\n3 result 0\ninstall driver, succeed\n");
  product.drives.Write(u"C:\\old.txt", "Older agreement");
  product.Get<fake::BankConfigurations>().Set(
      {{.id = {1}, .localizationId = u"en", .agreementFile = u"C:\\old.txt"}});
  life.Start();
  life.LiveADay();
  EXPECT_EQ(product.tasks.State("File_Monitoring"), tessel::kTaskRunning);
  EXPECT_EQ(life.CountReportedUpdates(12), 12);
  AskForPassword(product);
  life.Enter({.hasUntreatedThreat = true});
  life.FindWorm();
  life.Enter({.hasNews = true, .hasNewVersion = true});
  product.tasks.StartTask(tessel::profile::kQuickScan);
  product.tasks.StartTask(tessel::profile::kActiveDisinfection);
  product.tessel.Send(tessel::kEngineClass, tessel::kEngineStarted);
  product.tessel.Send(tessel::kPhishingClass, 0, tessel::cAPhishExPhishingDetect());
  product.tessel.Send(tessel::kLatePhishingClass, tessel::kLatePhishingDetected,
                      tessel::cAntiPhishingLateAskAction());
  product.GetService<IUiStatistics>()->ClickEvent("button");
  product.GetService<ipm::IIpmPreferencesByUser>()->SetUserSettings(product.UserSid(), false);
  product.GetService<IPasswordHandler>()->UpdatePasswordSettings({{}, true, u"password"});
  tessel::HttpScanTaskSettings web;
  web.antiPhishing.isAntiPhishingOn = 0;
  product.tasks.SetProfileInfo(tessel::task_type::kHttpScan, web);
  tessel::OrvikTaskSettings banking;
  banking.isAntiPhishingOn = 0;
  product.tasks.SetProfileInfo(tessel::task_type::kSecureBanking, banking);
  life.Wait(3600'000);
  // Content arrives only on request, so the callbacks would hear nothing without this.
  for (const auto& ui : all) ui->RequestContent();
  life.LeaveDump();
  product.GetService<IErrorReporting>()->ScheduleNewDumpsCheck();
  product.Core().GetService<IRebootManager>()->SetServiceRestartTime(qon::GetCurrentUtcTime());
  life.Wait(60'000);
  // The days after the crash belong to a new life of the product, in which the user interfaces
  // have to be told things again.
  life.Crash();
  life.LiveADay();
  life.LiveADay();
  product.GetService<IProductUpdate>()->HandleGuiCommand(
      ProductUpdateCommand::kUpdateFromNewVersionScreen);
  life.LiveADay();
  fake::UserInterface closed(windows::GetCurrentProcessId());
  product.tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceDisconnected, &closed);
  product.WaitForTasks();
}

// A machine with several users. Two of them are well: one is there and answers questions, the other
// is not.
class SharedMachine {
 public:
  // The user interfaces open when the product has loaded, so all of them must have been added
  // before Live starts it.
  SharedMachine() {
    life.onLoaded = [this] { OpenUserInterfaces(); };
  }
  // The order matters. The product is unloaded while the others still hang, which shows that it
  // does not wait for them. Then they are let go, and the last wait keeps their threads from using
  // members that are about to be destroyed.
  ~SharedMachine() {
    life.product.Unload();
    m_frost.set_value();
    life.product.WaitForTasks();
  }

  // The place in the list decides the session: the first user gets session 1.
  void Add(Answer answer) {
    m_users.push_back(qon::MakeObject<UserInterface>(life.product, std::move(answer)));
  }
  // Until the product has gone. In all else it fails, so that it answers no questions.
  void AddOneThatHangsIn(std::function<bool(const std::string&)> isConcerned) {
    Add([this, isConcerned](const std::string& operation) {
      if (isConcerned(operation)) life.product.Hang(m_thaw);
      // GetService succeeds even here, or the product would never reach the question about the
      // proxy password in this user interface.
      return operation == "GetService" ? qon::sOk : qon::eAccessDenied;
    });
  }

  // Those that the host puts to the user at the console.
  void LeaveQuestionsOpen() {
    for (const std::uint32_t question : {tessel::kAskSystemInfo, tessel::kAskServiceRestart}) {
      // Counts the question and then leaves it open until the machine is taken down.
      life.product.tasks.SetAnswer(question, [this](qon::RecordRef) {
        ++questions;
        life.product.Hang(m_thaw);
        return 1;
      });
    }
  }

  // Answers what those who are well have heard.
  std::set<std::string> Live() {
    // The first of the two who are well answers the password question, but only when the second
    // has been asked too. Otherwise the answer could settle the matter before the second had heard
    // of it.
    Add([this](const std::string& operation) {
      if (operation == "IAskProxyCredentials::Ask") m_isAsked.get_future().wait();
      return Hear(operation);
    });
    Add([this](const std::string& operation) {
      if (operation == "IAskProxyCredentials::Cancel") m_isTakenBack.set_value();
      if (operation == "IAskProxyCredentials::Ask") {
        m_isAsked.set_value();
        // The second gives no answer until the question is taken back, which happens once the
        // first has answered. So both Ask and Cancel are heard.
        m_isTakenBack.get_future().wait();
      }
      return Hear(operation);
    });
    auto& sessions = life.product.machine->sessions;
    // New sessions are copies of the first one. Their ids are then set to 1, 2, 3 and so on, to
    // match those that OpenUserInterfaces passes to Open.
    sessions.resize(m_users.size(), sessions.at(0));
    for (std::uint32_t i = 0; i < sessions.size(); ++i) sessions[i].id = i + 1;
    LetAllHappen(life, m_users);
    life.Stop();
    // Calls may come in on other threads, so the set is copied under the lock.
    std::scoped_lock lock(m_lock);
    return m_heard;
  }

  MachineLife life;
  std::atomic<int> questions{0};  // that are open

 private:
  void OpenUserInterfaces() {
    for (std::uint32_t i = 0; i < m_users.size(); ++i) m_users[i]->Open(i + 1);
  }
  // Shared by the two who are well; those who hang or fail do not add to the set, so they cannot
  // hide an operation that was held up.
  qon::result_t Hear(const std::string& operation) {
    std::scoped_lock lock(m_lock);
    m_heard.insert(operation);
    return qon::sOk;
  }

  std::vector<qon::objptr_t<UserInterface>> m_users;
  std::promise<void> m_isAsked, m_isTakenBack, m_frost;
  // Has to stand after m_frost, from which it is initialized. It is shared because many threads
  // wait for the same thaw.
  const std::shared_future<void> m_thaw = m_frost.get_future().share();
  std::mutex m_lock;
  std::set<std::string> m_heard;
};

const std::set<std::string> kAll = ListOperations(static_cast<EventListeners*>(nullptr));
const bool kIsPatient = std::getenv("SLOW_TESTS");

// The sets must be equal: an operation that is missing fails the test, and so does one that is not
// listed.
TEST(UserInterfacesThreads, HearOfEverything) { EXPECT_EQ(SharedMachine().Live(), kAll); }

// Those who hang in the same life do so in different operations.
TEST(UserInterfacesThreads, HoldUpNobodyWhereverTheyHang) {
  constexpr int kLives = 5;
  for (int life = 0; life < (kIsPatient ? kLives : 1); ++life) {
    SharedMachine machine;
    machine.LeaveQuestionsOpen();
    int number = 0;
    for (const std::string& operation : kAll) {
      // Deals the operations out over five lives: numbers 0, 5, 10 and so on hang in life 0,
      // numbers 1, 6, 11 in life 1. Without SLOW_TESTS only life 0 is run.
      if (number++ % kLives != life) continue;
      machine.AddOneThatHangsIn([=](const std::string& called) { return called == operation; });
    }
    EXPECT_EQ(machine.Live(), kAll) << life;
    // Both questions to the console were put, each of them once, and neither kept the rest from
    // going on.
    EXPECT_EQ(machine.questions, 2);
  }
}

TEST(UserInterfacesThreads, HoldUpNobodyWhenManyHangInEverything) {
  if (!kIsPatient) GTEST_SKIP() << "takes half a minute";
  SharedMachine machine;
  // Ten user interfaces that block even in GetService, so a product that spent a thread of a small
  // pool on each call would come to a stand.
  for (int i = 0; i < 10; ++i) machine.AddOneThatHangsIn([](const std::string&) { return true; });
  EXPECT_EQ(machine.Live(), kAll);
}

TEST(UserInterfacesThreads, HarmNobodyWhenTheyDieOrFail) {
  SharedMachine machine;
  // Five answer with an error and five throw, whatever is called. They get the sessions before
  // those who are well, who must still hear of everything.
  for (int i = 0; i < 5; ++i) {
    machine.Add([](const std::string&) { return qon::Code(0x80020005); });
    machine.Add([](const std::string&) -> qon::result_t { throw std::runtime_error("failed"); });
  }
  EXPECT_EQ(machine.Live(), kAll);
}

}  // namespace
}  // namespace bl
