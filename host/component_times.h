// Reads from the module's traces how long each component takes to be made, without those that it
// needs and makes on the way.
#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "platform/qon/tracer.h"

class ComponentTimes final : public qon::Object<qon::ITracer> {
 public:
  explicit ComponentTimes(qon::objptr_t<qon::ITracer> tracer) : m_tracer(std::move(tracer)) {}

  qon::result_t GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) override {
    return m_tracer->GetRecordMemory(level, buffer, size);
  }
  void Commit(char* buffer, std::uint32_t length) override;

  std::size_t Count() const;
  // The slowest ones first.
  void Print(std::size_t count) const;

 private:
  using Clock = std::chrono::steady_clock;

  const qon::objptr_t<qon::ITracer> m_tracer;
  mutable std::mutex m_lock;
  std::vector<std::string> m_inTheMaking;  // the last one is at work
  std::map<std::string, Clock::duration> m_times;
  Clock::time_point m_lastChange;
};
