// The module as the host gets it: a library that it loads, runs and unloads again.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "ferrin/src/bl_fe/testing/test_product.h"

namespace bl {
namespace {

TEST(SharedLibrary, IsUnloadedAfterEachOfTenStarts) {
  const auto path = std::filesystem::canonical("/proc/self/exe").parent_path() / "libbl_fe.so";
  TestProduct product;
  for (int round = 0; round < 10; ++round) {
    void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(library) << dlerror();
    const auto canUnload =
        reinterpret_cast<decltype(&qonCanUnloadModule)>(dlsym(library, "qonCanUnloadModule"));
    product.module = {
        reinterpret_cast<tessel::PluginEntry>(dlsym(library, "TesselPluginEntry")),
        reinterpret_cast<qon::GetObjectFactory>(dlsym(library, "qonGetObjectFactory"))};
    ASSERT_EQ(product.Load(), qon::sOk) << product.tracer->Text();
    EXPECT_EQ(canUnload(), qon::sFalse);
    EXPECT_EQ(product.tasks.Start(), qon::sOk);
    product.WaitForTasks();
    product.SendPrepareToStop();
    product.Unload();
    EXPECT_EQ(canUnload(), qon::sOk);
    dlclose(library);
    ASSERT_FALSE(dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD));
  }
}

}  // namespace
}  // namespace bl
