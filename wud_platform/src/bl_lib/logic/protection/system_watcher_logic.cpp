#include "system_watcher_logic.h"

#include "platform/tessel/task_manager.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<SystemWatcherLogic>(
    0xC4622095, Inside<ISystemWatcherSettings, ISystemWatcherPermissions>());

SystemWatcherLogic::SystemWatcherLogic(LogicEnvironment& environment)
    : Logic(environment, "SystemWatcherLogic") {
  Connect(Signals().OnStop, &SystemWatcherLogic::OnStop);
}

// A system watcher that finds no permissions is no reason to go without all other protection.
result_t SystemWatcherLogic::FinalConstruct() {
  Publish(this, 31);
  return qon::sOk;
}

void SystemWatcherLogic::OnStop() { Publish(nullptr, 45); }

result_t SystemWatcherLogic::Publish(ISystemWatcherPermissions* permissions,
                                     std::uint32_t line) const {
  qon::objptr_t<qon::IServiceRegistration> registration;
  result_t result =
      GetServiceLocator()->QueryInterface(qon::IServiceRegistration::iid, registration.RefVoid());
  if (qon::QON_SUCCEEDED(result)) {
    result = TryThreeTimes([&] {
      return registration->RegisterService(ISystemWatcherPermissions::publishedAs, permissions);
    });
  }
  return qon::TraceFailedResult(Tracer(), "logic\\system_watcher", line,
                                "registration->RegisterService(iid, permissions)", result);
}

result_t SystemWatcherLogic::GetInteractiveMode(bool& interactive) {
  return Guard([&] {
    interactive =
        ReadProductSetting(Environment().Core(), &tessel::cProductSettings::m_bInteractive) != 0;
  });
}

result_t SystemWatcherLogic::CheckProfilePermission() {
  return Guard([&] {
    tessel::cCfg configuration;
    const result_t result = ts_qon::TesselErrorToQonResult(
        Environment().GetTM().GetProfileInfo(tessel::profile::kSystemWatcher, configuration));
    if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 600) << "GetProfileInfo failed: " << qon::ResultText{result};
      return result;
    }
    return configuration.enabled ? kPermitted : qon::eProhibited;
  });
}

}  // namespace bl
