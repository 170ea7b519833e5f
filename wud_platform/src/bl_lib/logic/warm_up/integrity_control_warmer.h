// Once after an installation, and after each exchange of the operating system, has the application
// control look at the drives of the browsers and at the system's files, while nobody waits for it.
// A run that the product's stop interrupts begins anew at the next start.
#pragma once

#include <memory>

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/src/bl_lib/logic/warm_up/folder_warmup.h"

namespace bl {

class IntegrityControlWarmer final : public Logic<> {
 public:
  IntegrityControlWarmer(LogicEnvironment& environment,
                         const qon::objptr_t<IPersistentStorage>& storage);

 private:
  using Processor = app_ctrl::integrity_control::FolderWarmupProcessor;
  using FilePatterns = qon::objptr_t<product::IWarmupFilePatterns>;
  using Paths = std::vector<std::u16string>;

  void OnPostOsUpgrade();
  void OnDelayedStartup();
  void OnGoingToStop();

  void StartWarmUp();
  void WarmUp(Processor& processor, const FilePatterns& filePatterns);
  void WarmUpBrowserDrives(Processor& processor);
  void WarmUpFolder(Processor& processor, const std::u16string& folder);
  void WarmUpFiles(Processor& processor, const FilePatterns& filePatterns);
  void WarmUpFile(Processor& processor, const std::u16string& path);

  Paths ExpandFilePattern(const std::u16string& pattern) const;
  std::u16string ExpandSystemDirMacros(std::u16string pattern) const;
  void SearchPatternSegments(const std::u16string& path, std::u16string_view segments,
                             Paths& files) const;

  const StoredValue<bool> m_isComplete;
  // Of the one run that goes on, if any; guarded by the component's lock.
  std::shared_ptr<Processor> m_processor;
};

}  // namespace bl
