// The identity of the product. The module does not carry it in its own code: it comes from a
// library that is installed with the product, and from defaults where that is missing.
//
//   const std::u16string root = LoadProductVersionInfo().GetRegistryRoot();
#pragma once

#include <memory>
#include <string>

#include "platform/product/product_info.h"
#include "platform/windows/library.h"

namespace bl {

class ProductVersionInfo {
 public:
  const std::u16string& GetRegistryRoot() const { return record.registryRoot; }
  // The key of the product's environment values.
  std::u16string GetEnvironmentKeyPath() const { return record.registryRoot + u"\\environment"; }

  product::ProductVersionRecord record;
  bool loaded = false;  // whether the library has filled the record

 private:
  friend ProductVersionInfo LoadProductVersionInfo(const std::u16string& library, bool unload);

  struct Unload {
    void operator()(windows::ModuleHandle module) const { windows::FreeLibrary(module); }
  };
  std::unique_ptr<windows::Module, Unload> m_library;
};

// The bare name of the library is looked for beside this module first; any other path is taken as
// it stands. Without `unload` the library stays loaded as long as the result lives.
ProductVersionInfo LoadProductVersionInfo(const std::u16string& library = u"product_info.dll",
                                          bool unload = true);

}  // namespace bl
