// The whole product in a test: the module, loaded into a healthy host as the real one loads it.
//
//   TestProduct product;
//   product.Load();
//   product.SendStartup();
//   product.Unload();
#pragma once

#include <memory>

#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/testing/task_manager.h"
#include "platform/testing/tessel.h"
#include "wud_platform/bl/bl_core.h"

namespace bl {

class TestProduct {
 public:
  TestProduct();
  ~TestProduct();

  // The host's steps. Results are the core's.
  qon::result_t Load();
  qon::result_t SendStartup();
  qon::result_t SendPrepareToStop();
  void Unload();

  BlCore& Core() const { return *static_cast<BlCore*>(m_core.get()); }

  fake::DriveRoot drives;
  fake::Machine machine;
  fake::Host host;
  fake::Tessel tessel;
  fake::TaskManager tasks;

 private:
  tessel::Object m_messageSource;
  std::unique_ptr<tessel::Object> m_core;
};

}  // namespace bl
