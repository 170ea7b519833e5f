// A host that is busy refuses a call that it takes a moment later.
#pragma once

#include "platform/qon/settings_manager.h"
#include "qon/exception.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"

namespace bl::upgrade {

// Not every edition has every task and service: to lack one is no refusal.
inline bool IsRefused(qon::result_t result) {
  return !qon::QON_SUCCEEDED(result) && result != qon::ISettingsManager::eSettingsNotFound &&
         ts_qon::TesselErrorToQonResult(result) != qon::eNotFound;
}

// Asks three times at most. What the call throws counts as its refusal.
template <class Call>
qon::result_t Insist(const Call& call) {
  qon::result_t result = qon::sOk;
  TryThreeTimes([&] {
    result = qon::Guard(ModuleTracer().Get(), call);
    return IsRefused(result) ? result : qon::sOk;
  });
  return result;
}

}  // namespace bl::upgrade
