#include "ask_action_service.h"

#include <atomic>
#include <condition_variable>

#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\ask_action_service";

// Takes a question back from the user interfaces: from those that were asked, whether or not their
// users are still at the machine, and from those that appeared since.
class Withdrawal {
 public:
  Withdrawal(qon::objptr_t<IUIServiceLocator> uiServiceLocator, qon::InterfaceId serviceId,
             IUIServiceLocator::Interfaces asked, IAskActionService::CancelSession cancel,
             qon::objptr_t<qon::ITracer> tracer)
      : m_uiServiceLocator(std::move(uiServiceLocator)),
        m_serviceId(serviceId),
        m_asked(std::move(asked)),
        m_cancel(std::move(cancel)),
        m_tracer(std::move(tracer)) {}

  void FromAllBut(const qon::IObject* answering) const {
    IUIServiceLocator::Interfaces services;
    qon::TraceFailedResult(
        m_tracer.Get(), kSource, 0,
        "m_uiServiceLocator->GetActiveSessionsInterfaces(serviceId, ((clsid_t)0), services)",
        m_uiServiceLocator->GetActiveSessionsInterfaces(m_serviceId, 0, services));
    for (const auto& asked : m_asked) {
      if (std::find(services.begin(), services.end(), asked) == services.end()) {
        services.push_back(asked);
      }
    }
    for (const auto& service : services) {
      if (service.Get() != answering) {
        qon::Guard(m_tracer.Get(), [&] { m_cancel(service.Get()); });
      }
    }
  }

 private:
  const qon::objptr_t<IUIServiceLocator> m_uiServiceLocator;
  const qon::InterfaceId m_serviceId;
  const IUIServiceLocator::Interfaces m_asked;
  const IAskActionService::CancelSession m_cancel;
  const qon::objptr_t<qon::ITracer> m_tracer;
};

class AskActionFuture final : public qon::Object<IAskActionFuture> {
 public:
  AskActionFuture(qon::IServiceLocator* locator, Withdrawal withdrawal)
      : m_tracer(qon::CreatePrefixedTracer(locator, "bl\t[AskActionFuture]")),
        m_withdrawal(std::move(withdrawal)) {}

  result_t CancelWaiting() override {
    QON_TRACE(m_tracer, 700) << "Cancel waiting";
    // First, so that no further session begins to ask.
    Complete(qon::eCancelled);
    m_withdrawal.FromAllBut(nullptr);
    return qon::sOk;
  }

  result_t WaitForResult(qon::anyptr_t& answer) override {
    QON_TRACE(m_tracer, 700) << "Waiting for result";
    std::unique_lock lock(m_lock);
    m_completed.wait(lock, [this] { return m_isComplete; });
    answer = m_answer;
    return m_result;
  }

  bool IsOpen() {
    std::scoped_lock lock(m_lock);
    return !m_isComplete && !m_isAnswered;
  }

  // The first session that returns decides, whatever it returns.
  void Answer(qon::IObject* session, const qon::anyptr_t& answer, result_t result) {
    if (m_isAnswered.exchange(true)) return;
    QON_TRACE(m_tracer, 700) << "Setting result";
    {
      std::scoped_lock lock(m_lock);
      m_answer = answer;
      m_result = result;
    }
    m_withdrawal.FromAllBut(session);
    std::scoped_lock lock(m_lock);
    m_isComplete = true;
    m_completed.notify_all();
  }

  // Nobody is left who could answer.
  void Abandon() {
    if (IsOpen()) Complete(qon::eCancelled);
  }

 private:
  void Complete(result_t result) {
    std::scoped_lock lock(m_lock);
    m_result = result;
    m_isComplete = true;
    m_completed.notify_all();
  }

  const qon::objptr_t<qon::ITracer> m_tracer;
  const Withdrawal m_withdrawal;
  std::atomic<bool> m_isAnswered{false};
  std::mutex m_lock;  // guards the members below
  std::condition_variable m_completed;
  bool m_isComplete = false;
  qon::anyptr_t m_answer;
  result_t m_result = qon::eUnspecified;
};

// Goes with the last question that waits for its thread, whether it was asked or dropped.
using LastQuestion = std::shared_ptr<AskActionFuture>;

LastQuestion MakeLastQuestion(const qon::objptr_t<AskActionFuture>& future) {
  return {future.Get(), [future](AskActionFuture*) { future->Abandon(); }};
}

void AskSessionTask(AskActionFuture& future, qon::IServiceLocator* locator, qon::ITracer* tracer,
                    qon::IObject* session, const IAskActionService::AskSession& ask) {
  if (!future.IsOpen()) return;
  qon::anyptr_t answer;
  const result_t result = qon::Guard(tracer, [&] { return ask(locator, session, answer); });
  future.Answer(session, answer, result);
}

}  // namespace

const LogicConstructor kConstructor = Constructs<AskActionService, IUIServiceLocator>(0xAC7E353F);

AskActionService::AskActionService(LogicEnvironment& environment,
                                   const qon::objptr_t<IUIServiceLocator>& uiServiceLocator)
    : Logic(environment, "AskActionService"), m_uiServiceLocator(uiServiceLocator) {}

// A question that nobody can be asked has a future all the same, which its caller owns.
result_t AskActionService::AskAction(qon::InterfaceId serviceId, AskSession ask,
                                     CancelSession cancel, IAskActionFuture** out) {
  return Guard([&] {
    IUIServiceLocator::Interfaces services;
    const result_t result = FindActiveSessions(serviceId, services);
    const auto future = qon::MakeObject<AskActionFuture>(
        GetServiceLocator(),
        Withdrawal(m_uiServiceLocator, serviceId, services, std::move(cancel), Tracer()));
    *out = qon::objptr_t<IAskActionFuture>(future).Detach();
    if (!qon::QON_SUCCEEDED(result)) return result;

    QON_TRACE(Tracer(), 700) << "Sending ask action to active session services. There are "
                             << services.size();
    const LastQuestion question = MakeLastQuestion(future);
    for (const auto& service : services) {
      FireAsync([this, question, service, ask] {
        AskSessionTask(*question, GetServiceLocator(), Tracer(), service.Get(), ask);
      });
    }
    return qon::sOk;
  });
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
