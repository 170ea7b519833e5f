// Tells the profiles whose settings are decided for them from all others.
#pragma once

#include <cstdint>

#include "platform/tessel/records/profile.h"
#include "qon/object.h"

namespace bl {

struct IProfilePolicy : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xB42D0D49;
  // Policies may look at more than the profile; this one doesn't.
  virtual qon::result_t Decide(std::uint32_t reserved1, const tessel::cProfileBase& profile,
                               std::uint32_t reserved2, std::uint32_t& answer) {
    return qon::eNotImplemented;
  }
};

// Answers 1 for protection and what goes with it, else 0.
qon::objptr_t<IProfilePolicy> CreateListedProfilesPolicy();

}  // namespace bl
