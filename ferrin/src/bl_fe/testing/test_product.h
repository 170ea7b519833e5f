// The whole product in a test: the module, loaded into a healthy host as the real one loads it.
//
//   TestProduct product;
//   product.Load();
//   product.SendStartup();
//   product.GetService<IEula>()->Accept();
//   product.Unload();
//
// It runs the code that is linked into the test, unless `module` names that of a loaded library.
#pragma once

#include <memory>

#include "platform/qon/service_hooks.h"
#include "platform/tessel/records/hips_settings.h"
#include "platform/testing/product_host.h"
#include "platform/testing/tessel.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/notification_ids.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/exports.h"
#include "wud_platform/src/bl_lib/plugin_entry.h"

namespace bl {

class TestProduct : public fake::ProductHost {
 public:
  // Goes on with the drives of a former life of the machine, if there are any.
  explicit TestProduct(const fake::DriveRoot* former = nullptr);
  ~TestProduct();

  // The host's steps. Results are the core's.
  qon::result_t Load();
  qon::result_t SendStartup();
  qon::result_t SendPrepareToStop();
  void Unload();

  // What the module offers to the rest of the product.
  template <class I>
  qon::objptr_t<I> GetService() const {
    return qon::GetInterface<I>(Locator());
  }

  // The user at the console, whose user interface this process is.
  std::string UserSid() const;
  void ConnectUserInterface();
  // What is shown to him next; eNtfNone when there is nothing.
  enNotification PopBalloon();

  // The engine tells of its databases at each start and after each update.
  void LoadBases(std::uint64_t time);
  void FinishUpdate(tessel::TaskState state);
  // The maker's rules for programs, which come with the databases.
  void WriteMakersRules(const tessel::CHipsSettings& rules);

  struct {
    tessel::PluginEntry entry = &TesselPluginEntry;
    qon::GetObjectFactory getObjectFactory = &qonGetObjectFactory;
  } module;

  // Of the linked code only.
  BlCore& Core() const { return *static_cast<BlCore*>(m_core.get()); }
  template <class Settings, class Value>
  void ChangeSetting(Value Settings::*setting, const std::type_identity_t<Value>& value) {
    ProductSyncDataAccessor(&Core(), true).GetData().GetStateData().Set(setting, value);
  }

 private:
  fake::UserInterface m_userInterface;
  tessel::Object m_messageSource;
  std::unique_ptr<tessel::Object> m_core;
  qon::objptr_t<qon::ISettingsEventsSink> m_proxyService;
};

}  // namespace bl
