#include "ask_action_service.h"

#include <algorithm>
#include <condition_variable>
#include <optional>

#include "platform/qon/system_info.h"
#include "qon/sync.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/outside_calls.h"

namespace bl {

// The user interface of one session. A withdrawal names no question, so that the next one is put
// only when the last has been taken back: a late withdrawal would end it.
class AskedSession : public std::enable_shared_from_this<AskedSession> {
 public:
  using Question = const void*;

  explicit AskedSession(const qon::objptr_t<qon::IObject>& service)
      : m_hold(HoldOutside(*service)), m_service(service) {}

  // `begin` says whether the question is still open when its turn comes. What `ask` answers passes
  // the user's word on, which takes the question back from all who are still being asked.
  void Ask(Question question, std::function<bool()> begin,
           std::function<std::function<void()>(qon::IObject*)> ask) {
    m_questions.Add([self = shared_from_this(), question, begin, ask] {
      {
        std::unique_lock lock(self->m_lock);
        self->m_withdrawn.wait(lock, [&] { return self->m_withdrawalsDue == 0; });
        if (!begin()) return;
        self->m_open = question;
      }
      const auto passOn = ask(self->m_service.Get());
      {
        std::scoped_lock lock(self->m_lock);
        self->m_open = nullptr;
      }
      passOn();
    });
  }

  // Whoever is not asked at the moment has nothing to take back.
  void Withdraw(Question question, const IAskActionService::CancelSession& cancel,
                OutsideCallsInProgress* calls) {
    {
      std::scoped_lock lock(m_lock);
      if (m_open != question) return;
      ++m_withdrawalsDue;
    }
    // Given back also when the call is dropped.
    const std::shared_ptr<void> due(nullptr, [self = shared_from_this()](void*) {
      std::scoped_lock lock(self->m_lock);
      --self->m_withdrawalsDue;
      self->m_withdrawn.notify_all();
    });
    auto call = [self = shared_from_this(), question, cancel, due] {
      if (self->IsOpen(question)) cancel(self->m_service.Get());
    };
    calls ? calls->Add(m_withdrawals, std::move(call)) : void(m_withdrawals->Add(std::move(call)));
  }

 private:
  bool IsOpen(Question question) {
    std::scoped_lock lock(m_lock);
    return m_open == question;
  }

  const std::shared_ptr<void> m_hold;  // goes last
  const qon::objptr_t<qon::IObject> m_service;
  OutsideCalls m_questions;
  const std::shared_ptr<OutsideCalls> m_withdrawals = std::make_shared<OutsideCalls>();
  std::mutex m_lock;  // guards the members below
  std::condition_variable m_withdrawn;
  int m_withdrawalsDue = 0;
  Question m_open = nullptr;
};

class AskActionFuture final : public qon::Object<IAskActionFuture> {
 public:
  AskActionFuture(qon::IServiceLocator* locator, qon::InterfaceId serviceId,
                  IAskActionService::AskSession ask, IAskActionService::CancelSession cancel)
      : serviceId(serviceId),
        ask(std::move(ask)),
        m_tracer(qon::CreatePrefixedTracer(locator, "bl\t[AskActionFuture]")),
        m_cancel(std::move(cancel)) {}

  const qon::InterfaceId serviceId;
  const IAskActionService::AskSession ask;

  result_t CancelWaiting() override {
    QON_TRACE(m_tracer, 700) << "Cancel waiting";
    // First, so that no further session begins to ask.
    Complete(qon::eCancelled);
    OutsideCallsInProgress calls;
    TakeBack(&calls);
    return qon::sOk;
  }

  result_t WaitForResult(qon::anyptr_t& answer) override {
    QON_TRACE(m_tracer, 700) << "Waiting for result";
    std::unique_lock lock(m_lock);
    m_completed.wait(lock, [this] { return m_isComplete; });
    answer = m_answer;
    return m_result;
  }

  void AddAsked(std::shared_ptr<AskedSession> session) {
    std::scoped_lock lock(m_lock);
    m_asked.push_back(std::move(session));
  }

  // False for a session that has the question.
  bool Join(std::uint64_t session) {
    std::scoped_lock lock(m_lock);
    return m_sessions.insert(session).second;
  }
  void Leave(std::uint64_t session) {
    std::scoped_lock lock(m_lock);
    m_sessions.erase(session);
  }
  bool IsInOneOf(const std::set<std::uint64_t>& sessions) {
    std::scoped_lock lock(m_lock);
    return std::any_of(sessions.begin(), sessions.end(),
                       [this](std::uint64_t session) { return m_sessions.contains(session); });
  }

  bool IsOpen() {
    std::scoped_lock lock(m_lock);
    return !m_isComplete;
  }

  // The first user who answers decides, also by closing the question. A user interface that fails
  // says nothing about the other users.
  void Answer(const qon::anyptr_t& answer, result_t result) {
    {
      std::scoped_lock lock(m_lock);
      if (m_isAnswered) return;
      if (!qon::QON_SUCCEEDED(result) && result != qon::eCancelled) {
        m_failure = result;
        return;
      }
      QON_TRACE(m_tracer, 700) << "Setting result";
      m_isAnswered = m_isComplete = true;
      m_answer = answer;
      m_result = result;
      m_completed.notify_all();
    }
    TakeBack(nullptr);
  }

  // Nobody is left who could answer.
  void Abandon() {
    if (IsOpen()) Complete(m_failure.value_or(qon::eCancelled));
  }

 private:
  using AskedSessions = std::vector<std::shared_ptr<AskedSession>>;

  void Complete(result_t result) {
    std::scoped_lock lock(m_lock);
    m_result = result;
    m_isComplete = true;
    m_completed.notify_all();
  }

  void TakeBack(OutsideCallsInProgress* calls) {
    auto asked = qon::TakeUnder(m_lock, m_asked);
    for (const auto& session : asked) session->Withdraw(this, m_cancel, calls);
  }

  const qon::objptr_t<qon::ITracer> m_tracer;
  const IAskActionService::CancelSession m_cancel;
  std::mutex m_lock;  // guards the members below
  std::condition_variable m_completed;
  AskedSessions m_asked;
  std::set<std::uint64_t> m_sessions;
  bool m_isAnswered = false;
  bool m_isComplete = false;
  std::optional<result_t> m_failure;
  qon::anyptr_t m_answer;
  result_t m_result = qon::eUnspecified;
};

namespace {

// Goes with the last session that is asked, or whose turn never comes.
std::shared_ptr<AskActionFuture> MakeQuestion(const qon::objptr_t<AskActionFuture>& future) {
  return {future.Get(), [future](AskActionFuture*) { future->Abandon(); }};
}

}  // namespace

const LogicConstructor kConstructor = Constructs<AskActionService, IUIServiceLocator>(0xAC7E353F);

AskActionService::AskActionService(LogicEnvironment& environment,
                                   const qon::objptr_t<IUIServiceLocator>& uiServiceLocator)
    : Logic(environment, "AskActionService"), m_uiServiceLocator(uiServiceLocator) {
  SubscribeEvents<qon::ISessionEventsSource>(this);
  SubscribeEvents<IUIServiceLocatorEventsSubscription>(this);
}

// A question that nobody can be asked has a future all the same, which its caller owns.
result_t AskActionService::AskAction(qon::InterfaceId serviceId, AskSession ask,
                                     CancelSession cancel, IAskActionFuture** out) {
  return Guard([&] {
    const auto future = qon::MakeObject<AskActionFuture>(GetServiceLocator(), serviceId,
                                                         std::move(ask), std::move(cancel));
    *out = qon::objptr_t<IAskActionFuture>(future).Detach();
    for (const std::uint64_t session : GetSessions().value_or(std::set<std::uint64_t>())) {
      future->Join(session);
    }
    IUIServiceLocator::Interfaces services;
    const result_t result = FindActiveSessions(serviceId, services);
    if (!qon::QON_SUCCEEDED(result)) return result;

    QON_TRACE(Tracer(), 700) << "Sending ask action to active session services. There are "
                             << services.size();
    const Question question = MakeQuestion(future);
    {
      std::scoped_lock lock(Lock());
      std::erase_if(m_questions, [](const auto& known) { return known.expired(); });
      m_questions.push_back(question);
    }
    AskAll(question, std::move(services));
    return qon::sOk;
  });
}

void AskActionService::AskAll(const Question& question, IUIServiceLocator::Interfaces services) {
  std::vector<std::shared_ptr<AskedSession>> sessions;
  for (const auto& service : services) sessions.push_back(GetAsked(service));
  services.clear();  // the sessions give them back
  const qon::objptr_t<qon::ITracer> tracer = Tracer();
  const auto askSession = [question, tracer,
                           locator = qon::objptr_t(GetServiceLocator())](qon::IObject* service) {
    qon::anyptr_t answer;
    const auto put = [&] { return question->ask(locator.Get(), service, answer); };
    const result_t answered = qon::Guard(tracer.Get(), put);
    return [question, answer, answered] { question->Answer(answer, answered); };
  };
  for (const auto& session : sessions) question->AddAsked(session);
  for (const auto& session : sessions) {
    session->Ask(
        question.get(), [question] { return question->IsOpen(); }, askSession);
  }
}

result_t AskActionService::FollowUsersAsync(std::optional<std::uint64_t> startedAnew) {
  return Guard([&] { FireAsync([=, this] { FollowUsers(startedAnew); }); });
}

// Asks those who have come. A question whose users have all left is taken back: whoever has put it
// would wait until they return.
void AskActionService::FollowUsers(std::optional<std::uint64_t> startedAnew) {
  const std::vector<Question> questions = GetOpenQuestions();
  const auto sessions = questions.empty() ? std::nullopt : GetSessions();
  if (!sessions) return;
  for (const Question& question : questions) {
    IUIServiceLocator::Interfaces services;
    for (const std::uint64_t session : *sessions) {
      if (!question->Join(session) && session != startedAnew) continue;
      qon::objptr_t<qon::IObject> service;
      m_uiServiceLocator->GetSessionInterface(session, question->serviceId, 0, service.RefVoid());
      service ? services.push_back(std::move(service)) : question->Leave(session);
    }
    AskAll(question, std::move(services));
    if (!question->IsInOneOf(*sessions)) question->CancelWaiting();
  }
}

std::vector<AskActionService::Question> AskActionService::GetOpenQuestions() {
  std::vector<Question> open;
  std::scoped_lock lock(Lock());
  std::erase_if(m_questions, [&open](const auto& known) {
    const Question question = known.lock();
    const bool isOpen = question && question->IsOpen();
    if (isOpen) open.push_back(question);
    return !isOpen;
  });
  return open;
}

std::optional<std::set<std::uint64_t>> AskActionService::GetSessions() const {
  const auto systemInfo = qon::TryGetInterface<qon::ISystemInfo>(GetServiceLocator());
  std::vector<qon::SessionRecord> active;
  const auto read = [&] {
    return systemInfo ? systemInfo->GetActiveSessions(active) : qon::eNotFound;
  };
  if (!qon::QON_SUCCEEDED(TryThreeTimes(read))) return std::nullopt;
  std::set<std::uint64_t> sessions;
  for (const qon::SessionRecord& session : active) {
    qon::objptr_t<qon::IServiceLocator> userInterface;
    const result_t found =
        m_uiServiceLocator->GetServiceLocator(session.sessionId, userInterface.Ref());
    if (found != qon::eNotFound) sessions.insert(session.sessionId);
  }
  return sessions;
}

std::shared_ptr<AskedSession> AskActionService::GetAsked(
    const qon::objptr_t<qon::IObject>& service) {
  std::scoped_lock lock(Lock());
  std::erase_if(m_asked, [](const auto& entry) { return entry.second.expired(); });
  std::weak_ptr<AskedSession>& known = m_asked[service.Get()];
  auto asked = known.lock();
  if (!asked) known = asked = std::make_shared<AskedSession>(service);
  return asked;
}

result_t AskActionService::FindActiveSessions(qon::InterfaceId serviceId,
                                              IUIServiceLocator::Interfaces& services) const {
  const result_t result = m_uiServiceLocator->GetActiveSessionsInterfaces(serviceId, 0, services);
  if (result == qon::eNotFound) {
    QON_TRACE(Tracer(), 700) << "Active sessions are not found while asking action for serviceId: "
                             << qon::Hex(serviceId);
  } else if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "There is an error while obtaining active sessions services with "
                                "id: "
                             << qon::Hex(serviceId) << " error : " << qon::Hex(result);
  }
  return result;
}

}  // namespace bl
