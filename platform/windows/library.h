// Dynamic libraries by their Windows names: shared objects of this machine at Windows paths, and
// libraries that a test or the host makes up of functions (MachineState::libraries).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace windows {

struct Module;
using ModuleHandle = Module*;

// A name without a folder is looked for beside the program, in the system's folders and in the
// current one. Every load needs its FreeLibrary.
ModuleHandle LoadLibrary(std::u16string_view path);
bool FreeLibrary(ModuleHandle module);

// A library that is loaded already; the empty name stands for the program itself.
ModuleHandle GetModuleHandle(std::u16string_view name);
// The one that holds the code at an address.
ModuleHandle GetModuleHandleFromAddress(const void* address);
std::u16string GetModuleFileName(ModuleHandle module);

void* GetProcAddress(ModuleHandle module, const char* name);
template <class Function>
Function* GetProcAddress(ModuleHandle module, const char* name) {
  return reinterpret_cast<Function*>(GetProcAddress(module, name));
}

// A copy of a resource that modules carry (MachineState::resources).
std::optional<std::vector<std::uint8_t>> FindResource(ModuleHandle module, const std::string& name,
                                                      const std::string& type);

}  // namespace windows
