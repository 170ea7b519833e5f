/*
 * Puts a question for proxy credentials to the user's session and waits for the answer, unless
 * something forbids asking. Ask() looks at the wrong answers counted so far, takes the prompt
 * lock, checks pause, stop and init mode, and hands the question with an encrypted password to the
 * ask-action service. A cancel lengthens the pause, a success clears it. The prompt lock is held
 * for as long as the user thinks, so the open question and the counted answers have locks of their
 * own, and Stop() and the counting need not wait for him.
 */
#include "proxy_credentials_prompt.h"

#include "platform/qon/accounts.h"
#include "platform/windows/clock.h"
#include "qon/anyptr_helpers.h"
#include "qon/query_interface_cast.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/text.h"
#include "qon/trace.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\proxy_settings_provider";
// Each cancel in a row triples the pause up to the limit: 3, 9, 27, then 30 seconds instead of 81.
constexpr std::uint32_t kFirstPause = 3'000, kLongestPause = 30'000;  // milliseconds
// Counts repetitions of a refused answer, not answers: the first time it is given is not among
// them.
constexpr int kAnnoyingRepetitions = 2;

// Returns null when the session does not offer the interface; the reason is then in result, which
// is set in either case.
qon::objptr_t<IAskProxyCredentials> FindQuestioner(qon::IObject* session, qon::ITracer* tracer,
                                                   result_t& result) {
  qon::objptr_t<IAskProxyCredentials> questioner;
  result = session->QueryInterface(IAskProxyCredentials::iid, questioner.RefVoid());
  qon::TraceFailedResult(tracer, kSource, 0, "provider.QueryInterface(service.Ref())", result,
                         "QueryInterface for iid: 0x0b170e1d failed");
  return qon::QON_SUCCEEDED(result) ? questioner : nullptr;
}

// 0 for empty ones.
std::uint32_t Checksum(const ProxyCredentials& credentials) {
  const std::string text = qon::ToUtf8(credentials.userName + credentials.password);
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
  // The complement at the end undoes the start value when there are no bytes, which gives the 0
  // that CountPromptedCredentials() takes for "nothing given".
  return ~qon::Crc32Update(bytes, ~0u);
}

// The answer comes from another process: it is copied into a record of this one.
result_t AskSession(qon::IServiceLocator* locator, qon::IObject* session,
                    const ProxyQuestion& question, qon::anyptr_t& answer) {
  const auto tracer = qon::CreatePrefixedTracer(locator, "bl\tAskAction");
  result_t result = qon::sOk;
  const auto questioner = FindQuestioner(session, tracer.Get(), result);
  if (!questioner) return result;
  qon::anyptr_t given;
  result = questioner->Ask(question, given);
  QON_TRACE(tracer, 700) << "Result of asking action by iid: "
                         << qon::Hex(IAskProxyCredentials::iid) << " is " << qon::Hex(result);
  // Depends on the record and not on the result, so an answer that comes with a failure is copied
  // too. The caller has to look at the result first.
  if (given) {
    answer = qon::CreateAnyPtr(locator, given.Type()->serid);
    qon::AssignRecord(answer, given);
  }
  return result;
}

}  // namespace

result_t CryptPassword(qon::IServiceLocator* locator, qon::ITracer* tracer, CryptMode mode,
                       std::u16string& password) {
  qon::objptr_t<qon::IPasswordCrypt> crypt;
  const result_t found = qon::GetInterface(locator, crypt);
  if (!qon::QON_SUCCEEDED(found)) {
    QON_TRACE(tracer, 300) << "ProxySettingsProvider: no PasswordCrypt available!, error="
                           << qon::ResultText{found};
    return found;
  }
  // Crypt() works in place, so it gets a copy, and the caller's password is replaced only after
  // success.
  std::u16string text = password;
  const result_t result = crypt->Crypt(text, mode == CryptMode::kDecrypt);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 300) << "ProxySettingsProvider: failed to "
                           << (mode == CryptMode::kEncrypt ? "encrypt" : "decrypt")
                           << " password, error=" << qon::ResultText{result};
    return result;
  }
  password = std::move(text);
  return qon::sOk;
}

const char* DescribeSecret(const std::u16string& text) {
  return text.empty() ? "is empty" : "provided";
}

bool ProxyCredentialsPrompt::Pause::IsOver() const {
  // Without a beginning there has been no cancel since the last reset, and nothing to wait for.
  // The end is inclusive: a pause of 3000 is over after exactly 3000 milliseconds.
  return !m_begin || windows::GetTickCount64() - *m_begin >= m_length;
}

void ProxyCredentialsPrompt::Pause::Extend() {
  // The old length counts even if its pause ended long ago; only a reset starts again at the first
  // one. The product stays far below overflow, as the length never exceeds the limit.
  m_length = m_begin ? std::min(3 * m_length, kLongestPause) : kFirstPause;
  m_begin = windows::GetTickCount64();
}

ProxyCredentialsPrompt::ProxyCredentialsPrompt(LogicEnvironment& environment, qon::ITracer* tracer,
                                               qon::objptr_t<IAskActionService> askActionService)
    : m_product(environment), m_tracer(tracer), m_askActionService(std::move(askActionService)) {}

result_t ProxyCredentialsPrompt::Ask(const ProxyServer& server, ProxyCredentials& credentials) {
  // Looked up before the prompt lock is taken, so a server that is a nuisance is turned away
  // without waiting for a question that is still open.
  if (IsAnnoyedBy(server)) {
    QON_TRACE(m_tracer, 700) << "Proxy credentials request is canceled as annoying";
    return qon::eCancelled;
  }
  // Held until the user has answered: a second caller waits here, and then sees in MayAsk() the
  // pause that a cancel has begun.
  std::scoped_lock lock(m_promptLock);
  if (!MayAsk()) return qon::eCancelled;
  // Encrypts in place, so the caller's password has changed even if the question is cancelled
  // afterwards.
  const result_t encrypted = CryptPassword(m_product.GetServiceLocator(), m_tracer,
                                           CryptMode::kEncrypt, credentials.password);
  qon::RequireResult(m_tracer, kSource, 0, "CryptPassword(Encrypt, password)", encrypted,
                     "ProxySettingsProvider: failed to encrypt request password");

  const result_t result = AskProxyCredentials(credentials);
  if (result == qon::eCancelled) {
    QON_TRACE(m_tracer, 600) << "Proxy credentials ask action is canceled";
    // Only a cancel leads to a pause. Other failures return below without one, so the next request
    // may ask at once.
    m_pause.Extend();
    return result;
  }
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Can't ask credentials, result is " << qon::ResultText{result};
    return result;
  }
  // This thread already holds the prompt lock. The try-lock succeeds all the same because the
  // mutex is recursive; with a plain one the pause could not be cleared here.
  ResetTimeout();
  return qon::sOk;
}

// Needs the prompt lock, which guards the pause. The first obstacle found is the one that is
// traced.
bool ProxyCredentialsPrompt::MayAsk() const {
  const char* obstacle = nullptr;
  if (!m_pause.IsOver()) {
    obstacle = "Proxy credentials request is canceled due to prompt timeout";
  } else if (m_isStopping) {
    obstacle = "Product is going to stop so operation is canceled";
  } else if (m_product.IsInitMode()) {
    obstacle = "Proxy credentials request is canceled in init mode";
  }
  if (obstacle) QON_TRACE(m_tracer, 700) << obstacle;
  return !obstacle;
}

result_t ProxyCredentialsPrompt::AskProxyCredentials(ProxyCredentials& credentials) {
  const ProxyQuestion question{credentials.userName, credentials.password};
  // Captures the question by value, so the service may call it without depending on the caller's
  // credentials, which the answer overwrites.
  const auto ask = [question](qon::IServiceLocator* locator, qon::IObject* session,
                              qon::anyptr_t& answer) {
    return AskSession(locator, session, question, answer);
  };
  const auto cancel = [](qon::IObject* session) {
    qon::query_interface_cast<IAskProxyCredentials>(session)->Cancel();
  };
  QON_TRACE(m_tracer, 700) << "Asking proxy credentials";
  qon::objptr_t<IAskActionFuture> future;
  result_t result =
      m_askActionService->AskAction(IAskProxyCredentials::iid, ask, cancel, future.Ref());
  QON_TRACE(m_tracer, 700) << "Asking proxy credentials result is " << qon::ResultText{result};
  if (qon::QON_SUCCEEDED(result)) result = WaitForAnswer(*future, credentials);
  // A cancel is an ordinary outcome and is traced by Ask(), so it does not appear as an error
  // here.
  if (!qon::QON_SUCCEEDED(result) && result != qon::eCancelled) {
    QON_TRACE(m_tracer, 300) << "Proxy credentials ask action error - " << qon::ResultText{result};
  }
  return result;
}

result_t ProxyCredentialsPrompt::WaitForAnswer(IAskActionFuture& question,
                                               ProxyCredentials& credentials) {
  QON_TRACE(m_tracer, 700) << "Waiting future proxy credentials";
  // From here until the wait is over Stop() can reach the question and end the wait.
  SetOpenQuestion(&question);
  qon::anyptr_t answer;
  const result_t result = question.WaitForResult(answer);
  SetOpenQuestion(nullptr);
  if (answer) {
    const auto& given = qon::GetRecord<CredentialsAnswer>(answer);
    credentials.userName = given.userName;
    credentials.password = given.password;
  }
  return result;
}

// The product may have begun to stop while the question was on its way.
void ProxyCredentialsPrompt::SetOpenQuestion(qon::objptr_t<IAskActionFuture> question) {
  {
    std::scoped_lock lock(m_questionLock);
    m_question = question;
  }
  if (question && m_isStopping) question->CancelWaiting();
}

void ProxyCredentialsPrompt::Stop() {
  // The flag is set before the question is read, while SetOpenQuestion() stores the question
  // before it reads the flag. So whichever comes first, at least one of the two sees the other and
  // cancels the wait. Swapping either pair could leave the product waiting for the user.
  m_isStopping = true;
  const auto question = qon::CopyUnder(m_questionLock, m_question);
  if (question) question->CancelWaiting();
}

result_t ProxyCredentialsPrompt::ResetTimeout() {
  // Fails when another thread is inside Ask(), and the pause is then left to the outcome of that
  // question.
  const std::unique_lock lock(m_promptLock, std::try_to_lock);
  if (!lock) return qon::sFalse;
  m_pause = {};
  return qon::sOk;
}

void ProxyCredentialsPrompt::CountPromptedCredentials(
    const ProxyServer& server, const ProxyCredentials& answer,
    const ProxyDispatcherQueue::Entries& requests) {
  std::scoped_lock lock(m_answersLock);
  WrongAnswers& wrong = WrongAnswersTo(server);
  // Enters what the requests say was refused with a count of 0. Counts that exist already are
  // kept, so a repeated refusal alone adds nothing.
  for (const auto& entry : requests) wrong.answers.try_emplace(Checksum(entry.request.credentials));
  const std::uint32_t given = Checksum(answer);
  const auto known = wrong.answers.find(given);
  // An answer counts only if the server has refused it before; a new one may be right.
  if (given == 0 || known == wrong.answers.end()) return;
  // Example: "a" is refused and entered with 0. Given again it has 1, and given once more 2, which
  // marks the server as annoying: the third "a" was the last one.
  if (++known->second == kAnnoyingRepetitions) wrong.areAnnoying = true;
}

void ProxyCredentialsPrompt::ForgetAnswers() {
  std::scoped_lock lock(m_answersLock);
  m_wrongAnswers = {};
}

ProxyCredentialsPrompt::WrongAnswers& ProxyCredentialsPrompt::WrongAnswersTo(
    const ProxyServer& server) {
  // Only one server is remembered. Asking about another, even just in IsAnnoyedBy(), drops the
  // counts of the one before.
  if (m_wrongAnswers.server != server) m_wrongAnswers = {.server = server};
  return m_wrongAnswers;
}

bool ProxyCredentialsPrompt::IsAnnoyedBy(const ProxyServer& server) {
  std::scoped_lock lock(m_answersLock);
  return WrongAnswersTo(server).areAnnoying;
}

}  // namespace bl
