#include "nyq_network_settings_notification.h"

#include "platform/qon/host_control.h"
#include "platform/tessel/messages.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<NyqNetworkSettingsNotification>(0xFFF824B3);

NyqNetworkSettingsNotification::NyqNetworkSettingsNotification(LogicEnvironment& environment)
    : Logic(environment, "NyqNetworkSettingsNotification") {}

// Without the events there is still the end of a sleep.
result_t NyqNetworkSettingsNotification::FinalConstruct() {
  const auto source = std::make_shared<qon::objptr_t<qon::ISettingsEvents>>();
  SubscribeEvents(
      [this, source] {
        *source = qon::TryGetInterface<qon::ISettingsEvents>(GetServiceLocator());
        return *source ? (*source)->Subscribe("bl.ProxySettingsProvider", this) : qon::eNotFound;
      },
      [this, source] { return (*source)->Unsubscribe(this); }, qon::ISettingsEventsSink::iid);
  SubscribeMessage(tessel::kMachineEventsClass, tessel::kPowerEvent,
                   &NyqNetworkSettingsNotification::OnPowerEvent);
  return qon::sOk;
}

result_t NyqNetworkSettingsNotification::OnSettingsChanged(const std::string&,
                                                           const qon::anyptr_t&) {
  QON_TRACE(Tracer(), 700) << "Proxy settings changed";
  NotifyClient();
  return qon::sOk;
}

void NyqNetworkSettingsNotification::OnPowerEvent(const tessel::cPowerEvent& event) {
  if (event.code == tessel::PowerEvent::kResume) NotifyClient();
}

void NyqNetworkSettingsNotification::NotifyClient() {
  QON_TRACE(Tracer(), 700) << "Perform Nyq notification";
  Guard([&] {
    qon::objptr_t<qon::INyqNotification> client;
    qon::CheckResult(qon::GetInterface(GetServiceLocator(), client),
                     "logic\\nyq_network_settings_notification", 62);
    client->Notify();
  });
}

}  // namespace bl
