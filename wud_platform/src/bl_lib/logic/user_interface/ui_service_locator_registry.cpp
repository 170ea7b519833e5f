#include "ui_service_locator_registry.h"

#include "platform/qon/system_info.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\ui_service_locator_registry";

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

// Locators are released outside the lock, as that may be a call into their process.
void UIServiceLocatorRegistry::OnStop() {
  LocatorMap released;
  std::scoped_lock lock(Lock());
  m_isStopped = true;
  released.swap(m_locators);
}

result_t UIServiceLocatorRegistry::RegisterServiceLocator(std::uint64_t uiSessionId,
                                                          qon::IServiceLocator* locator) {
  return Guard([&] {
    if (IsStopping()) return qon::eInvalidState;
    QON_TRACE(Tracer(), 700) << "Registering service locator for ui session " << uiSessionId;
    Locator registered = locator;
    {
      std::scoped_lock lock(Lock());
      // The stop may have begun since, and would not take it back any more.
      if (m_isStopped) return qon::eInvalidState;
      std::swap(m_locators[uiSessionId], registered);
    }
    NotifySinksAsync([this](auto task) { FireAsync(std::move(task)); },
                     &IUIServiceLocatorEvents::OnServiceLocatorRegistered, uiSessionId);
    return qon::sOk;
  });
}

result_t UIServiceLocatorRegistry::UnregisterServiceLocator(std::uint64_t uiSessionId) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Unregistering service locator for ui session " << uiSessionId;
    LocatorMap::node_type released;
    std::scoped_lock lock(Lock());
    released = m_locators.extract(uiSessionId);
    return released ? qon::sOk : qon::eNotFound;
  });
}

// A session that has registered no more than a null pointer counts as absent.
result_t UIServiceLocatorRegistry::GetServiceLocator(std::uint64_t uiSessionId,
                                                     qon::IServiceLocator** locator) {
  return Guard([&] {
    qon::Check(locator, kSource, 93);
    std::scoped_lock lock(Lock());
    const auto found = m_locators.find(uiSessionId);
    if (found == m_locators.end() || !found->second) return qon::eNotFound;
    *locator = found->second.Get();
    return static_cast<result_t>((*locator)->AddRef());
  });
}

UIServiceLocatorRegistry::LocatorMap UIServiceLocatorRegistry::GetAll() {
  std::scoped_lock lock(Lock());
  return m_locators;
}

result_t UIServiceLocatorRegistry::GetActiveSessions(std::set<std::uint64_t>& sessions) {
  qon::objptr_t<qon::ISystemInfo> systemInfo;
  result_t result = qon::GetInterface(Environment().GetServiceLocator(), systemInfo);
  std::vector<qon::SessionRecord> records;
  if (qon::QON_SUCCEEDED(result)) result = systemInfo->GetActiveSessions(records);
  if (!qon::QON_SUCCEEDED(result)) return result;
  for (const qon::SessionRecord& record : records) sessions.insert(record.sessionId);
  return sessions.empty() ? qon::eNotFound : qon::sOk;
}

result_t UIServiceLocatorRegistry::GetActiveSessionsServiceLocators(Locators& locators) {
  return Guard([&] {
    std::set<std::uint64_t> sessions;
    const result_t result = GetActiveSessions(sessions);
    if (result == qon::eNotFound) {
      QON_TRACE(Tracer(), 700) << "Active sessions are not found";
    } else if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 300) << "There is an error while obtaining active sessions error : "
                               << qon::ResultText{result};
    }
    if (!qon::QON_SUCCEEDED(result)) return result;

    Locators found;
    for (const std::uint64_t session : sessions) {
      Locator locator;
      if (qon::QON_SUCCEEDED(GetServiceLocator(session, locator.Ref()))) found.push_back(locator);
    }
    locators = std::move(found);
    return locators.empty() ? qon::eNotFound : qon::sOk;
  });
}

result_t UIServiceLocatorRegistry::GetActiveSessionsInterfaces(qon::InterfaceId id,
                                                               qon::ClassId clsid,
                                                               Interfaces& interfaces) {
  return Guard([&] {
    const InterfaceText name{id};
    Locators locators;
    result_t result = GetActiveSessionsServiceLocators(locators);
    if (result == qon::eNotFound) {
      QON_TRACE(Tracer(), 700) << "Active services for iid: " << name << " are not found";
    } else if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 300) << "There is an error while obtaining active services for iid: "
                               << name << " error : " << qon::ResultText{result};
    }
    if (!qon::QON_SUCCEEDED(result)) return result;

    for (const Locator& locator : locators) {
      qon::objptr_t<qon::IObject> found;
      result = locator->GetService(id, clsid, found.RefVoid());
      if (IsRemoteFailure(result)) {
        QON_TRACE(Tracer(), 300) << "Receiving interface with iid: " << name
                                 << " from active sessions is failed with remote error: "
                                 << qon::ResultText{result};
        DropInBackground(locator);
        return result;
      }
      if (result == qon::eNotFound) {
        QON_TRACE(Tracer(), 700) << "Interface with iid: " << name << " is not found";
      } else if (!qon::QON_SUCCEEDED(result)) {
        QON_TRACE(Tracer(), 300) << "Can't get active sessions interfaces for iid: " << name
                                 << ", result - " << qon::ResultText{result};
      }
      if (!qon::QON_SUCCEEDED(result)) return result;
      interfaces.push_back(std::move(found));
    }
    return interfaces.empty() ? qon::eNotFound : qon::sOk;
  });
}

result_t UIServiceLocatorRegistry::GetSessionInterface(std::uint64_t uiSessionId,
                                                       qon::InterfaceId id, qon::ClassId clsid,
                                                       void** out) {
  return Guard([&] {
    qon::Check(out && !*out, kSource, 185);
    Locator locator;
    const result_t result = qon::TraceFailedResult(
        Tracer(), kSource, 189, "GetServiceLocator(uiSessionId, serviceLocator.Ref())",
        GetServiceLocator(uiSessionId, locator.Ref()));
    if (!qon::QON_SUCCEEDED(result)) return result;
    return AskSession(uiSessionId, locator, id, clsid, out);
  });
}

result_t UIServiceLocatorRegistry::GetAllSessionsInterfaces(qon::InterfaceId id, qon::ClassId clsid,
                                                            Interfaces& interfaces) {
  return Guard([&] {
    Interfaces all;
    for (const auto& [session, locator] : GetAll()) {
      qon::objptr_t<qon::IObject> found;
      if (locator && qon::QON_SUCCEEDED(AskSession(session, locator, id, clsid, found.RefVoid()))) {
        all.push_back(std::move(found));
      }
    }
    interfaces = std::move(all);
    return interfaces.empty() ? qon::eNotFound : qon::sOk;
  });
}

// A user interface that cannot be reached any more has no such interface.
result_t UIServiceLocatorRegistry::AskSession(std::uint64_t uiSessionId, const Locator& locator,
                                              qon::InterfaceId id, qon::ClassId clsid, void** out) {
  const result_t result = locator->GetService(id, clsid, out);
  if (!IsRemoteFailure(result)) return result;
  QON_TRACE(Tracer(), 300) << "Receiving interface with iid: " << InterfaceText{id}
                           << " from service locator of session: " << uiSessionId
                           << " is failed with remote error: " << qon::ResultText{result};
  DropInBackground(locator);
  return qon::eNotFound;
}

void UIServiceLocatorRegistry::DropInBackground(const Locator& locator) {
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
  const auto found = std::find_if(m_locators.begin(), m_locators.end(),
                                  [&](const auto& entry) { return entry.second == locator; });
  if (found == m_locators.end()) return qon::eNotFound;
  m_locators.erase(found);
  return qon::sOk;
}

}  // namespace bl
