// Tells whether modules of the product are in a dump of Windows. The library that writes the
// product's own dumps knows; it is loaded for the first question.
#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "platform/qon/service_locator.h"
#include "platform/windows/library.h"

namespace bl {

class DumpTester {
 public:
  // The locator must live as long.
  explicit DumpTester(qon::IServiceLocator* locator) : m_locator(locator) {}

  // Throws when the library is missing.
  bool HasProductModules(const std::u16string& path);

 private:
  using IsMorvathDump = bool(const char16_t* path);
  struct Unload {
    void operator()(windows::ModuleHandle module) const { windows::FreeLibrary(module); }
  };

  IsMorvathDump* GetTest();

  qon::IServiceLocator* const m_locator;
  std::mutex m_lock;  // guards the members below
  std::unique_ptr<windows::Module, Unload> m_library;
  IsMorvathDump* m_test = nullptr;
};

}  // namespace bl
