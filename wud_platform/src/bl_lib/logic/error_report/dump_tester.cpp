/*
 * Asks a function in the product's DumpWriter.dll about a dump, and keeps the library and the
 * function for later questions once both have been found.
 */
#include "dump_tester.h"

#include "common/product_parameters.h"
#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/filesystem.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\error_report\\dump_tester";

// Called straight after the load or the lookup, before another call can change the last error.
void CheckLoaded(bool isLoaded, std::uint32_t line) {
  if (!isLoaded) qon::CheckResult(qon::Win32ErrorToResult(windows::GetLastError()), kSource, line);
}

}  // namespace

bool DumpTester::HasProductModules(const std::u16string& path) { return GetTest()(path.c_str()); }

DumpTester::IsMorvathDump* DumpTester::GetTest() {
  std::scoped_lock lock(m_lock);
  if (m_test) return m_test;
  const std::u16string folder = ExpandProductParameter(m_locator, u"%ProductRoot%");
  qon::Check(!folder.empty(), kSource, 31);
  m_library.reset(windows::LoadLibrary(qon::filesystem::Join(folder, u"DumpWriter.dll")));
  CheckLoaded(bool(m_library), 37);
  // m_test is set last, so after a failed load or lookup the next question tries again from the
  // start.
  m_test = windows::GetProcAddress<IsMorvathDump>(m_library.get(), "IsMorvathDump");
  CheckLoaded(m_test, 38);
  return m_test;
}

}  // namespace bl
