/*
 * Keeps the service locator of each user interface session and fetches interfaces from one
 * session, from the active ones or from all. Queries copy the entries under the lock and call the
 * locators without it, through Ask, so that a slow user interface does not block the registry.
 * Which sessions are active comes from ISystemInfo and is matched with the registered ones. A
 * locator that fails remotely counts as having no such interface and is dropped in the background.
 * After OnStop no registration is accepted.
 */
#include "ui_service_locator_registry.h"

#include "platform/qon/system_info.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\ui_service_locator_registry";

// Gives interface ids a trace format of their own without an operator for the id type itself.
struct InterfaceText {
  qon::InterfaceId id;
};
qon::TraceStream& operator<<(qon::TraceStream& stream, InterfaceText text) {
  return stream << "{iid:" << qon::Hex(text.id) << "}";
}

}  // namespace

const LogicConstructor kConstructor = Constructs<UIServiceLocatorRegistry>(0xAB58ECBF);

UIServiceLocatorRegistry::UIServiceLocatorRegistry(LogicEnvironment& environment)
    : Logic(environment, "UIServiceLocatorRegistry") {
  Connect(Signals().OnStop, &UIServiceLocatorRegistry::OnStop);
}

void UIServiceLocatorRegistry::OnStop() {
  // Declared before the lock and so destroyed after it: the locators are released when the lock is
  // free again. The flag is set in the same locked step as the swap, so no registration slips in
  // between.
  UserInterfaces released;
  std::scoped_lock lock(Lock());
  m_isStopped = true;
  released.swap(m_userInterfaces);
}

result_t UIServiceLocatorRegistry::RegisterServiceLocator(std::uint64_t uiSessionId,
                                                          qon::IServiceLocator* locator) {
  return Guard([&] {
    if (IsStopping()) return qon::eInvalidState;
    QON_TRACE(Tracer(), 700) << "Registering service locator for ui session " << uiSessionId;
    // A null locator is stored as well and hidden by the queries. Each registration gets its own
    // OutsideCalls, so a new user interface does not share those of the one it replaces.
    UserInterface registered{locator ? HoldOutside(*locator) : nullptr, locator,
                             std::make_shared<OutsideCalls>()};
    {
      std::scoped_lock lock(Lock());
      // The stop may have begun since, and would not take it back any more.
      if (m_isStopped) return qon::eInvalidState;
      // The former entry, if there was one, ends up in registered and is released after the lock,
      // at the end of the guarded function.
      std::swap(m_userInterfaces[uiSessionId], registered);
    }
    // Told after the entry is in the map, so that a listener that asks back at once finds the new
    // locator.
    TellAsync(GetListeners(), &IUIServiceLocatorEvents::OnServiceLocatorRegistered, uiSessionId);
    return qon::sOk;
  });
}

result_t UIServiceLocatorRegistry::UnregisterServiceLocator(std::uint64_t uiSessionId) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Unregistering service locator for ui session " << uiSessionId;
    // Declared before the lock for the same reason as in OnStop: extract takes the entry out
    // without destroying it, and its references go when the lock is free.
    UserInterfaces::node_type released;
    std::scoped_lock lock(Lock());
    released = m_userInterfaces.extract(uiSessionId);
    return released ? qon::sOk : qon::eNotFound;
  });
}

// A session that has registered no more than a null pointer counts as absent.
result_t UIServiceLocatorRegistry::GetServiceLocator(std::uint64_t uiSessionId,
                                                     qon::IServiceLocator** locator) {
  return Guard([&] {
    qon::Check(locator, kSource, 93);
    // Held until AddRef is done, or another thread could unregister the session and release the
    // locator before the caller has a reference.
    std::scoped_lock lock(Lock());
    const auto found = m_userInterfaces.find(uiSessionId);
    if (found == m_userInterfaces.end() || !found->second.locator) return qon::eNotFound;
    *locator = found->second.locator.Get();
    // Success is whatever AddRef returns and need not equal sOk.
    return static_cast<result_t>((*locator)->AddRef());
  });
}

// The copy shares the locators and their OutsideCalls with the map. Callers can therefore use it
// without the lock, even if a session unregisters meanwhile.
UIServiceLocatorRegistry::UserInterfaces UIServiceLocatorRegistry::GetAll() {
  std::scoped_lock lock(Lock());
  UserInterfaces all = m_userInterfaces;
  std::erase_if(all, [](const auto& entry) { return !entry.second.locator; });
  return all;
}

result_t UIServiceLocatorRegistry::GetActiveSessions(std::set<std::uint64_t>& sessions) {
  qon::objptr_t<qon::ISystemInfo> systemInfo;
  // Goes through Environment() because the method with two parameters in this class hides the
  // inherited GetServiceLocator().
  result_t result = qon::GetInterface(Environment().GetServiceLocator(), systemInfo);
  std::vector<qon::SessionRecord> records;
  if (qon::QON_SUCCEEDED(result)) result = systemInfo->GetActiveSessions(records);
  if (!qon::QON_SUCCEEDED(result)) return result;
  // Expects an empty set from the caller, since the emptiness checked next decides the result.
  for (const qon::SessionRecord& record : records) sessions.insert(record.sessionId);
  return sessions.empty() ? qon::eNotFound : qon::sOk;
}

result_t UIServiceLocatorRegistry::GetActive(UserInterfaces& active) {
  std::set<std::uint64_t> sessions;
  const result_t result = GetActiveSessions(sessions);
  if (result == qon::eNotFound) {
    QON_TRACE(Tracer(), 700) << "Active sessions are not found";
  } else if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "There is an error while obtaining active sessions error : "
                             << qon::ResultText{result};
  }
  if (!qon::QON_SUCCEEDED(result)) return result;
  active = GetAll();
  // With sessions 1 and 2 active and 2 and 3 registered, 2 remains. No active session and no
  // registered one among them both give eNotFound.
  std::erase_if(active, [&](const auto& entry) { return !sessions.contains(entry.first); });
  return active.empty() ? qon::eNotFound : qon::sOk;
}

result_t UIServiceLocatorRegistry::GetActiveSessionsServiceLocators(Locators& locators) {
  return Guard([&] {
    UserInterfaces active;
    const result_t result = GetActive(active);
    // eNotFound goes on and leaves the caller an empty list; with other failures the caller's list
    // stays as it was.
    if (!qon::QON_SUCCEEDED(result) && result != qon::eNotFound) return result;
    Locators found;
    for (const auto& [session, userInterface] : active) found.push_back(userInterface.locator);
    locators = std::move(found);
    return result;
  });
}

result_t UIServiceLocatorRegistry::GetActiveSessionsInterfaces(qon::InterfaceId id,
                                                               qon::ClassId clsid,
                                                               Interfaces& interfaces) {
  return Guard([&] {
    const InterfaceText name{id};
    UserInterfaces active;
    result_t result = GetActive(active);
    if (result == qon::eNotFound) {
      QON_TRACE(Tracer(), 700) << "Active services for iid: " << name << " are not found";
    } else if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 300) << "There is an error while obtaining active services for iid: "
                               << name << " error : " << qon::ResultText{result};
    }
    if (!qon::QON_SUCCEEDED(result)) return result;

    // One without the interface, or one that fails, keeps nobody else from being found.
    const std::size_t before = interfaces.size();
    for (Answer& answer : Ask(active, id, clsid)) {
      result = answer.result;
      if (qon::QON_SUCCEEDED(result)) interfaces.push_back(std::move(answer.object));
    }
    // The results are appended to what the caller already has, so growth decides and not
    // emptiness. If nothing was added, the result of the last session asked is returned:
    // eAccessDenied followed by eNotFound gives eNotFound.
    return interfaces.size() > before ? qon::sOk : result;
  });
}

result_t UIServiceLocatorRegistry::GetSessionInterface(std::uint64_t uiSessionId,
                                                       qon::InterfaceId id, qon::ClassId clsid,
                                                       void** out) {
  return Guard([&] {
    // The caller must pass a pointer to a null pointer, as an object already in there would be
    // overwritten without being released.
    qon::Check(out && !*out, kSource, 185);
    UserInterfaces one = GetAll();
    // At most one entry is left, as session ids are keys of the map.
    std::erase_if(one, [&](const auto& entry) { return entry.first != uiSessionId; });
    const result_t known = qon::TraceFailedResult(
        Tracer(), kSource, 189, "GetServiceLocator(uiSessionId, serviceLocator.Ref())",
        one.empty() ? qon::eNotFound : qon::sOk);
    if (!qon::QON_SUCCEEDED(known)) return known;
    // Ask gives one answer for each entry, and the empty case has returned above, so front()
    // exists.
    Answer answer = std::move(Ask(one, id, clsid).front());
    *out = answer.object.Detach();
    return answer.result;
  });
}

result_t UIServiceLocatorRegistry::GetAllSessionsInterfaces(qon::InterfaceId id, qon::ClassId clsid,
                                                            Interfaces& interfaces) {
  return Guard([&] {
    Interfaces all;
    for (Answer& answer : Ask(GetAll(), id, clsid)) {
      if (qon::QON_SUCCEEDED(answer.result)) all.push_back(std::move(answer.object));
    }
    // Unlike GetActiveSessionsInterfaces, this replaces the caller's list, also with an empty one,
    // and does not pass on why a session failed.
    interfaces = std::move(all);
    return interfaces.empty() ? qon::eNotFound : qon::sOk;
  });
}

// All are asked at once and waited for together. A user interface that cannot be reached any more
// has no such interface.
std::vector<UIServiceLocatorRegistry::Answer> UIServiceLocatorRegistry::Ask(
    const UserInterfaces& userInterfaces, qon::InterfaceId id, qon::ClassId clsid) {
  // The answer is shared with the call, which may still be running when Ask has given up and
  // returned. It then writes into memory that it owns itself.
  struct Question {
    std::uint64_t call;
    std::shared_ptr<Answer> answer = std::make_shared<Answer>();
  };
  std::vector<Question> questions;
  for (const auto& [session, userInterface] : userInterfaces) {
    Question& question = questions.emplace_back();
    // Everything is captured by value for the same reason: a late call must not depend on the
    // caller's map. The hold is not used in the call but has to last as long as it.
    question.call = userInterface.calls->Add(
        [id, clsid, hold = userInterface.hold, locator = userInterface.locator,
         answer = question.answer, tracer = qon::objptr_t<qon::ITracer>(Tracer())] {
          answer->result = qon::Guard(tracer.Get(), [&] {
            return locator->GetService(id, clsid, answer->object.RefVoid());
          });
        });
  }

  std::vector<Answer> answers;
  // One deadline for all: three user interfaces that hang cost kPatience once, not three times.
  const auto patienceEnds = OutsideCalls::Clock::now() + OutsideCalls::kPatience;
  auto question = questions.begin();
  // Goes through the same map as the loop above, so the questions come in the same order and the
  // iterator keeps step.
  for (const auto& [session, userInterface] : userInterfaces) {
    const bool isAnswered = userInterface.calls->Wait(question->call, patienceEnds);
    // After a timeout the shared answer is left alone, because the call may be writing to it at
    // this moment. A new one with eTimeout takes its place.
    Answer answer = isAnswered ? std::move(*question->answer) : Answer{qon::eTimeout};
    if (!qon::QON_SUCCEEDED(answer.result) || IsRemoteFailure(answer.result)) {
      TraceFailure(session, id, answer.result);
    }
    // The user interface behind this locator can no longer be reached, so it is taken out of the
    // registry. A timeout does not lead here unless IsRemoteFailure counts it as one.
    if (IsRemoteFailure(answer.result)) {
      DropInBackground(userInterface.locator);
      answer = {qon::eNotFound};
    }
    // It may claim to have what it does not hand over.
    if (qon::QON_SUCCEEDED(answer.result) && !answer.object) answer.result = qon::eNotFound;
    answers.push_back(std::move(answer));
    ++question;
  }
  return answers;
}

// A missing interface is an ordinary answer and is traced at level 700, real failures at 300.
void UIServiceLocatorRegistry::TraceFailure(std::uint64_t uiSessionId, qon::InterfaceId id,
                                            result_t result) const {
  if (result == qon::eNotFound) {
    QON_TRACE(Tracer(), 700) << "Interface with iid: " << InterfaceText{id} << " is not found";
  } else if (IsRemoteFailure(result)) {
    QON_TRACE(Tracer(), 300) << "Receiving interface with iid: " << InterfaceText{id}
                             << " from service locator of session: " << uiSessionId
                             << " is failed with remote error: " << qon::ResultText{result};
  } else {
    QON_TRACE(Tracer(), 300) << "Can't get active sessions interfaces for iid: "
                             << InterfaceText{id} << ", result - " << qon::ResultText{result};
  }
}

void UIServiceLocatorRegistry::DropInBackground(const Locator& locator) {
  // The captured locator keeps the object alive, so its address cannot pass to a new locator
  // before Drop compares the two.
  FireAsync([this, locator] {
    const result_t result = Drop(locator);
    if (qon::QON_SUCCEEDED(result)) return;
    QON_TRACE(ModuleTracer(), 300)
        << "Can't unregister service locator with error: " << qon::ResultText{result};
  });
}

// The session may have registered a new locator since; that one stays.
result_t UIServiceLocatorRegistry::Drop(const Locator& locator) {
  std::scoped_lock lock(Lock());
  const auto found =
      std::find_if(m_userInterfaces.begin(), m_userInterfaces.end(),
                   [&](const auto& entry) { return entry.second.locator == locator; });
  if (found == m_userInterfaces.end()) return qon::eNotFound;
  // The caller's reference outlasts this, so erasing the entry under the lock does not release the
  // last one to the locator.
  m_userInterfaces.erase(found);
  return qon::sOk;
}

}  // namespace bl
