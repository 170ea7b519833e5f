#include "reporting/old_store/flush_reportdb.h"

#include "platform/qon/system_info.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/task_names.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<FlushReportdb>(0xF8C0D26F);

FlushReportdb::FlushReportdb(LogicEnvironment& environment) : Logic(environment, "FlushReportdb") {
  Connect(Signals().OnPostInstall, &FlushReportdb::OnPostInstall);
  Connect(Signals().OnTaskStateChanged, &FlushReportdb::OnProfileStateChanged);
  Connect(Signals().OnStop, &FlushReportdb::OnGoingToStop);
}

void FlushReportdb::Flush() {
  QON_TRACE(Tracer(), 600) << "Flush reportdb";
  Environment().SendMessage(tessel::kReportDbClass, tessel::kFlushReportDb);
}

void FlushReportdb::FlushAsync() {
  QON_TRACE(Tracer(), 600) << "Flush reportdb async";
  FireAsync([this] { Flush(); });
}

void FlushReportdb::OnProfileStateChanged(const tessel::cProfileBase& profile) {
  const bool hasEnded =
      profile.state == tessel::kTaskStopped || profile.state == tessel::kTaskCompleted;
  if (hasEnded && profile.type == tessel::task_type::kUpdater && !IsStopping()) FlushAsync();
}

// At once: the component may be gone before a thread of the pool gets to it.
void FlushReportdb::OnGoingToStop() {
  if (ShouldSkipFlush()) {
    QON_TRACE(Tracer(), 600) << "Skip ReportDB flushing";
    return;
  }
  QON_TRACE(Tracer(), 600) << "Flush on going to stop";
  Flush();
}

bool FlushReportdb::ShouldSkipFlush() const {
  const auto system = qon::TryGetInterface<qon::ISystemInfo>(GetServiceLocator());
  std::uint32_t state = 0;
  return system && system->GetState(state) >= 0 && state == 0;
}

}  // namespace bl
