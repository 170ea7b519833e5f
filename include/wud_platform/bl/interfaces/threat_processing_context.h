// How a threat is to be processed. It reaches the anti-malware component as a property bag and
// comes back with the question about the threat.
#pragma once

#include "wud_platform/bl/interfaces/property_bag.h"

namespace bl {

struct ThreatProcessingContext {
  std::uint32_t ProcessingMode = 0;
  bool CancelActiveDisinfection = false;

  qon::objptr_t<IPropertyBag> ToPropertyBag() const;
  // A bag that lacks one of the two, or is missing itself, gives a context of zeros.
  static ThreatProcessingContext FromPropertyBag(IPropertyBag* bag);
};

}  // namespace bl
