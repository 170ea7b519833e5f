#include "wud_platform/bl/tessel_imports.h"

namespace bl {

void BindTesselImports(tessel::IRoot& root) {
  const auto bind = [&root]<class Function>(Function*& slot, std::uint32_t plugin,
                                            std::uint32_t function) {
    slot = reinterpret_cast<Function*>(root.FindFunction(plugin, function));
  };
  bind(g_tesselImports.IsSelfDefenceForbidden, 5, 0xF4EDDDC3);
  bind(g_tesselImports.GetKey, 5, 0xBC2D1A96);
  g_tesselImports.Trace = nullptr;
}

}  // namespace bl
