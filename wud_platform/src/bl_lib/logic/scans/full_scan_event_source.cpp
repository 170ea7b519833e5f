#include "full_scan_event_source.h"

#include <algorithm>

#include "platform/tessel/records/task_settings.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

// Types of objects to scan. Memory is one of the parts that make up the machine.
constexpr std::uint32_t kWholeComputer = 0;
constexpr std::uint32_t kParts[] = {4, 5, 8, 9, 14};

bool CoverComputer(const std::vector<tessel::cScanObject>& objects) {
  const auto isScanned = [&](std::uint32_t type) {
    return std::ranges::any_of(objects, [=](const tessel::cScanObject& object) {
      return object.enabled && object.type == type;
    });
  };
  return isScanned(kWholeComputer) || std::ranges::all_of(kParts, isScanned);
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<FullScanCompletedEventSource>(0x67B164D7, Inside<IFullScanEventSource>());

FullScanCompletedEventSource::FullScanCompletedEventSource(LogicEnvironment& environment)
    : Logic(environment, nullptr) {
  Connect(Signals().OnTaskStateChanged, &FullScanCompletedEventSource::OnTaskStateChanged);
}

Connection FullScanCompletedEventSource::SubscribeFullScanEvents(StateChanged handler) {
  return m_onStateChanged.Connect(std::move(handler));
}

void FullScanCompletedEventSource::OnTaskStateChanged(const tessel::cProfileBase& task) {
  if (task.type != tessel::task_type::kOds || m_onStateChanged.IsEmpty()) return;
  if (task.name == tessel::profile::kFullScan || IsFullScanTask(task.m_nRuntimeId)) {
    m_onStateChanged(task);
  }
}

bool FullScanCompletedEventSource::IsFullScanTask(std::uint32_t taskId) const {
  tessel::cODSSettings settings;
  return qon::QON_SUCCEEDED(Environment().GetTM().GetTaskInfo(taskId, settings)) &&
         CoverComputer(settings.objects);
}

}  // namespace bl
