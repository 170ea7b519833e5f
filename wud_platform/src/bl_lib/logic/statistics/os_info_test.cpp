/*
 * Compares the whole texts of QueryOsInfo with those expected for versions set on a fake machine.
 * The rows cover the order of the edition tables, the joins with missing or doubled spaces, and
 * versions without a name or an edition. A second test adds the 64-bit suffix and the failing
 * version query.
 */
#include "os_info.h"

#include <gtest/gtest.h>

#include "platform/testing/machine.h"
#include "platform/testing/system_metrics.h"
#include "platform/windows/last_error.h"

namespace bl {
namespace {

TEST(OsInfo, HasTheTextsThatStatisticsAreReadBy) {
  constexpr std::uint8_t kController = 2, kServer = 3;
  const struct {
    windows::OsVersion version;
    // A row with 0 sets the metric of that number, which the code under test does not ask for.
    std::uint32_t metric;  // that is not 0
    const char *name, *servicePack;
  } cases[] = {
      {{3, 51, 0}, 0, "NT 3.51 Workstation", ""},
      {{4, 0, 0, 0, 0, 2, kController}, 0, "NT 4.0 ServerEnterprise EditionDomain Controller", ""},
      {{5, 0, 0, 4, 0, 0x402, kServer}, 0, "2000 Advanced Server", "Service Pack 4"},
      {{5, 1, 0, 2, 1, 0x240}, 0, "XP Home Edition", "Service Pack 2.1"},
      {{5, 1}, windows::SM_TABLETPC, "XP Tablet PC Edition", ""},
      {{5, 2}, 0, "XP Professional", ""},
      {{5, 2, 0, 0, 0, 0x8000, kServer}, windows::SM_SERVERR2, " Home Server", ""},
      {{5, 2, 0, 0, 0, 0x400, kServer}, windows::SM_SERVERR2, "2003 R2 Server  Web Edition", ""},
      {{5, 2, 0, 0, 0, 0x20, kServer}, 0, "2003 Server Standard Edition", ""},
      {{6, 0, 0, 0, 0, 0x21, kServer}, 0, "2008 Server for Small Business", ""},
      {{6, 1, 0, 0, 0, 2, kController},
       0,
       "2008 R2 Server Enterprise EditionDomain Controller",
       ""},
      {{6, 3, 0, 0, 0, 0, kServer}, 0, "2012 R2 Server Standard Edition", ""},
      {{6, 4, 0, 0, 0, 0x200}, 0, "6.4 Home", ""},
      {{10, 0, 10586}, 0, "10", ""},
      {{11, 0, 0, 0, 0, 0x200}, 0, "11.0", ""},
  };
  for (const auto& c : cases) {
    // A new machine for each row keeps the metric of one from reaching the next.
    fake::Machine machine;
    machine->version = c.version;
    machine->Part<fake::SystemMetrics>()[static_cast<windows::SystemMetric>(c.metric)] = 1;
    OsInfo info;
    EXPECT_EQ(QueryOsInfo(info), qon::sOk);
    EXPECT_EQ(info.name, c.name);
    EXPECT_EQ(info.servicePack, c.servicePack);
  }
}

TEST(OsInfo, TellsThe64BitMachineAndTheOneThatDoesNotAnswer) {
  fake::Machine machine;
  machine->version = {6, 1, 7601, 1, 0, 0x200};
  machine->is64Bit = true;
  OsInfo info;
  EXPECT_EQ(QueryOsInfo(info), qon::sOk);
  EXPECT_EQ(info.name, "7 Home x64 Edition");
  // `info` still holds the texts of the successful call, so the empty ones below prove that a
  // failure clears them.
  machine->versionError = windows::ERROR_GEN_FAILURE;
  EXPECT_EQ(QueryOsInfo(info), qon::eUnexpected);
  EXPECT_EQ(info.name + info.servicePack, "");
}

}  // namespace
}  // namespace bl
