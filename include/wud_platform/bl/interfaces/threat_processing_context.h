// How a threat is to be processed. It reaches the anti-malware component as a property bag and
// comes back with the question about the threat.
#pragma once

#include <cstdint>

namespace bl {

struct ThreatProcessingContext {
  std::uint32_t ProcessingMode = 0;
  bool CancelActiveDisinfection = false;
};

// The fields in the bag: a 32-bit number and a bool.
enum class threat_processing_property_id : std::uint32_t {
  ProcessingMode = 0,
  CancelActiveDisinfection = 1,
};

}  // namespace bl
