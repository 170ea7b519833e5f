// Carries settings over from the configuration file of an older version: into the product's
// profiles, and from there to its tasks and services.
//
//   CreateSettingsUpgrader(taskManager)->Upgrade(nullptr, u"C:\\...\\install.cfg", 0);
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "platform/tessel/task_manager.h"
#include "qon/record.h"
#include "qon/result.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_settings_upgrader.h"

namespace bl::upgrade {

using qon::result_t;

// Settings of another version that are not in its file: whoever has them uploads them, and a
// handler makes them new. The value goes with them to the handler.
class ExternalUpgrades {
 public:
  ExternalUpgrades();

  void SetUploadedSettings(const std::u16string& profile, qon::anyptr_t settings,
                           std::uint32_t value);
  bool HasUploadedSettings(const std::u16string& profile) const;

  // Throws when settings cannot be upgraded.
  void UpgradeExternalProfiles(tessel::cProfileTree& product) const;

 private:
  struct Entry {
    std::function<void(qon::RecordRef old, qon::anyptr_t& upgraded, std::uint32_t value)> handler;
    qon::anyptr_t uploaded;
    std::uint32_t value = 0;
  };
  std::map<std::u16string, Entry> m_entries;  // by profile
};

class SettingsUpgrader {
 public:
  SettingsUpgrader(tessel::ITaskManager& tasks, qon::objptr_t<IPersistentStorage> persistentValues)
      : m_tasks(tasks), m_persistentValues(std::move(persistentValues)) {}

  ExternalUpgrades& Externals() { return m_externals; }

  // The modes are those of IProductSettingsUpgrader. Settings that a task or the keyboards have
  // refused are a failure. After a failure the profiles that were made on the way are gone again,
  // and so are all temporary files; what the running product got by then stays with it. The
  // profiles and services in `leaveOut` keep what they have.
  result_t Upgrade(ISourceFilePreparer* preparer, const std::u16string& path, std::uint32_t mode,
                   const std::set<std::u16string>& leaveOut = {});

 private:
  tessel::ITaskManager& m_tasks;
  const qon::objptr_t<IPersistentStorage> m_persistentValues;
  ExternalUpgrades m_externals;
};

// Empty without a task manager. In the persistent values it notes down what the product need not
// set any more.
std::shared_ptr<SettingsUpgrader> CreateSettingsUpgrader(
    tessel::ITaskManager* taskManager, qon::objptr_t<IPersistentStorage> persistentValues = {});

}  // namespace bl::upgrade
