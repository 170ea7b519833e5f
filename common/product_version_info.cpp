#include "common/product_version_info.h"

#include "platform/windows/path.h"
#include "qon/filesystem.h"
#include "qon/system.h"

namespace bl {
namespace {

constexpr const char16_t* kLibraryName = u"product_info.dll";

// Empty when it cannot be told.
std::u16string GetDllDirectory() {
  const windows::ModuleHandle kernel = windows::LoadLibrary(u"Kernel32.dll");
  if (!kernel) return {};
  char16_t buffer[260] = {};
  const auto get =
      windows::GetProcAddress<std::uint32_t(std::uint32_t, char16_t*)>(kernel, "GetDllDirectoryW");
  const std::uint32_t length = get ? get(std::size(buffer), buffer) : 0;
  windows::FreeLibrary(kernel);
  return length < std::size(buffer) ? std::u16string(buffer, length) : std::u16string();
}

bool IsLibraryIn(std::u16string_view folder, std::u16string& path) {
  path = qon::filesystem::Join(folder, kLibraryName);
  return qon::filesystem::CheckExists(path) == qon::sOk;
}

// Looks beside this module, in the current folder and in the one that the program has set for its
// libraries. The bare name leaves the search to the system.
std::u16string FindProductInfoLibrary() {
  std::u16string module, path;
  const auto here = reinterpret_cast<const void*>(&FindProductInfoLibrary);
  if (!qon::QON_SUCCEEDED(qon::GetModulePath(here, module))) return kLibraryName;
  if (IsLibraryIn(qon::filesystem::GetParentPath(module), path)) return path;
  const std::u16string current = windows::GetCurrentDirectory();
  if (current.empty()) return kLibraryName;
  if (IsLibraryIn(current, path)) return path;
  const std::u16string libraries = GetDllDirectory();
  return !libraries.empty() && IsLibraryIn(libraries, path) ? path : kLibraryName;
}

}  // namespace

ProductVersionInfo LoadProductVersionInfo(const std::u16string& library, bool unload) {
  ProductVersionInfo info;
  info.m_library.reset(
      windows::LoadLibrary(library == kLibraryName ? FindProductInfoLibrary() : library));
  if (!info.m_library) return info;
  if (const auto fill = windows::GetProcAddress<product::GetProductVersionInfo>(
          info.m_library.get(), "GetProductVersionInfo")) {
    fill(&info.record);
    info.loaded = true;
  }
  if (unload) info.m_library.reset();
  return info;
}

}  // namespace bl
