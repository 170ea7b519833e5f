#include "plugin_entry.h"

#include "installer_access.h"
#include "platform/tessel/property.h"
#include "platform/testing/host.h"
#include "platform/testing/tessel.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {

std::unique_ptr<tessel::Object> CreateProductCore() { return std::make_unique<tessel::Object>(); }

namespace {

using testing::ElementsAre;
using testing::EndsWith;

TEST(PluginEntry, ServesTheFrameworkBetweenAttachAndDetach) {
  fake::Host host;
  fake::Tessel tessel(host.Locator());
  g_root = nullptr;
  EXPECT_EQ(TraceFormatted(nullptr, 300, "lost"), qon::eUnexpected);
  EXPECT_EQ(TesselPluginEntry(nullptr, 7, nullptr), 1);

  std::uint32_t result = 5;
  EXPECT_EQ(TesselPluginEntry(&tessel.Root(), 100, &result), 1);
  EXPECT_EQ(result, 0u);
  EXPECT_TRUE(tessel.Root().CreateObject(43));
  EXPECT_TRUE(dynamic_cast<InstallerAccess*>(tessel.Root().CreateObject(4019).get()));
  EXPECT_TRUE(dynamic_cast<InstallerSession*>(tessel.Root().CreateObject(4021).get()));
  EXPECT_EQ(TraceFormatted(nullptr, 300, BL_TRACE_TAG "%s: %terr", "written", 1), qon::sOk);
  EXPECT_THAT(host.tracer->Text(), EndsWith("300 bl\twritten: 0x00000001\n"));

  TesselPluginEntry(nullptr, 101, nullptr);
  EXPECT_EQ(TraceFormatted(nullptr, 300, "lost"), qon::eUnexpected);
}

}  // namespace
}  // namespace bl
