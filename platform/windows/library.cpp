#include "platform/windows/library.h"

#include <dlfcn.h>
#include <link.h>

#include <list>
#include <mutex>

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "platform/windows/path.h"
#include "qon/utf.h"

namespace windows {

struct Module {
  std::u16string path;
  // What dlopen gave, which is the library's link map; null for a made-up library.
  void* native = nullptr;
  int references = 0;
};

namespace {

struct ModuleTable {
  std::mutex lock;
  std::list<Module> modules;
  Module program;

  bool Has(ModuleHandle module) const {
    const auto isIt = [module](const Module& m) { return &m == module; };
    return module == &program || std::any_of(modules.begin(), modules.end(), isIt);
  }
  Module& Get(const std::u16string& path, void* native) {
    for (Module& module : modules) {
      if (module.native == native && (native || EqualNoCase(module.path, path))) return module;
    }
    return modules.emplace_back(Module{path, native});
  }
};

ModuleTable& Modules() {
  static auto* table = new ModuleTable;
  return *table;
}

std::u16string ProgramPath() { return LockedMachine()->processes.at(0).imagePath; }

std::u16string_view FolderOf(std::u16string_view path) {
  return path.substr(0, path.rfind(u'\\') + 1);
}

std::u16string_view NameOf(std::u16string_view path) {
  return path.substr(path.find_last_of(u"\\/") + 1);
}

std::u16string WithExtension(std::u16string_view path) {
  std::u16string result(path);
  return NameOf(path).find(u'.') == path.npos ? result += u".dll" : result;
}

bool IsMadeUp(std::u16string_view path) {
  return LockedMachine()->libraries.contains(NameOf(path));
}

// The file that a name means; empty when there is none.
std::u16string FindLibrary(const std::u16string& path) {
  if (NameOf(path).size() != path.size()) return GetFullPathName(path);
  for (const std::u16string& folder :
       {std::u16string(FolderOf(ProgramPath())), std::u16string(u"C:\\Windows\\System32\\"),
        std::u16string(u"C:\\Windows\\"), std::u16string()}) {
    const std::u16string file = folder + path;
    if (GetFileAttributes(file) != INVALID_FILE_ATTRIBUTES) return GetFullPathName(file);
  }
  return {};
}

std::u16string PathOfMadeUp(const std::u16string& path) {
  return NameOf(path).size() == path.size() ? u"C:\\Windows\\System32\\" + path
                                            : GetFullPathName(path);
}

ModuleHandle AddReference(const std::u16string& path, void* native) {
  ModuleTable& table = Modules();
  std::scoped_lock lock(table.lock);
  Module& module = table.Get(path, native);
  ++module.references;
  return &module;
}

}  // namespace

ModuleHandle LoadLibrary(std::u16string_view name) {
  const std::u16string path = WithExtension(name);
  RecordCall("LoadLibrary", path);
  if (IsMadeUp(path)) return AddReference(PathOfMadeUp(path), nullptr);
  const std::u16string file = FindLibrary(path);
  if (file.empty() || GetFileAttributes(file) == INVALID_FILE_ATTRIBUTES) {
    return Fail(ERROR_MOD_NOT_FOUND, nullptr);
  }
  // No lock is held: the library's own start may come back here.
  void* native = dlopen(NativePath(file).c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!native) return Fail(ERROR_BAD_EXE_FORMAT, nullptr);
  return AddReference(file, native);
}

bool FreeLibrary(ModuleHandle module) {
  void* native = nullptr;
  {
    ModuleTable& table = Modules();
    std::scoped_lock lock(table.lock);
    if (!table.Has(module) || module->references == 0) return Fail(ERROR_INVALID_HANDLE);
    RecordCall("FreeLibrary", module->path);
    native = module->native;
    if (--module->references == 0) {
      table.modules.remove_if([module](Module& m) { return &m == module; });
    }
  }
  if (native) dlclose(native);
  return true;
}

ModuleHandle GetModuleHandle(std::u16string_view name) {
  ModuleTable& table = Modules();
  if (name.empty()) return &table.program;
  const std::u16string path = WithExtension(name);
  const bool isMadeUp = IsMadeUp(path);
  std::scoped_lock lock(table.lock);
  if (isMadeUp) return &table.Get(PathOfMadeUp(path), nullptr);
  for (Module& module : table.modules) {
    if (EqualNoCase(module.path, path) || EqualNoCase(NameOf(module.path), path)) return &module;
  }
  return Fail(ERROR_MOD_NOT_FOUND, nullptr);
}

ModuleHandle GetModuleHandleFromAddress(const void* address) {
  Dl_info info;
  link_map* map = nullptr;
  if (!dladdr1(address, &info, reinterpret_cast<void**>(&map), RTLD_DL_LINKMAP) || !map) {
    return Fail(ERROR_MOD_NOT_FOUND, nullptr);
  }
  ModuleTable& table = Modules();
  if (*map->l_name == 0) return &table.program;
  // A library that came here in another way, linked to the program or loaded by the host, has its
  // place beside the program unless it lies on a drive.
  const std::u16string native = qon::TryFromUtf8(map->l_name).value_or(u"");
  std::u16string path = WindowsPath(map->l_name);
  if (path.empty()) path.append(FolderOf(ProgramPath())).append(native, native.rfind(u'/') + 1);
  std::scoped_lock lock(table.lock);
  Module& module = table.Get(path, map);
  if (module.references == 0) module.path = path;
  return &module;
}

std::u16string GetModuleFileName(ModuleHandle module) {
  ModuleTable& table = Modules();
  if (!module || module == &table.program) return ProgramPath();
  std::scoped_lock lock(table.lock);
  return table.Has(module) ? module->path : Fail(ERROR_INVALID_HANDLE, std::u16string());
}

void* GetProcAddress(ModuleHandle module, const char* name) {
  ModuleTable& table = Modules();
  void* native = nullptr;
  std::u16string path;
  {
    std::scoped_lock lock(table.lock);
    if (!table.Has(module)) return Fail(ERROR_INVALID_HANDLE, nullptr);
    native = module->native;
    path = module->path;
  }
  if (module != &table.program && !native) {
    LockedMachine machine;
    const auto library = machine->libraries.find(NameOf(path));
    const bool exports = library != machine->libraries.end() && library->second.contains(name);
    return exports ? library->second[name] : Fail<void*>(ERROR_PROC_NOT_FOUND, nullptr);
  }
  void* address = dlsym(native ? native : RTLD_DEFAULT, name);
  if (!address) SetLastError(ERROR_PROC_NOT_FOUND);
  return address;
}

std::optional<std::vector<std::uint8_t>> FindResource(ModuleHandle module, const std::string& name,
                                                      const std::string& type) {
  LockedMachine machine;
  const auto found = machine->resources.find({name, type});
  if (found == machine->resources.end()) return Fail(ERROR_RESOURCE_NAME_NOT_FOUND, std::nullopt);
  return found->second;
}

}  // namespace windows
