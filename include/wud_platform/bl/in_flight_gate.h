// Lets a component stop only after the calls in progress have left it.
//
// Calls are counted in several places, so that threads that pass the gate at the same time do not
// wait for one another's cache line.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

namespace bl {

class InFlightGate {
 public:
  // One call through the gate. It is let in unless the component is stopping; the component must
  // not be touched otherwise.
  class Pass {
   public:
    explicit Pass(InFlightGate& gate) : m_count(gate.m_counts[Lane()].value) {
      ++m_count;
      m_entered = !gate.m_stopping;
    }
    ~Pass() { --m_count; }
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;
    explicit operator bool() const { return m_entered; }

   private:
    std::atomic<std::int32_t>& m_count;
    bool m_entered;
  };

  bool IsStopping() const { return m_stopping; }
  // Refuses new calls and returns when the last one has left. Never from inside such a call.
  void StopAndDrain();

 private:
  static constexpr std::size_t kLanes = 16;
  static std::size_t Lane();

  struct alignas(64) Count {
    std::atomic<std::int32_t> value{0};
  };
  std::array<Count, kLanes> m_counts;
  std::atomic<bool> m_stopping{false};
};

}  // namespace bl
