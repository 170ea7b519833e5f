#include "test_facade_loader.h"

#include <dlfcn.h>

#include <filesystem>

#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/utf.h"

namespace bl {
namespace {

constexpr const char* kSource = "include\\wud_platform/bl/test_facade_loader";

// The library stands in the folder of the file that holds this code.
void* OpenLibraryBesideModule(const std::u16string& name) {
  static const char kInside = 0;
  Dl_info module{};
  void* library = nullptr;
  if (dladdr(&kInside, &module) != 0) {
    const auto folder = std::filesystem::path(module.dli_fname).parent_path();
    library = dlopen((folder / qon::ToUtf8(name)).c_str(), RTLD_NOW | RTLD_LOCAL);
  }
  if (!library) windows::SetLastError(windows::ERROR_MOD_NOT_FOUND);
  return library;
}

template <class Function>
Function GetExport(void* library, const char* name, std::uint32_t line) {
  void* address = dlsym(library, name);
  if (!address) {
    throw qon::CheckResultFailedException(kSource, line,
                                          qon::Win32ErrorToResult(windows::ERROR_PROC_NOT_FOUND));
  }
  return reinterpret_cast<Function>(address);
}

}  // namespace

TestFacadeLoader::TestFacadeLoader(std::u16string libraryName, qon::IServiceLocator* locator,
                                   qon::objptr_t<qon::ITracer> tracer)
    : TracedComponentBase(locator, std::move(tracer), locator ? "bl\tTestFacadeLoader" : nullptr),
      m_libraryName(std::move(libraryName)) {}

TestFacadeLoader::~TestFacadeLoader() {
  if (m_module) dlclose(m_module);
}

void TestFacadeLoader::Initialize(LogicFactory& factory, tessel::IRoot* root) {
  m_module = OpenLibraryBesideModule(m_libraryName);
  if (!m_module) {
    qon::TraceFailedResult(Tracer(), kSource, 36,
                           "m_testFacadeModule.Open(testFacadeLibPath.c_str())",
                           qon::Win32ErrorToResult(windows::GetLastError()));
    return;
  }
  QON_TRACE(Tracer(), 700) << m_libraryName << " loaded at " << m_module;
  GetExport<void (*)(LogicFactory*, tessel::IRoot*)>(m_module, "Initialize", 42)(&factory, root);
}

void TestFacadeLoader::Uninitialize() {
  if (!m_module) return;
  try {
    QON_TRACE(Tracer(), 700) << "Unloading " << m_libraryName;
    GetExport<void (*)()>(m_module, "Uninitialize", 58)();
  } catch (...) {
    qon::ManageException(Tracer(), "");
  }
}

}  // namespace bl
