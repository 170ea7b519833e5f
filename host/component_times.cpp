/*
 * Hands each trace record on to another tracer and reads on the way the lines that begin and end
 * the making of a component. Makings within one another form a stack, and the time between two
 * such lines goes to the name on top of it.
 */
#include "host/component_times.h"

#include <algorithm>
#include <cstdio>

void ComponentTimes::Commit(char* buffer, std::uint32_t length) {
  constexpr std::string_view kBegin = "Creating logic ", kEnd = "Created logic ";
  const std::string_view line(buffer, length);
  const std::size_t begin = line.find(kBegin), end = line.find(kEnd);
  if (begin != line.npos || end != line.npos) {
    std::scoped_lock lock(m_lock);
    const auto now = Clock::now();
    // If A begins at 0 ms, B at 5, B ends at 8 and A at 10, A gets 5 + 2 = 7 ms and B 3.
    if (!m_inTheMaking.empty()) m_times[m_inTheMaking.back()] += now - m_lastChange;
    m_lastChange = now;
    if (begin != line.npos) {
      const std::string_view name = line.substr(begin + kBegin.size());
      m_inTheMaking.emplace_back(name.substr(0, name.find(" (clsid ")));
    } else if (!m_inTheMaking.empty()) {
      m_inTheMaking.pop_back();
    }
  }
  m_tracer->Commit(buffer, length);
}

std::size_t ComponentTimes::Count() const {
  std::scoped_lock lock(m_lock);
  return m_times.size() - 1;  // what all components share is made like one of them
}

void ComponentTimes::Print(std::size_t count) const {
  std::scoped_lock lock(m_lock);
  std::vector<std::pair<Clock::duration, std::string>> slowest;
  for (const auto& [name, time] : m_times) slowest.emplace_back(time, name);
  // Sorting through reverse iterators puts the longest time first.
  std::sort(slowest.rbegin(), slowest.rend());
  slowest.resize(std::min(slowest.size(), count));
  for (const auto& [time, name] : slowest) {
    std::printf("    %6.2f ms  %s\n", std::chrono::duration<double, std::milli>(time).count(),
                name.c_str());
  }
}
