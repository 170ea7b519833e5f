// The whole product in a test: the module, loaded into a healthy host as the real one loads it.
//
//   TestProduct product;
//   product.Load();
//   product.SendStartup();
//   product.Unload();
//
// It runs the code that is linked into the test, unless `module` names that of a loaded library.
#pragma once

#include <memory>

#include "platform/qon/service_hooks.h"
#include "platform/testing/product_host.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/src/bl_lib/exports.h"
#include "wud_platform/src/bl_lib/plugin_entry.h"

namespace bl {

class TestProduct : public fake::ProductHost {
 public:
  using ProductHost::ProductHost;
  ~TestProduct();

  // The host's steps. Results are the core's.
  qon::result_t Load();
  qon::result_t SendStartup();
  qon::result_t SendPrepareToStop();
  void Unload();

  struct {
    tessel::PluginEntry entry = &TesselPluginEntry;
    qon::GetObjectFactory getObjectFactory = &qonGetObjectFactory;
  } module;

  // Of the linked code only.
  BlCore& Core() const { return *static_cast<BlCore*>(m_core.get()); }

 private:
  tessel::Object m_messageSource;
  std::unique_ptr<tessel::Object> m_core;
  qon::objptr_t<qon::ISettingsEventsSink> m_proxyService;
};

}  // namespace bl
