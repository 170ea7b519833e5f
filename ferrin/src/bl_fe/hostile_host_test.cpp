// Whatever other component of the product is missing or comes too late, this one starts: protection
// must not wait for it. This covers all components, those to come included.
#include <gtest/gtest.h>

#include <algorithm>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/qon/root_locator.h"
#include "platform/qon/service_hooks.h"
#include "platform/qon/storage.h"
#include "platform/testing/clock.h"

namespace bl {
namespace {

// What the framework itself provides; no host is without it.
constexpr qon::InterfaceId kFramework[] = {
    qon::IAllocator::iid,         qon::ITracer::iid,
    qon::IEnvironment::iid,       qon::ITimer::iid,
    qon::IThreadPoolFactory::iid, qon::ISchedulingSupport::iid,
    qon::ISettingsHook::iid,      qon::IRegistryStorageFactory::iid,
    qon::ISerializerFactory::iid, qon::IBinarySerializerFactory::iid};

TEST(HostileHost, NoOtherComponentIsNeededToStart) {
  fake::StoppedClock clock;
  TestProduct product;
  auto& host = dynamic_cast<fake::RootLocator&>(*product.Locator());
  for (const auto& [id, clsid] : host.OwnServiceIds()) {
    if (std::ranges::count(kFramework, id) == 0) host.SetOwnService(id, clsid, nullptr);
  }
  ASSERT_EQ(product.Load(), qon::sOk) << product.tracer->Text();
  EXPECT_EQ(product.SendStartup(), qon::sOk) << product.tracer->Text();
  product.Core().GetStateProvider()->OnStartupDelayedEvent();
  clock.Advance(24 * 60 * 60 * 1000);
  product.SendPrepareToStop();
  product.Unload();
}

}  // namespace
}  // namespace bl
