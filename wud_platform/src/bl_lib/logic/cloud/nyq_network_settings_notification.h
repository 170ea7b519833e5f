// Tells the client of the cloud network when the way to its servers may have changed: with the
// settings of the proxy, and after a sleep of the machine.
#pragma once

#include "platform/qon/service_hooks.h"
#include "platform/tessel/records/requests.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class NyqNetworkSettingsNotification final : public Logic<qon::ISettingsEventsSink> {
 public:
  explicit NyqNetworkSettingsNotification(LogicEnvironment& environment);

  result_t FinalConstruct() override;
  result_t OnSettingsChanged(const std::string& service, const qon::anyptr_t& settings) override;
  result_t OnSettingsRemoved(const std::string&) override { return qon::sOk; }

 private:
  void OnPowerEvent(const tessel::cPowerEvent& event);
  void NotifyClient();
};

}  // namespace bl
