#include <dlfcn.h>

#include <filesystem>

#include "platform/testing/product_host.h"

namespace fake {

void InstallProduct(DriveRoot& drives) {
  // They are built beside the library that holds this code.
  Dl_info self;
  dladdr(reinterpret_cast<void*>(&InstallProduct), &self);
  const auto built = std::filesystem::canonical(self.dli_fname).parent_path() / "product";
  for (const char* name : {"product_info.dll", "cbi.dll"}) {
    drives.LinkNative(u"C:\\Program Files\\Morvath Lab\\OXR16.0.1\\" + qon::FromUtf8(name),
                      built / name);
  }
}

}  // namespace fake
