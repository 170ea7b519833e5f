// Keeps a copy of the user's settings for a new version that replaces this one. From the moment on
// in which such an installation waits for its restart, the copy is made anew every day, on request
// and whenever the product stops.
#pragma once

#include <atomic>

#include "wud_platform/bl/interfaces/force_update_settings_exporter.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl::product_update {

class ForceUpdateSettingsExporter final : public PipelinedLogic<IForceUpdateSettingsExporter> {
 public:
  ForceUpdateSettingsExporter(LogicEnvironment& environment,
                              const qon::objptr_t<IPersistentStorage>& storage);

  result_t RequestExport() override;

 private:
  enum class Work { kNone, kQueued, kRunning };

  void OnProductStateChange(const ProductStateChange& change);
  void OnGoingToStop();
  void OnSchedule(std::uint32_t id);
  void OnStartup(bool);

  void AddSchedule() const;
  void RunQueuedExport();
  void Export();
  void ExportTo(const std::u16string& path, const std::u16string& temporary) const;

  const StoredValue<bool> m_shouldSaveSettings;
  std::atomic<Work> m_work{Work::kNone};
};

}  // namespace bl::product_update
