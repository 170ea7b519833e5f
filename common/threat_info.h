// What the numbers of the anti-malware component mean in the records of the older framework.
#pragma once

#include <cstdint>

#include "qon/object.h"
#include "qon/variant.h"

namespace bl {

// Types that the records do not know become 0.
std::uint32_t ToRecordObjectType(std::uint32_t objectType);
std::uint32_t DetectStatusToObjectStatus(std::uint32_t detectStatus);

// A property that goes with a threat's source; the query's failure when it has none at all.
qon::result_t GetThreatProperty(qon::IObject& source, std::uint32_t id, qon::variant_t& value);

}  // namespace bl
