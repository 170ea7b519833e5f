// The power fails at any moment of a machine's life, again and again. The next start works, what
// was committed before is there, and the user is shown what he would be shown without it.
//
// Each life between two cuts is a process of its own, which ends with one of the records that the
// product traces.
#include <gmock/gmock.h>

#include <filesystem>
#include <random>
#include <thread>

#include "ferrin/src/bl_fe/testing/power_cut.h"
#include "platform/testing/disk_cache.h"
#include "platform/windows/file.h"
#include "wud_platform/bl/interfaces/error_reporting.h"
#include "wud_platform/bl/interfaces/force_update_settings_exporter.h"
#include "wud_platform/bl/interfaces/host_file_controller.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

// To the end of the ninety days, or until the product has traced that many records.
void Live(const fake::DriveRoot& drives, int records) {
  MachineLife life(drives);
  CutPowerAfter(records, life);
  life.Start();
  for (int days = 1; !life.IsOver(); ++days) {
    const Days& today = life.Today();
    life.LiveADay();
    const std::string picture = life.Picture();
    // What the power has interrupted may take until the next day, and a new version whose
    // installation it has cut off is left to the user.
    if (days > 1 && !today.world.hasNewVersion && picture != today.picture) {
      throw std::runtime_error("day " + std::to_string(life.Day()) + ": " + picture);
    }
  }
  life.Stop();
}

TEST(PowerCuts, LoseNothingInNinetyDays) {
  // A life has about a million records: five hundred cuts, or ten.
  const int longest = std::getenv("SLOW_TESTS") ? 4'000 : 200'000;
  std::mt19937 random(1 + ::testing::UnitTest::GetInstance()->random_seed());
  fake::DriveRoot drives;
  fake::InstallProduct(drives);
  End end = End::kOfPower;
  while (end == End::kOfPower) {
    const int records = 1 + static_cast<int>(random() % longest);
    end = LiveOnce([&] { Live(drives, records); });
  }
  EXPECT_EQ(end, End::kOfLife);
}

TEST(PowerCuts, CostNoFileThatHasJustTakenThePlaceOfOthers) {
  MachineLife life;
  TestProduct& product = life.product;
  life.Start();
  std::u16string hosts, settings;
  product.environment->Expand(u"%SystemRoot%\\system32\\drivers\\etc\\hosts", hosts);
  product.environment->Expand(u"%DataFolder%\\settings_exported.cfg", settings);
  product.drives.Write(hosts, "1.1.1.1 www.morvath-lab.invalid\n127.0.0.1 localhost\n");
  product.drives.Write(settings, "of yesterday");
  product.drives.Write(u"C:\\report.zip", "of yesterday");
  life.LeaveDump();
  const fake::DiskCache disk(product.drives.Native());

  life.LiveADay();  // with the user's first steps
  life.Enter({.hasNews = true});
  life.LiveADay();
  EXPECT_THAT(life.Picture(), HasSubstr("UnreadNews"));
  EXPECT_EQ(product.GetService<IHostFileController>()->CureHostsFile(), qon::sOk);
  EXPECT_EQ(windows::ReadWholeFile(hosts), "127.0.0.1 localhost\n");
  product.Core().GetService<IForceUpdateSettingsExporter>()->RequestExport();
  const auto reporting = product.GetService<IErrorReporting>();
  reporting->SetSendSystemInfo(false);
  reporting->SetReportsFileName(u"C:\\report.zip");
  EXPECT_EQ(reporting->CollectReportFiles(1), qon::sOk);
  EXPECT_EQ(reporting->SendReports(1, ""), qon::sOk);
  while (!reporting->IsSendingIdle()) std::this_thread::yield();
  product.WaitForTasks();
  for (const std::u16string& path : {settings, std::u16string(u"C:\\report.zip")}) {
    EXPECT_NE(windows::ReadWholeFile(path), "of yesterday");
  }
  life.Stop();

  for (const auto& file :
       std::filesystem::recursive_directory_iterator(product.drives.Native() + "/C")) {
    const std::string path = file.path();
    const bool isDatabase = path.find(".db") != path.npos;
    if (file.is_symlink() || !file.is_regular_file() || isDatabase) continue;
    EXPECT_TRUE(disk.IsOnDisk(path)) << path;
  }
}

}  // namespace
}  // namespace bl
