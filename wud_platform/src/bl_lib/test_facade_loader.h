// Loads an optional library from beside the module, through which tests of the whole product reach
// the components.
#pragma once

#include <string>

#include "platform/tessel/root.h"
#include "platform/windows/library.h"
#include "qon/trace.h"

namespace bl {

class LogicFactory;

class TestFacadeLoader final : public qon::TracedComponentBase {
 public:
  TestFacadeLoader(std::u16string libraryName, qon::IServiceLocator* locator,
                   qon::objptr_t<qon::ITracer> tracer);
  ~TestFacadeLoader() override;

  // Without the library this does nothing; a library without its entry is refused with an
  // exception.
  void Initialize(LogicFactory& factory, tessel::IRoot* root);
  void Uninitialize();

 private:
  const std::u16string m_libraryName;
  windows::ModuleHandle m_module = nullptr;
};

}  // namespace bl
