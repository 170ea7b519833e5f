// Lives that a power cut ends at any moment. Each is a process of its own:
//
//   const End end = LiveOnce([&] {
//     MachineLife life(drives);
//     CutPowerAfter(records, life);
//     life.Start();
//     …
//   });
#pragma once

#include <functional>

#include "ferrin/src/bl_fe/testing/machine_life.h"

namespace bl {

enum class End { kOfPower, kOfLife, kByFailure };

// What it throws is a failure, and told.
End LiveOnce(const std::function<void()>& life);
// With the record of that number that the product traces.
void CutPowerAfter(int records, MachineLife& life);

}  // namespace bl
