// Brings a configuration to the running product: to its tasks and to the services of its host.
#pragma once

#include <set>
#include <string>

#include "platform/product/settings_export.h"
#include "platform/tessel/records/hips_settings.h"
#include "upgrade/profiles/profile_tree.h"

namespace bl::upgrade {

// The parental control knows programs by their ids.
struct FormerPrograms {
  tessel::CHipsSettings settings;   // with the ids that they had
  qon::result_t result = qon::sOk;  // a failure if somebody could not tell the present ones
};

// Stops at the first thing that the configuration or the host cannot give; a task or service that
// refuses its settings is left out. The named tasks are also stopped or started when the
// configuration switches them off or on; others only hear whether they may start. Those in
// `leaveOut` keep what they have. Adds the services that have taken their settings to
// `storedServices`. The ids of `programs` are replaced by the present ones. Who does not get them
// has all else.
qon::result_t ApplyProductConfig(product::IProductConfig& configuration,
                                 const std::set<std::u16string>& tasksStartStopOnEnabledChanged,
                                 const std::set<std::u16string>& leaveOut = {},
                                 ServiceNames* storedServices = nullptr,
                                 FormerPrograms* programs = nullptr);

}  // namespace bl::upgrade
