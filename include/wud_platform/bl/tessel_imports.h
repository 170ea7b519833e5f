// The functions of the older framework's other plug-ins that the module calls. They are bound when
// the framework attaches the module; one that no plug-in exports stays null.
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/tessel/root.h"

namespace bl {

struct TesselImports {
  // Not 0 where the machine forbids the product's self-defence.
  std::uint32_t (*IsSelfDefenceForbidden)() = nullptr;
  // The framework's own key of what an id stands for.
  std::uint32_t (*GetKey)(std::uint32_t id) = nullptr;
  // Found with the first line that is traced, which may be one about the others.
  std::atomic<tessel::TraceFunction> Trace{nullptr};
};
inline TesselImports g_tesselImports;

void BindTesselImports(tessel::IRoot& root);

}  // namespace bl
