// The way by which all statistics leave the product. Whoever has some asks first whether they are
// wanted, and builds the record only then:
//
//   const std::u16string name = GetStatisticsName(ProductUpdateEvent::serid);
//   if (IsStatisticsSendNeeded(locator, name)) SendStatistics(locator, MakeEvent(), name);
//
// The host wants none without the user's consent. What is not wanted or cannot be sent is dropped:
// nothing is kept for later.
#pragma once

#include <string>

#include "platform/qon/service_locator.h"
#include "qon/record.h"

namespace bl {

// "0x" and the digits of the record's id, without leading zeros.
std::u16string GetStatisticsName(qon::SerialId id);

bool IsStatisticsSendNeeded(qon::IServiceLocator* locator, const std::u16string& name);

// Whether the host has taken the record. It is asked once more whether it wants the record.
bool SendStatistics(qon::IServiceLocator* locator, qon::RecordRef record,
                    const std::u16string& name);

}  // namespace bl
