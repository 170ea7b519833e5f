#include "memory_management_logic.h"

#include "platform/product/application_control.h"
#include "platform/product/program_pages.h"
#include "platform/qon/file_factory.h"
#include "platform/qon/system_uptime.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/task_names.h"
#include "platform/windows/process_memory.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

// Milliseconds.
constexpr std::uint32_t kAfterResume = 30'000;
constexpr std::uint32_t kAfterStart = 45'000;
constexpr std::uint32_t kAfterUpdate = 10'000;
constexpr std::uint32_t kGrowthPeriod = 600'000;
constexpr std::uint32_t kReadTimeout = 3000;

constexpr std::uint64_t kBootTime = 6'000'000'000;  // ten minutes, in 100-nanosecond units

}  // namespace

const LogicConstructor kConstructor = Constructs<MemoryManagementLogic>(0xC28C7F89);

MemoryManagementLogic::MemoryManagementLogic(LogicEnvironment& environment)
    : Logic(environment, "memman"),
      m_afterResume(GetServiceLocator(), MakeTrackedHandler(&MemoryManagementLogic::ReadHelper)),
      m_afterStart(GetServiceLocator(), MakeTrackedHandler(&MemoryManagementLogic::TrimCarefully)),
      m_afterUpdate(GetServiceLocator(),
                    MakeTrackedHandler(&MemoryManagementLogic::TrimUnlessAfterBoot)),
      m_growthCheck(GetServiceLocator(),
                    MakeTrackedHandler(&MemoryManagementLogic::TrimWhenGrown)) {
  windows::EnablePrivilege(u"SeProfileSingleProcessPrivilege");
  Connect(Signals().OnStartupDelayed, &MemoryManagementLogic::OnStartupDelayed);
  Connect(Signals().OnStop, &MemoryManagementLogic::OnStop);
  Connect(Signals().OnTaskStateChanged, &MemoryManagementLogic::OnTaskStateChanged);
  SubscribeMessage(tessel::kMachineEventsClass, tessel::kPowerEvent,
                   &MemoryManagementLogic::OnPowerEvent, MessageTarget::kMessageSource);
}

void MemoryManagementLogic::OnStartupDelayed() { StartTimer(m_afterStart, kAfterStart); }

void MemoryManagementLogic::OnStop() {
  for (DelayedCall* timer : {&m_afterResume, &m_afterStart, &m_afterUpdate, &m_growthCheck}) {
    timer->Stop();
  }
}

void MemoryManagementLogic::OnTaskStateChanged(const tessel::cProfileBase& profile) {
  const bool isUpdate = profile.type == tessel::task_type::kUpdater;
  if (isUpdate || profile.type == tessel::task_type::kOds) TrimUnlessAfterBoot();
  if (isUpdate) StartTimer(m_afterUpdate, kAfterUpdate);
}

void MemoryManagementLogic::OnPowerEvent(const tessel::cPowerEvent& event) {
  if (event.code == tessel::PowerEvent::kResume) StartTimer(m_afterResume, kAfterResume);
}

// From now on, whatever it waited for.
void MemoryManagementLogic::StartTimer(DelayedCall& timer, std::uint32_t milliseconds) {
  timer.Cancel();
  timer.Start(milliseconds);
}

void MemoryManagementLogic::TrimCarefully() {
  QON_TRACE(Tracer(), 700) << "CarefulyTrimWorkingSet";
  TrimActivePages();
  FetchHelper();
  FireAsync([this] { FlushAndSetLimit(); });
}

// The limit is 140 % of what the process cannot do without.
void MemoryManagementLogic::FlushAndSetLimit() {
  QON_TRACE(Tracer(), 700) << "FlushModifiedPages";
  windows::FlushModifiedPages();
  const auto workingSet = GetWorkingSet();
  if (!workingSet) return;
  m_workingSetLimit = *workingSet * 7 / 5;
  QON_TRACE(Tracer(), 700) << "The limit for WS size is " << m_workingSetLimit.load();
  StartTimer(m_growthCheck, kGrowthPeriod);
}

void MemoryManagementLogic::TrimWhenGrown() {
  StartTimer(m_growthCheck, kGrowthPeriod);
  if (!IsShortlyAfterBoot() && GetWorkingSet().value_or(0) > m_workingSetLimit) TrimActivePages();
}

// While the machine starts, every program needs the disk.
void MemoryManagementLogic::TrimUnlessAfterBoot() {
  if (!IsShortlyAfterBoot()) TrimActivePages();
}

void MemoryManagementLogic::TrimActivePages() {
  QON_TRACE(Tracer(), 700) << "TrimActivePages";
  windows::EmptyWorkingSet();
}

bool MemoryManagementLogic::IsShortlyAfterBoot() const {
  const auto service = qon::TryGetInterface<system_services::ISystemUptime>(GetServiceLocator());
  std::uint64_t uptime = 0;
  return service && qon::QON_SUCCEEDED(service->GetUptimeFromBoot(uptime)) && uptime < kBootTime;
}

std::optional<std::uint64_t> MemoryManagementLogic::GetWorkingSet() const {
  windows::ProcessMemory memory;
  if (!windows::GetProcessMemoryInfo(memory)) return std::nullopt;
  QON_TRACE(Tracer(), 700) << "Current WS size is " << memory.workingSet;
  return memory.workingSet;
}

std::u16string MemoryManagementLogic::GetHelperPath() const {
  return ExpandEnvironmentString(u"%ProductRoot%") + u"\\ztdw.exe";
}

void MemoryManagementLogic::ReadHelper() {
  const auto files =
      qon::TryGetInterface<qon::IFileFactory>(GetServiceLocator(), qon::IFileFactory::clsid);
  qon::objptr_t<qon::IStream> file;
  if (!files || !qon::QON_SUCCEEDED(files->Open(
                    GetHelperPath(), qon::IFileFactory::kRead, qon::IFileFactory::kShareRead,
                    qon::IFileFactory::Disposition::kOpenExisting,
                    qon::IFileFactory::kNormalAttributes, file.Ref()))) {
    return;
  }
  const auto examiner = qon::TryGetInterface<product::IFileExaminer>(GetServiceLocator());
  if (examiner) examiner->Read(file.Get(), 1, kReadTimeout);
}

// Whoever looks at a program brings its pages back. Nothing of what is found is of interest.
void MemoryManagementLogic::FetchHelper() {
  QON_TRACE(Tracer(), 700) << "RollbackMostUsedActivePages";
  ReadHelper();
  const auto categories = qon::TryGetInterface<product::ICategoryProvider>(
      GetServiceLocator(), product::ICategoryProvider::clsid);
  const auto applications =
      qon::TryGetInterface<product::IApplicationRegistry>(GetServiceLocator());
  qon::objptr_t<qon::IObject> application;
  if (categories && applications &&
      qon::QON_SUCCEEDED(applications->GetApplication(GetHelperPath(), application.Ref()))) {
    qon::objptr_t<product::ICategory> category;
    categories->GetCategory(application.Get(), category.Ref());
  }
  const auto examiner = qon::TryGetInterface<product::IProgramExaminer>(GetServiceLocator());
  if (examiner) examiner->Examine(GetHelperPath(), product::IProgramExaminer::kPages);
}

}  // namespace bl
