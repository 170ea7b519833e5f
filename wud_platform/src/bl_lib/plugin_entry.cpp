#include "plugin_entry.h"

#include "installer_access.h"
#include "qon/exception.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/tessel_imports.h"

namespace bl {
namespace {

std::unique_ptr<tessel::Object> CreateObject(std::uint32_t classId) {
  try {
    switch (classId) {
      case BlCore::kClassId:
        return CreateProductCore();
      case InstallerAccess::kClassId:
        return std::make_unique<InstallerAccess>();
      case InstallerSession::kClassId:
        return std::make_unique<InstallerSession>();
      default:
        return nullptr;
    }
  } catch (...) {
    qon::ManageException();
    return nullptr;
  }
}

void Attach(tessel::IRoot& root) {
  g_root = &root;
  BindTesselImports(root);
  for (const std::uint32_t classId :
       {BlCore::kClassId, InstallerAccess::kClassId, InstallerSession::kClassId}) {
    root.RegisterClass(classId, &CreateObject);
  }
}

}  // namespace
}  // namespace bl

[[gnu::visibility("default")]] int TesselPluginEntry(void* first, std::uint32_t reason,
                                                     void* third) {
  switch (static_cast<tessel::PluginReason>(reason)) {
    case tessel::PluginReason::kLoaded:
      bl::g_moduleHandle = first;
      break;
    case tessel::PluginReason::kAttach:
      if (third) *static_cast<std::uint32_t*>(third) = 0;
      bl::Attach(*static_cast<tessel::IRoot*>(first));
      break;
    case tessel::PluginReason::kDetach:
      g_root = nullptr;
      break;
  }
  return 1;
}
