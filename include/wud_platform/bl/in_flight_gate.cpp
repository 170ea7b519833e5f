#include "wud_platform/bl/in_flight_gate.h"

#include <chrono>
#include <thread>

namespace bl {

std::size_t InFlightGate::Lane() {
  static std::atomic<std::size_t> threads{0};
  thread_local const std::size_t lane = threads++ % kLanes;
  return lane;
}

void InFlightGate::StopAndDrain() {
  m_stopping = true;
  for (Count& count : m_counts) {
    // A call that leaves soon is not worth a sleep; one that waits for a disk is.
    for (int spins = 0; count.value != 0; ++spins) {
      if (spins < 100) {
        std::this_thread::yield();
      } else {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
    }
  }
}

}  // namespace bl
