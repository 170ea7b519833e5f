#include "memory_pattern.h"

#include <sys/resource.h>
#include <unistd.h>

#include <thread>

#include "platform/windows/process_end.h"
#include "platform/windows/process_memory.h"

namespace bl {
namespace {

constexpr std::uint32_t kPatternFault = 0x84A7B94B;
constexpr std::uint32_t kTestFault = 0x84A7B94A;
constexpr int kIdlePriority = 19;

}  // namespace

bool EnableLockMemoryPrivilege(bool enable) {
  return windows::EnablePrivilege(u"SeLockMemoryPrivilege", enable);
}

// A thread may lower its priority but not raise it again, so one of its own does the work.
void CheckMemoryPattern(const MemoryPattern& pattern) {
  std::thread([&pattern] {
    setpriority(PRIO_PROCESS, gettid(), kIdlePriority);
    for (const volatile std::uint32_t& word : pattern) {
      if (word != kMemoryPatternWord) return RaisePatternFault();
    }
  }).join();
}

void RaisePatternFault() { windows::CrashWithMarker(kPatternFault); }
void RaiseTestFault() { windows::CrashWithMarker(kTestFault); }

}  // namespace bl
