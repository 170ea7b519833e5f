// Small questions and conversions of the life cycle.
#pragma once

#include <cstdint>

#include "platform/qon/service_locator.h"
#include "platform/tessel/records/profile.h"
#include "qon/system.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {

// Puts a question to a service of the host, up to three times. The service may be missing, too.
template <class I, class Question>
qon::result_t AskHost(qon::IServiceLocator* locator, Question question) {
  return TryThreeTimes([&] {
    qon::objptr_t<I> service;
    const qon::result_t found = qon::GetInterface(locator, service);
    return qon::QON_SUCCEEDED(found) ? question(*service) : found;
  });
}

// Whether the operating system was exchanged for another, to which the product is not adapted yet.
bool IsOsVersionChanged();
bool IsWorkingOnBattery();
bool IsSelfDefenceAvailable();
// The guard driver's switch: its failed assertions stop the machine, so that a dump is taken.
qon::result_t EnableBsodAssert(qon::IServiceLocator* locator);
const char* PreprocessStateName(std::uint32_t reason);
std::uint64_t ToFileTime(std::uint64_t secondsSince1970, std::uint64_t microseconds);
// Tasks of the product, other than the two profiles that stand for the product and its protection.
bool IsOrdinaryProfile(const tessel::cProfileBase& profile);
// Whether a task in this state has ended, however.
bool IsTaskOver(std::uint32_t state);

}  // namespace bl
