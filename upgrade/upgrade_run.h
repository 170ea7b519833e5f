// One upgrade, from the file to the running product. A step that fails throws.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "common/temp_file.h"
#include "platform/qon/storage.h"
#include "platform/tessel/task_manager.h"
#include "upgrade/base_settings.h"
#include "upgrade/profiles/profile_tree.h"
#include "upgrade/services/product_configuration.h"
#include "upgrade/settings_upgrader.h"
#include "upgrade/upgrade_context.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"

namespace bl::upgrade {

// The profiles that an upgrade has made. They have to go again when it fails.
class CreatedProfiles {
 public:
  explicit CreatedProfiles(tessel::ITaskManager& tasks) : m_tasks(tasks) {}

  // Copies of a profile; one that is there already stays as it is.
  void Clone(const std::u16string& source, const std::vector<std::u16string>& names);
  void Delete();

 private:
  tessel::ITaskManager& m_tasks;
  std::vector<std::u16string> m_names;
};

class UpgradeRun {
 public:
  UpgradeRun(tessel::ITaskManager& tasks, const ExternalUpgrades& externals,
             CreatedProfiles& created, CopyMode mode,
             qon::objptr_t<IPersistentStorage> persistentValues,
             const std::set<std::u16string>& leaveOut)
      : m_tasks(tasks),
        m_externals(externals),
        m_created(created),
        m_mode(mode),
        m_persistentValues(std::move(persistentValues)),
        m_leaveOut(leaveOut) {}

  // Answers a failure when only the programs that the parental control knows are still to come.
  result_t Run(ISourceFilePreparer* preparer, const std::u16string& path);

 private:
  void Load(ISourceFilePreparer* preparer, const std::u16string& path);
  std::u16string OpenServices(const std::u16string& path);
  void PrepareProfiles();
  void UpgradeProfiles();
  bool HasOldUrlCategories(const std::u16string& profile) const;
  void KeepProfiles();
  void Export();
  void StoreProfiles();
  void KeepKeyboards();

  bool IsBefore15() const { return m_version < 15; }

  tessel::ITaskManager& m_tasks;
  const ExternalUpgrades& m_externals;
  CreatedProfiles& m_created;
  const CopyMode m_mode;
  const qon::objptr_t<IPersistentStorage> m_persistentValues;  // may be null
  const std::set<std::u16string>& m_leaveOut;                  // profiles and services

  bool m_dropPortalData = false;
  // Of a settings file of the newer framework. The storages lie in the copy.
  TempFile m_servicesFile;
  qon::objptr_t<qon::IStorage> m_services;
  qon::objptr_t<qon::IStorage> m_persistentStorage;

  std::shared_ptr<IUpgradeContext> m_settings;
  std::uint8_t m_version = 0;
  tessel::cProfileTree m_product;
  FormerPrograms m_formerPrograms;
  std::vector<ServiceSettings> m_serviceSettings;
  std::vector<ServiceSettings> m_persistentData;
  std::vector<std::u16string> m_exportedNames;
  ServiceNames m_storedServices;
};

}  // namespace bl::upgrade
