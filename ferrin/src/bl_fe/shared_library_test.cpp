// The module as the host gets it: a library that it loads, runs and unloads again.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <latch>
#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/crypto_helper.h"
#include "platform/testing/msi.h"
#include "platform/windows/msi.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/ui_service_locator.h"

namespace bl {
namespace {

// Drives the built library as a host does: dlopen, start, stop, Unload, dlclose. Load looks up the
// entry points, hands them to the test product and keeps canUnload, which tells whether the
// library may be closed. The answer is sFalse while the product is loaded, and remains so after
// Unload as long as a thread is still inside a listener or the installer. Two tests hold such a
// thread, see the refusal, let the thread go and wait for the tasks before they ask again.
class SharedLibrary : public ::testing::Test {
 protected:
  void Load() {
    library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(library) << dlerror();
    canUnload =
        reinterpret_cast<decltype(&qonCanUnloadModule)>(dlsym(library, "qonCanUnloadModule"));
    // These addresses are good only until dlclose, so they are looked up anew at each Load, before
    // product.Load uses them.
    product.module = {
        reinterpret_cast<tessel::PluginEntry>(dlsym(library, "TesselPluginEntry")),
        reinterpret_cast<qon::GetObjectFactory>(dlsym(library, "qonGetObjectFactory"))};
    ASSERT_EQ(product.Load(), qon::sOk) << product.tracer->Text();
    EXPECT_EQ(canUnload(), qon::sFalse);
  }

  const std::filesystem::path path =
      std::filesystem::canonical("/proc/self/exe").parent_path() / "libbl_fe.so";
  TestProduct product;
  void* library = nullptr;
  decltype(&qonCanUnloadModule) canUnload = nullptr;
};

// On a thread that ends: the search for leaks trips over what a living one keeps of a library that
// is gone.
TEST_F(SharedLibrary, IsUnloadedAfterEachOfTenStarts) {
  const auto live = [this] {
    for (int round = 0; round < 10; ++round) {
      ASSERT_NO_FATAL_FAILURE(Load());
      EXPECT_EQ(product.tasks.Start(), qon::sOk);
      product.WaitForTasks();
      product.SendPrepareToStop();
      product.Unload();
      EXPECT_EQ(canUnload(), qon::sOk);
      dlclose(library);
      // RTLD_NOLOAD gives a handle only if the library is still in memory. Null proves that
      // dlclose dropped the last reference, so the next round starts with fresh static data.
      ASSERT_FALSE(dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD));
    }
  };
  std::thread(live).join();
}

struct FrozenListener final : qon::Object<IUIServiceLocatorEvents> {
  explicit FrozenListener(fake::Host& product) : m_product(product) {}
  qon::result_t OnServiceLocatorRegistered(std::uint64_t) override {
    isCalled.count_down();
    // A promise gives out its future once, and the latch counts down from 1: the listener can take
    // a single notification.
    m_product.Hang(thaw.get_future().share());
    return qon::sOk;
  }
  std::latch isCalled{1};
  std::promise<void> thaw;

 private:
  fake::Host& m_product;
};

TEST_F(SharedLibrary, StaysLoadedWhileAUserInterfaceHangs) {
  const auto frozen = qon::MakeObject<FrozenListener>(product);
  ASSERT_NO_FATAL_FAILURE(Load());
  product.GetService<IUIServiceLocatorEventsSubscription>()->Subscribe(frozen.Get());
  product.GetService<IUIServiceLocatorRegistrar>()->RegisterServiceLocator(1, nullptr);
  // Without this wait the stop could overtake the call, and nothing would hang in the module when
  // Unload comes.
  frozen->isCalled.wait();
  product.SendPrepareToStop();
  product.Unload();
  EXPECT_EQ(canUnload(), qon::sFalse);
  frozen->thaw.set_value();
  product.WaitForTasks();
  EXPECT_EQ(canUnload(), qon::sOk);
  dlclose(library);
}

struct Crypto final : tessel::ICryptoHelper {
  qon::result_t CheckFileSignature(const tessel::FileSignatureCheckRequest&,
                                   tessel::FileSignatureCheckResult& result) override {
    return result.trust = 0, qon::sOk;
  }
};

// It has called the installer, which comes back when the new service is in its place.
TEST_F(SharedLibrary, StaysLoadedWhileItsServiceIsPatched) {
  Crypto crypto;
  // The first latch tells the test that the installer has been entered, the second keeps it there
  // until canUnload has refused.
  std::latch isPatching(1), isPatched(1);
  product.tasks.AddService("CryptoHelperService", &crypto);
  product.machine->Part<fake::Msi>().applyError = windows::ERROR_SUCCESS_REBOOT_REQUIRED;
  product.machine->Part<fake::Msi>().whileApplying = [&] {
    isPatching.count_down();
    isPatched.wait();
  };
  const auto folder = qon::filesystem::GetParentPath(product.machine->processes.at(0).imagePath);
  std::u16string productCode;
  product.environment->Expand(u"%ProductCode%", productCode);
  fake::WritePatch(product.drives, qon::filesystem::Join(folder, u"1.msp"),
                   {"{00000000-0000-0000-0000-000000000001}", qon::ToUtf8(productCode), "1"});
  ASSERT_NO_FATAL_FAILURE(Load());
  EXPECT_EQ(product.tasks.Start(), qon::sOk);
  product.tasks.StartTask("Updater");
  product.tasks.Finish("Updater");
  isPatching.wait();
  product.SendPrepareToStop();
  product.Unload();
  EXPECT_EQ(canUnload(), qon::sFalse);
  isPatched.count_down();
  product.WaitForTasks();
  EXPECT_EQ(canUnload(), qon::sOk);
  dlclose(library);

  // A second life of the library: the need to restart, which came from applyError, must have been
  // stored, as nothing in the module's memory outlives the first.
  ASSERT_NO_FATAL_FAILURE(Load());
  EXPECT_EQ(product.SendStartup(), qon::sOk);
  bool needsRestart = false;
  product.GetService<IProductStatesReader>()->IsItemPresent("UpdateNeedReboot", needsRestart);
  EXPECT_TRUE(needsRestart);
  product.SendPrepareToStop();
  product.Unload();
  dlclose(library);
}

}  // namespace
}  // namespace bl
