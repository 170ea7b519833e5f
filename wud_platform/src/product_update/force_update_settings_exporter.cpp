#include "wud_platform/src/product_update/force_update_settings_exporter.h"

#include "common/own_folder.h"
#include "common/put_in_place.h"
#include "common/system_owned.h"
#include "platform/qon/activity.h"
#include "platform/qon/host_control.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::product_update {
namespace {

constexpr const char* kSource = "force_update_settings_exporter";
constexpr qon::ClassId kClassId = 0xA352E0E7;
constexpr std::uint32_t kExportSchedule = 0x6A8FA5DE;
using qon::in_seconds::kDay;
constexpr const char16_t* kFileName = u"settings_exported.cfg";

void Check(std::uint32_t line, result_t result) { qon::CheckResult(result, kSource, line); }

}  // namespace

const LogicConstructor kConstructor = Constructs<ForceUpdateSettingsExporter, IPersistentStorage>(
    kClassId, Inside<IForceUpdateSettingsExporter>());

ForceUpdateSettingsExporter::ForceUpdateSettingsExporter(
    LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage)
    : PipelinedLogic(environment, "ProductUpdate"),
      m_shouldSaveSettings(storage, "ForceUpdateSettingsExporter", "ShouldSaveSettings") {
  Connect(Signals().OnProductStateChanged, &ForceUpdateSettingsExporter::OnProductStateChange);
  Connect(Signals().OnStop, &ForceUpdateSettingsExporter::OnGoingToStop);
  Connect(Signals().OnScheduledEvent, &ForceUpdateSettingsExporter::OnSchedule);
  Connect(Signals().OnStartup, &ForceUpdateSettingsExporter::OnStartup);
}

void ForceUpdateSettingsExporter::OnProductStateChange(const ProductStateChange& change) {
  const bool isDue = change.current.contains(state_item::kProductForceUpdateNeedReboot);
  if (!isDue || m_shouldSaveSettings.Get()) return;
  m_shouldSaveSettings.Set(true);
  AddSchedule();
  RequestExport();
}

void ForceUpdateSettingsExporter::OnSchedule(std::uint32_t id) {
  if (id == kExportSchedule) RequestExport();
}

void ForceUpdateSettingsExporter::OnStartup(bool) {
  if (m_shouldSaveSettings.Get()) AddSchedule();
}

void ForceUpdateSettingsExporter::AddSchedule() const {
  Environment().GetScheduler()->SetSimpleSchedule(
      kExportSchedule,
      {.period = kDay, .delay = kDay, .value = 15, .name = "ForceUpdateExportSettingsSchedule"});
}

// Requests that come while an export is on its way add nothing to it.
result_t ForceUpdateSettingsExporter::RequestExport() {
  Work none = Work::kNone;
  if (!m_work.compare_exchange_strong(none, Work::kQueued)) return qon::sOk;
  const bool isQueued = !IsStopping() && PostTask([this] { RunQueuedExport(); }) >= 0;
  Work queued = Work::kQueued;
  if (!isQueued) m_work.compare_exchange_strong(queued, Work::kNone);
  return qon::sOk;
}

void ForceUpdateSettingsExporter::RunQueuedExport() {
  Work queued = Work::kQueued;
  if (!m_work.compare_exchange_strong(queued, Work::kRunning)) return;
  qon::objptr_t<qon::IActivity> activity;
  const auto registry = qon::TryGetInterface<qon::IActivityRegistry>(GetServiceLocator());
  if (registry) registry->Begin(kClassId, activity.Ref());
  Export();
  if (activity) activity->End();
}

// The last chance: an export that only waits for its turn is done here.
void ForceUpdateSettingsExporter::OnGoingToStop() {
  if (!m_shouldSaveSettings.Get()) return;
  if (m_work.exchange(Work::kRunning) != Work::kRunning) Export();
}

void ForceUpdateSettingsExporter::Export() {
  QON_TRACE(Tracer(), 700) << "Export settings started";
  try {
    const std::u16string folder = ExpandEnvironmentString(u"%DataFolder%");
    ExportTo(qon::filesystem::Join(folder, kFileName),
             qon::filesystem::Join(folder, std::u16string(u"~") + kFileName));
    QON_TRACE(Tracer(), 700) << "Export settings succeeded";
  } catch (...) {
    QON_TRACE(Tracer(), 700) << "Export settings failed";
    qon::ManageException(Tracer(), 300, "");
  }
  m_work = Work::kNone;
}

// The last copy stays until the new one is whole. The next version takes it for the system's.
void ForceUpdateSettingsExporter::ExportTo(const std::u16string& path,
                                           const std::u16string& temporary) const {
  const auto settings = qon::GetInterface<qon::ISettingsTransfer>(GetServiceLocator());
  Check(0, MakeOwnFolder(std::u16string(qon::filesystem::GetParentPath(path))));
  if (qon::filesystem::CheckExists(temporary) == qon::sOk) {
    Check(118, RemoveEntry(temporary));
  }
  Check(120, settings->Export(temporary, ""));
  RemoveForeign(path);
  if (!PutInPlace(temporary, path)) {
    Check(125, qon::Win32ErrorToResult(windows::GetLastError()));
  }
}

}  // namespace bl::product_update
