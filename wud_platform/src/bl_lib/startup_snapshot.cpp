/*
 * Records the time in Unix seconds, the calling thread's id and its call stack, cut to the array's
 * length, in one global.
 */
#include "startup_snapshot.h"

#include <execinfo.h>
#include <unistd.h>

#include <iterator>

#include "qon/datetime.h"

namespace bl {

StartupSnapshot g_startupSnapshot;

void SaveStartupSnapshot() {
  g_startupSnapshot.time = qon::FileTimeToUnixSeconds(qon::GetCurrentUtcTime());
  g_startupSnapshot.threadId = static_cast<std::uint32_t>(gettid());
  backtrace(g_startupSnapshot.stack, std::size(g_startupSnapshot.stack));
}

}  // namespace bl
