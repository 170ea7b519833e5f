// Once after an installation, and after each exchange of the operating system, has the application
// control look at the drives of the browsers and at the system's files, while nobody waits for it.
// A run that the product's stop interrupts begins anew at the next start.
#pragma once

#include <functional>
#include <memory>

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/src/bl_lib/logic/warm_up/folder_warmup.h"

namespace bl {

enum class Browser : std::uint32_t { kInternetExplorer = 2, kFirefox = 3, kChrome = 4 };

class IntegrityControlWarmer final : public Logic<> {
 public:
  // Gives the path of a browser's program, empty when there is none. On a 64-bit machine there may
  // be a second program.
  using GetBrowserExecutablePath = std::function<std::u16string(Browser browser, bool second)>;

  IntegrityControlWarmer(LogicEnvironment& environment,
                         const qon::objptr_t<IPersistentStorage>& storage,
                         GetBrowserExecutablePath getBrowserPath = {});

 private:
  using Processor = std::shared_ptr<app_ctrl::integrity_control::FolderWarmupProcessor>;
  using Paths = std::vector<std::u16string>;

  void OnPostOsUpgrade();
  void OnDelayedStartup();
  void OnGoingToStop();

  void StartWarmUp();
  void WarmUp();
  void WarmUpBrowserDrives();
  void WarmUpFolder(const std::u16string& folder);
  void WarmUpFiles();
  void WarmUpFile(const std::u16string& path);
  // Null when the work is over.
  Processor GetRunningProcessor();

  Paths ExpandFilePattern(const std::u16string& pattern) const;
  std::u16string ExpandSystemDirMacros(std::u16string pattern) const;
  void SearchPatternSegments(const std::u16string& path, std::u16string_view segments,
                             Paths& files) const;

  const GetBrowserExecutablePath m_getBrowserPath;
  const qon::objptr_t<IPersistentValue> m_isComplete;
  Processor m_processor;  // guarded by the component's lock
};

}  // namespace bl
