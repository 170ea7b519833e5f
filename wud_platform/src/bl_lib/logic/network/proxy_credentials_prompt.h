// Asks the user for the credentials of a proxy, and takes care not to be a nuisance: who cancels a
// question is left in peace for a while, longer each time, and who gives a proxy for the third time
// what it has refused is not asked again until another proxy comes.
#pragma once

#include <atomic>
#include <compare>
#include <map>
#include <mutex>
#include <optional>

#include "platform/qon/proxy.h"
#include "platform/qon/tracer.h"
#include "platform/windows/text_case.h"
#include "proxy_dispatcher_queue.h"
#include "wud_platform/bl/interfaces/ask_action_service.h"
#include "wud_platform/bl/interfaces/proxy_provider.h"
#include "wud_platform/bl/logic_accessories.h"

namespace bl {

using qon::result_t;

enum class CryptMode { kEncrypt = 1, kDecrypt = 2 };
// A failure is traced and leaves the password as it was.
result_t CryptPassword(qon::IServiceLocator* locator, qon::ITracer* tracer, CryptMode mode,
                       std::u16string& password);

// For traces, which hold no names and no passwords.
const char* DescribeSecret(const std::u16string& text);

// To whom credentials belong. The network may spell its name in other letters than the user.
struct ProxyServer {
  std::u16string address;
  std::uint16_t port = 0;
  friend std::strong_ordering operator<=>(const ProxyServer& a, const ProxyServer& b) {
    const auto names = windows::ToUpper(a.address) <=> windows::ToUpper(b.address);
    return names != 0 ? names : a.port <=> b.port;
  }
  friend bool operator==(const ProxyServer& a, const ProxyServer& b) { return (a <=> b) == 0; }
};

class ProxyCredentialsPrompt {
 public:
  // Both must live as long.
  ProxyCredentialsPrompt(LogicEnvironment& environment, qon::ITracer* tracer,
                         qon::objptr_t<IAskActionService> askActionService);

  // Waits for the user, who finds what is given here in the question. The answer's password is
  // encrypted.
  result_t Ask(const ProxyServer& server, ProxyCredentials& credentials);
  // "False" while a question is open. Never waits: callers hold locks that the question may need.
  result_t ResetTimeout();
  // What the user has answered, with the password as it is, and the requests that waited for it:
  // they name what the server has refused.
  void CountPromptedCredentials(const ProxyServer& server, const ProxyCredentials& answer,
                                const ProxyDispatcherQueue::Entries& requests);
  // The user has chosen another proxy, or this one has let him through.
  void ForgetAnswers();

  // Ends the open question as if it were cancelled, and no other follows.
  void Stop();
  bool IsStopping() const { return m_isStopping; }

 private:
  // The time after a cancelled question in which there is no other.
  class Pause {
   public:
    bool IsOver() const;
    void Extend();

   private:
    std::optional<std::uint64_t> m_begin;
    std::uint32_t m_length = 0;
  };

  // What one server has refused, by checksums, and how often it was given all the same.
  struct WrongAnswers {
    ProxyServer server;
    std::map<std::uint32_t, int> answers;
    bool areAnnoying = false;
  };

  // With the answers' lock held.
  WrongAnswers& WrongAnswersTo(const ProxyServer& server);
  bool IsAnnoyedBy(const ProxyServer& server);
  bool MayAsk() const;
  result_t AskProxyCredentials(ProxyCredentials& credentials);
  result_t WaitForAnswer(IAskActionFuture& question, ProxyCredentials& credentials);
  void SetOpenQuestion(qon::objptr_t<IAskActionFuture> question);

  const LogicAccessories m_product;
  qon::ITracer* const m_tracer;
  const qon::objptr_t<IAskActionService> m_askActionService;
  std::atomic<bool> m_isStopping{false};

  std::recursive_mutex m_promptLock;  // held while the user is asked; guards the next
  Pause m_pause;

  std::mutex m_answersLock;  // guards the next
  WrongAnswers m_wrongAnswers;

  std::mutex m_questionLock;  // guards the next
  qon::objptr_t<IAskActionFuture> m_question;
};

}  // namespace bl
