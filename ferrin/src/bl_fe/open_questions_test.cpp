// A family and its machine. Somebody leaves a question of the product open and goes, for weeks
// maybe: the others are asked, too, or read of it in the main window, and get what they want.
//
// Whoever adds a question adds it here. The product asks through ITaskManager::AskAction and
// AskOsRestart, by messages of kQuestionClass, and through IAskActionService.
#include <gtest/gtest.h>

#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/accounts.h"
#include "platform/testing/clock.h"
#include "platform/testing/network_cost.h"
#include "platform/testing/threat_context.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/ask_threat_disinfect_action.h"
#include "wud_platform/bl/interfaces/bl_service.h"
#include "wud_platform/bl/interfaces/error_reporting.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/gui_service.h"
#include "wud_platform/bl/interfaces/notification_actions.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/proxy_provider.h"
#include "wud_platform/bl/interfaces/reboot_manager.h"
#include "wud_platform/bl/interfaces/ui_service_locator.h"

namespace bl {
namespace {

using product::threat_action::kAdvancedDisinfection;
using product::threat_action::kDelete;
using product::threat_action::kSkip;

// The values start at 1 and have no gaps: person - 1 is the index into both the machine's sessions
// and kNames.
enum Person : std::uint32_t { kAnn = 1, kBob = 2, kRita = 3 };  // by their sessions
constexpr const char* kNames[] = {"Ann", "Bob", "Rita"};

// Ann and Bob take turns at the console, Rita works from afar.
class Family {
 public:
  // The sessions, processes and answers are in place before the product loads, so it finds the
  // whole family on its first look. The user interfaces are registered once it runs.
  explicit Family(Person absent) : m_absent(absent) {
    auto& sessions = product.machine->sessions;
    sessions.resize(3, sessions.at(0));
    for (const Person person : {kAnn, kBob, kRita}) {
      sessions[person - 1].id = person;
      product.machine->processes.push_back({.id = ProcessOf(person), .sessionId = person});
      product.tasks.SetAnswerOfSession(
          person, [this, person](qon::RecordRef question) { return Answer(person, question); });
    }
    // Whoever will leave sits at the console first, so that the question reaches them. Rita has no
    // turn there, so Ann takes the place when Rita is the absent one.
    SetAtConsole(absent == kRita ? kAnn : absent);

    product.tracer->SetLevel(0);
    EXPECT_EQ(product.Load(), qon::sOk);
    product.tasks.Start();
    product.Core().GetStateProvider()->OnStartupDelayedEvent();
    product.GetService<IEula>()->Accept();
    product.ChangeSetting(&tessel::cProductSettings::m_bInteractive, 1);
    for (const Person person : {kAnn, kBob, kRita}) {
      product.GetService<IUIServiceLocatorRegistrar>()->RegisterServiceLocator(
          person, qon::MakeObject<UserInterface>(*this, person).Get());
    }
    product.LoadBases(qon::GetCurrentUtcTime());
  }

  // At last the one who has left comes back and answers.
  ~Family() {
    // The order matters. isOver ends the retries of the proxy's caller, the promise then releases
    // everybody who waits in LeaveOpen, and clearing m_callers joins their threads. Only after
    // that may the product be unloaded, since the callers are still inside its services until they
    // return.
    isOver = true;
    m_return.set_value();
    m_callers.clear();
    product.WaitForTasks();
    product.Unload();
  }

  // Whoever is there now, and is asked in place of the one who has left.
  Person Present() const { return m_absent == kAnn ? kBob : kAnn; }
  void Leave() {
    if (m_absent == kRita) return;  // her session stays as it is
    // The machine's data changes before the events are fired, so a listener that looks up the
    // console session finds the new person.
    SetAtConsole(Present());
    for (const auto change :
         {qon::SessionChange::kConsoleDisconnect, qon::SessionChange::kConsoleConnect}) {
      product.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange, change);
    }
  }

  // Programs and components that ask the product for something wait for its answer.
  void Call(std::function<void()> call) {
    // The thread marks itself as a caller, which makes LeaveOpen block it directly. The destructor
    // joins it, so a call may last as long as the question stays open.
    m_callers.emplace_back([call] {
      t_isCaller = true;
      call();
    });
  }
  void FindThreat(Person person, std::uint32_t wanted) {
    Call([this, person, wanted] {
      const auto threat = qon::MakeObject<fake::ThreatContext>();
      // The process leads to the session of the person, and so to the one who is to be asked about
      // the threat.
      threat->processId = ProcessOf(person);
      threat->properties->Put(product::threat_property_id::kTaskId,
                              std::uint32_t{product::kAntimalwareService});
      // It starts as kSkip, so a call that returns without a decision does not count as served.
      std::uint32_t action = kSkip;
      bool applyToAll = false;
      product.GetService<IAskThreatDisinfectAction>()->AskAction(wanted | kSkip, wanted | kSkip, 0,
                                                                 threat.Get(), action, applyToAll);
      // The call made for the absent person ends too, when the family is torn down. Only the
      // present person's call with the wanted action counts.
      if (person == Present() && action == wanted) isServed = true;
    });
  }

  // False when nothing in the main window offers it.
  bool ChooseInMainWindow(const std::string& action) {
    using namespace notification_center;
    qon::objptr_t<IUserNotificationCenter> window;
    product.GetService<INotificationCenter>()->CreateUserNotificationCenter("S-1-5-21-1",
                                                                            window.Ref());
    std::vector<NotificationGroup> groups;
    window->GetNotifications(groups);
    for (const NotificationGroup& group : groups) {
      for (const qon::anyptr_t& notification : group.notifications) {
        const auto& offered = notification.As<Notification>()->actions;
        // The first notification that offers the action decides: its result is returned and later
        // ones are not tried.
        if (std::find(offered.begin(), offered.end(), action) == offered.end()) continue;
        bool flag = false;
        return product.GetService<IActionExecuter>()->ExecuteAction(action, notification, nullptr,
                                                                    &flag) == qon::sOk;
      }
    }
    return false;
  }

  void Await(const std::function<bool()>& event) {
    // Each round moves the stopped clock by a second, so timers and timeouts of the product come
    // due without real waiting. There is no limit, so an event that does not come shows as a test
    // that does not end.
    while (!event()) {
      clock.Advance(1000);
      std::this_thread::yield();
    }
  }

  fake::StoppedClock clock;
  TestProduct product;
  // These are set on threads of callers and of the product while the test's thread polls them in
  // Await, hence the atomics.
  std::atomic<bool> isLeftOpen{false};
  std::atomic<bool> isServed{false};
  std::atomic<bool> hasAnswered{false};
  std::atomic<bool> isOver{false};

 private:
  struct UserInterface final : qon::Object<qon::IServiceLocator, IAskProxyCredentials> {
    UserInterface(Family& family, Person person) : family(family), person(person) {}
    // The object is its own locator: asked for IAskProxyCredentials, it hands out itself.
    qon::result_t GetService(qon::InterfaceId id, qon::ClassId, void** out) override {
      return QueryInterface(id, out);
    }
    qon::result_t Ask(const ProxyQuestion&, qon::anyptr_t& answer) override {
      // Rita is always there, but does something else.
      if (person == family.m_absent || person == kRita) family.LeaveOpen();
      answer = qon::anyptr_t(CredentialsAnswer{u"user", fake::EncryptedPassword(u"secret")});
      return qon::sOk;
    }
    Family& family;
    const Person person;
  };

  // Ann has process 81, Bob 82 and Rita 83. The constructor and FindThreat both use these ids, so
  // a threat's process is one that the machine knows.
  static std::uint32_t ProcessOf(Person person) { return 80 + person; }

  void SetAtConsole(Person person) {
    // Only Ann and Bob trade places; the state of Rita's session is left alone.
    for (const Person other : {kAnn, kBob}) {
      product.machine->sessions[other - 1].state =
          other == person ? windows::WTSActive : windows::WTSDisconnected;
    }
    product.machine->consoleSession = person;
  }

  void LeaveOpen() {
    // The flag goes up before the wait, because the test waits for it to learn that the question
    // is now open.
    isLeftOpen = true;
    // Threads made by Call wait by themselves; on others the wait goes through product.Hang. Both
    // wait for the same future, which the destructor fulfils.
    t_isCaller ? m_returned.wait() : product.Hang(m_returned);
  }

  qon::result_t Answer(Person person, qon::RecordRef question) {
    if (person == m_absent) LeaveOpen();
    // For the absent person this is reached only after the return, so until then the flag means
    // that somebody else has answered.
    hasAnswered = true;
    if (auto* threat = question.As<tessel::cAskObjectAction>()) {
      // Everything offered except skipping is chosen. FindThreat offers one action besides kSkip,
      // so exactly the wanted one remains.
      threat->m_nResultAction = threat->m_nAvailableActions & ~tessel::ask_action::kSkip;
    }
    if (auto* restart = question.As<tessel::cServiceRestartQuestion>()) restart->answer = 1;
    if (auto* other = question.As<tessel::cGuiQuestion>()) other->answer = 1;
    return 1;
  }

  static inline thread_local bool t_isCaller = false;

  const Person m_absent;
  std::promise<void> m_return;
  // It is initialized from m_return, which must stay declared above it. It is shared because
  // several questions can be left open at once, each on its own thread.
  const std::shared_future<void> m_returned = m_return.get_future().share();
  std::vector<std::jthread> m_callers;
};

struct Question {
  const char* name;
  bool isForConsole;  // nobody from afar is asked
  // Both are plain function pointers, so their lambdas capture nothing and keep their state in the
  // family. Await calls isServed again and again, so it must bear repetition.
  void (*raise)(Family& family, Person person);
  bool (*isServed)(Family& family);
};
void PrintTo(const Question& question, std::ostream* out) { *out << question.name; }

const Question kQuestions[] = {
    {"AnUpdateThatCostsSomething", true,
     [](Family& family, Person) {
       tessel::cTaskSchedule schedule;
       schedule.mode = tessel::ScheduleMode::kAutomatic;
       family.product.tasks.SetProfileInfo(tessel::profile::kUpdater, schedule);
       fake::ChangeNetwork({.type = windows::NetworkCostType::kFixed});
     },
     [](Family& family) {
       // The update counts as allowed once its task runs, whoever agreed to it.
       return family.product.tasks.State(tessel::profile::kUpdater) == tessel::kTaskRunning;
     }},
    {"ARestartOfTheService", true,
     [](Family& family, Person) {
       family.product.Core().GetService<IRebootManager>()->SetServiceRestartTime(
           qon::GetCurrentUtcTime());
     },
     [](Family& family) {
       // Either way will do: the product restarts after an answer, or the main window offers the
       // restart and it is chosen there. Each poll takes the calls recorded since the last one.
       const auto calls = family.product.calls->Take();
       return std::find(calls.begin(), calls.end(), "RestartProduct") != calls.end() ||
              family.ChooseInMainWindow("RestartApplication");
     }},
    {"ACrash", true,
     [](Family& family, Person) {
       const std::u16string dump = u"C:\\Traces\\OXR.16.0.1.596_04.16_09.05_1234.SVC.dmp";
       family.product.drives.Write(dump, std::string(10'000, 'x'));
       const auto reporting = family.product.GetService<IErrorReporting>();
       reporting->SetReportFolders({.traceFolder = u"C:\\Traces"});
       // The check may be refused at first, so it is requested until it is accepted, with the
       // clock moving on between the attempts.
       family.Await([&] { return reporting->ScheduleNewDumpsCheck() == qon::sOk; });
     },
     [](Family& family) { return family.hasAnswered.load(); }},
    {"APasswordOfTheProxy", false,
     [](Family& family, Person) {
       family.Call([&family] {
         const auto provider = family.product.GetService<qon::IProxyCredentialsProvider>();
         qon::Proxy proxy{.address = u"proxy", .port = 3128};
         // Each failed request is repeated, as a program behind a proxy would do. isOver lets the
         // thread leave the loop at the end, as the destructor could not join it otherwise.
         while (!family.isOver && provider->RequestProxyCredentials(0, proxy) != qon::sOk) {
           std::this_thread::yield();
         }
         if (!family.isOver) family.isServed = true;
       });
     },
     [](Family& family) { return family.isServed.load(); }},
    {"AThreat", false, [](Family& family, Person person) { family.FindThreat(person, kDelete); },
     [](Family& family) { return family.isServed.load(); }},
    {"AnAdvancedDisinfection", false,
     [](Family& family, Person person) { family.FindThreat(person, kAdvancedDisinfection); },
     [](Family& family) { return family.isServed.load(); }},
    {"ARestartBeforeADisinfection", true,
     [](Family& family, Person) {
       tessel::cAskObjectAction request;
       request.m_sObjectName = u"C:\\Windows\\rootkit.sys";
       family.product.tasks.AskAction(0, tessel::kRunAdvancedDisinfection, request);
     },
     [](Family& family) {
       return family.product.tasks.State(tessel::profile::kActiveDisinfection) ==
              tessel::kTaskRunning;
     }},
    {"SomethingAboutTheProduct", true,
     [](Family& family, Person person) {
       family.Call([&family, person] {
         const result_t answer = family.product.GetService<IGUIService>()->AskAboutProduct();
         // The absent person's call may return as well, but it does not show that the present one
         // was served.
         if (person == family.Present() && answer == qon::sOk) family.isServed = true;
       });
     },
     [](Family& family) { return family.isServed.load(); }},
};

class OpenQuestionsThreads : public ::testing::TestWithParam<std::tuple<Question, Person>> {};

TEST_P(OpenQuestionsThreads, KeepNobodyElseFromWhatHeWants) {
  const auto& [question, absent] = GetParam();
  Family family(absent);
  // Rita is not asked questions meant for the console, so she could leave none of them open and
  // the wait below would have nothing to wait for. Those cases check just the present person's
  // question.
  if (absent != kRita || !question.isForConsole) {
    question.raise(family, absent);
    // A question can be served without the absent person holding it up, for instance when somebody
    // else gives the proxy's password, so either outcome ends the wait.
    family.Await([&] { return family.isLeftOpen || family.isServed; });
  }
  family.Leave();
  // The same question is raised again while the first is still open, now for the person who is
  // there.
  question.raise(family, family.Present());
  family.Await([&] { return question.isServed(family); });
}

std::string NameOf(const ::testing::TestParamInfo<std::tuple<Question, Person>>& info) {
  const auto& [question, absent] = info.param;
  // For example, "AThreatLeftByRita": kRita is 3, so her name is at index 2. The names consist of
  // letters only, as the test framework does not take spaces or punctuation.
  return std::string(question.name) + "LeftBy" + kNames[absent - 1];
}

INSTANTIATE_TEST_SUITE_P(Family, OpenQuestionsThreads,
                         ::testing::Combine(::testing::ValuesIn(kQuestions),
                                            ::testing::Values(kAnn, kBob, kRita)),
                         &NameOf);

}  // namespace
}  // namespace bl
