#include "plugin_entry.h"

#include "platform/testing/host.h"
#include "platform/testing/tessel.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {
namespace {

using testing::ElementsAre;
using testing::EndsWith;

class ToyCore final : public BlCore {
  std::shared_ptr<ProductSyncData> CreateProductStates() override { return nullptr; }
  void RegisterLogics(LogicFactory&) override {}
  qon::objptr_t<IBlImpl> CreateBlImpl(LogicEnvironment&) override { return nullptr; }
};

}  // namespace

std::unique_ptr<BlCore> CreateProductCore() { return std::make_unique<ToyCore>(); }

namespace {

// Notes the classes that a plug-in registers.
struct RegistryOfClasses final : tessel::IRoot {
  using result_t = qon::result_t;
  using Ids = std::span<const std::uint32_t>;

  result_t RegisterClass(std::uint32_t classId, Creator create) override {
    classes.push_back(classId);
    creator = std::move(create);
    return 0;
  }
  qon::IServiceLocator* GetServiceLocator() override { return nullptr; }
  result_t SendMessage(const tessel::Message&) override { return 0; }
  result_t RegisterReceiver(tessel::Object*, std::uint32_t, tessel::ReceiverKind,
                            tessel::IMessageReceiver*) override {
    return 0;
  }
  result_t UnregisterReceiver(tessel::Object*, std::uint32_t, tessel::ReceiverKind,
                              tessel::IMessageReceiver*) override {
    return 0;
  }
  result_t RegisterObject(tessel::Object*, Ids, tessel::Object*) override { return 0; }
  result_t UnregisterObject(tessel::Object*, Ids, tessel::Object*) override { return 0; }
  std::unique_ptr<tessel::Object> CreateObject(std::uint32_t) override { return nullptr; }
  void* FindFunction(std::uint32_t, std::uint32_t) override { return nullptr; }
  const tessel::RemoteApi* GetRemoteApi() override { return nullptr; }

  std::vector<std::uint32_t> classes;
  Creator creator;
};

TEST(PluginEntry, RegistersItsClassesInTheirOrder) {
  RegistryOfClasses root;
  std::uint32_t result = 5;
  EXPECT_EQ(TesselPluginEntry(static_cast<tessel::IRoot*>(&root), 100, &result), 1);
  EXPECT_EQ(result, 0u);
  EXPECT_THAT(root.classes, ElementsAre(43, 4019, 4021));
  EXPECT_FALSE(root.creator(44));
  TesselPluginEntry(nullptr, 101, nullptr);
  EXPECT_EQ(g_root, nullptr);
  EXPECT_EQ(TesselPluginEntry(&root, 7, nullptr), 1);
}

TEST(PluginEntry, LetsTheModuleTraceUntilItIsDetached) {
  fake::Host host;
  fake::Tessel tessel(host.Locator());
  tessel.Attach(&TesselPluginEntry);
  EXPECT_TRUE(dynamic_cast<ToyCore*>(tessel.Root().CreateObject(43).get()));
  EXPECT_EQ(TraceFormatted(nullptr, 300, BL_TRACE_TAG "%s: %terr", "written", 1), qon::sOk);
  EXPECT_THAT(host.tracer->Text(), EndsWith("300 bl\twritten: 0x00000001\n"));
  tessel.Detach(&TesselPluginEntry);
  EXPECT_EQ(TraceFormatted(nullptr, 300, "lost"), qon::eUnexpected);
}

}  // namespace
}  // namespace bl
