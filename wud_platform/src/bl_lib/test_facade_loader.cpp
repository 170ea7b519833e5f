#include "test_facade_loader.h"

#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/filesystem.h"

namespace bl {
namespace {

constexpr const char* kSource = "include\\wud_platform/bl/test_facade_loader";

std::u16string PathBesideModule(const std::u16string& name) {
  static const char kInside = 0;
  const std::u16string module =
      windows::GetModuleFileName(windows::GetModuleHandleFromAddress(&kInside));
  return qon::filesystem::Join(qon::filesystem::GetParentPath(module), name);
}

template <class Function>
Function* GetExport(windows::ModuleHandle library, const char* name, std::uint32_t line) {
  const auto function = windows::GetProcAddress<Function>(library, name);
  if (!function) {
    throw qon::CheckResultFailedException(kSource, line,
                                          qon::Win32ErrorToResult(windows::GetLastError()));
  }
  return function;
}

}  // namespace

TestFacadeLoader::TestFacadeLoader(std::u16string libraryName, qon::IServiceLocator* locator,
                                   qon::objptr_t<qon::ITracer> tracer)
    : TracedComponentBase(locator, std::move(tracer), locator ? "bl\tTestFacadeLoader" : nullptr),
      m_libraryName(std::move(libraryName)) {}

TestFacadeLoader::~TestFacadeLoader() {
  if (m_module) windows::FreeLibrary(m_module);
}

void TestFacadeLoader::Initialize(LogicFactory& factory, tessel::IRoot* root) {
  m_module = windows::LoadLibrary(PathBesideModule(m_libraryName));
  if (!m_module) {
    qon::TraceFailedResult(Tracer(), kSource, 36,
                           "m_testFacadeModule.Open(testFacadeLibPath.c_str())",
                           qon::Win32ErrorToResult(windows::GetLastError()));
    return;
  }
  QON_TRACE(Tracer(), 700) << m_libraryName << " loaded at " << m_module;
  GetExport<void(LogicFactory*, tessel::IRoot*)>(m_module, "Initialize", 42)(&factory, root);
}

void TestFacadeLoader::Uninitialize() {
  if (!m_module) return;
  try {
    QON_TRACE(Tracer(), 700) << "Unloading " << m_libraryName;
    GetExport<void()>(m_module, "Uninitialize", 58)();
  } catch (...) {
    qon::ManageException(Tracer(), "");
  }
}

}  // namespace bl
