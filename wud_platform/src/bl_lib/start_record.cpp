#include "start_record.h"

#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "qon/trace.h"
#include "startup_helpers.h"
#include "wud_platform/bl/text_scanner.h"

namespace bl {
namespace {

using qon::in_file_time::kMillisecond;
constexpr std::uint64_t kNeverStarted = ~std::uint64_t{0};

// What is stored may be any number; the start does not depend on it.
std::u16string DescribeTime(std::uint64_t time) {
  windows::SystemTime fields;
  return windows::FileTimeToSystemTime(time, fields) ? qon::FormatFileTimeUtc(time) : u"unknown";
}

}  // namespace

StartRecord::StartRecord(LogicEnvironment& environment,
                         const qon::objptr_t<IPersistentStorage>& storage)
    : LogicAccessories(environment),
      m_time(storage, "", "LastStart", kNeverStarted),
      m_isFirst(storage, "", "FirstStartDue") {}

void StartRecord::Begin(IRebootCounters& reboots, qon::ITracer* tracer) {
  m_tick = windows::GetTickCount64();
  const std::uint64_t now = windows::GetSystemTimeAsFileTime();
  const auto last = m_time.Get();
  const std::uint64_t osStart = now - m_tick * kMillisecond;
  QON_TRACE(tracer, 700) << "Current time is " << qon::FormatFileTimeUtc(now);
  QON_TRACE(tracer, 700) << "Last start time is " << DescribeTime(last);
  QON_TRACE(tracer, 700) << "OS start time is " << qon::FormatFileTimeUtc(osStart);

  if (last == kNeverStarted) {
    m_kind = StartKind::kFirstSinceInstall;
    const std::u16string installDate = GetEnvironmentString(u"InstallDate");
    if (!installDate.empty()) {
      const std::uint64_t install = ToFileTime(ParseUnsigned(installDate), 0);
      m_isAfterReboot = osStart > install;
      QON_TRACE(tracer, 700) << "Install time is " << qon::FormatFileTimeUtc(install);
    }
    reboots.SetFirstStartInUserMode(now);
  } else if (osStart > last || last > now) {
    // A last start that lies ahead: the machine has lost the time while it was off.
    m_kind = StartKind::kAfterReboot;
    m_isAfterReboot = true;
  }
  if (m_isAfterReboot) QON_TRACE(tracer, 700) << "Start after reboot";
  // This start may end before the components hear of it. Then the next one is the first for them.
  if (m_kind != StartKind::kOrdinary) m_isFirst.Set(true);
  if (m_isAfterReboot) {
    QON_TRACE(tracer, 700) << "First start after reboot";
    reboots.IncrementRebootsSinceInstall();
    if (m_kind == StartKind::kAfterReboot) reboots.IncrementRebootsInUserMode();
  }
  m_time.Set(now);  // at the end: from now on the restart is forgotten
  QON_TRACE(tracer, 700) << "There were " << reboots.GetRebootsSinceInstall()
                         << " reboots since install (" << reboots.GetRebootsInUserMode()
                         << " in user mode)";
}

// The next start compares its time with that of this one.
void StartRecord::OnClockSet() {
  const std::uint64_t sinceStart = (windows::GetTickCount64() - m_tick) * kMillisecond;
  m_time.Set(windows::GetSystemTimeAsFileTime() - sinceStart);
}

}  // namespace bl
