// The module as a plug-in of the older framework, which attaches it, makes objects of its classes,
// and detaches it.
#pragma once

#include <memory>

#include "wud_platform/bl/bl_core.h"

namespace bl {

// The product's own core object. Whoever makes a product of this library defines it.
std::unique_ptr<BlCore> CreateProductCore();

// What the framework knows the loaded module by.
inline void* g_moduleHandle = nullptr;

}  // namespace bl

// A tessel::PluginEntry. It never fails.
extern "C" int TesselPluginEntry(void* first, std::uint32_t reason, void* third);
