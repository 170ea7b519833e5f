// How a machine's life has gone, line by line: lives in which something fails are compared with a
// healthy one.
#pragma once

#include "ferrin/src/bl_fe/testing/life_apart.h"
#include "ferrin/src/bl_fe/testing/machine_life.h"

namespace bl {

using Lines = std::vector<std::string>;

// Begins the lines that a life tells of itself. They are not compared.
inline const std::string kNoted = "noted ";

// The days in which something may fail. Both hear of the number of each.
void LiveFourDays(MachineLife& life, const std::function<void(int)>& begin,
                  const std::function<void(int)>& end);
// Lives one more day, and tells what the host was told to do, what the user sees in the evening,
// what is planned, and all that the host remembers.
void TellOfOneMoreDay(MachineLife& life, const Tell& tell);

// The lines that are missing in a life, and those that are there instead. Both are in order.
Lines Compare(const Lines& healthy, const Lines& life);

}  // namespace bl
