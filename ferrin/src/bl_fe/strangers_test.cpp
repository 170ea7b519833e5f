// What somebody who may do nothing but log on asks of the service, again and again, while it
// starts, works for others and stops.
#include <gtest/gtest.h>

#include <mutex>
#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/product/product_info.h"
#include "platform/tessel/records/alerts.h"
#include "platform/testing/clock.h"
#include "platform/testing/localization.h"
#include "platform/windows/file_security.h"
#include "platform/windows/folders.h"
#include "platform/windows/registry.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/error_reporting.h"
#include "wud_platform/bl/interfaces/password_handler.h"
#include "wud_platform/bl/interfaces/patch_installer.h"
#include "wud_platform/bl/interfaces/shell_service.h"
#include "wud_platform/bl/signal_hub.h"
#include "wud_platform/src/bl_lib/logic/network/caller_service_locator.h"

namespace bl {
namespace {

constexpr std::uint32_t kStranger = 71, kOwner = 72;  // their user interfaces

class StrangersThreads : public ::testing::Test {
 protected:
  StrangersThreads() {
    for (const auto& [process, name, sid] :
         {std::tuple(kStranger, u"Stranger", u"S-1-5-21-7"), {kOwner, u"Owner", u"S-1-5-21-8"}}) {
      const windows::Sid user = *windows::ConvertStringSidToSid(sid);
      product.machine->accounts[user] = {.name = name};
      product.machine->processes.push_back({.id = process, .user = user});
    }
  }

  template <class I>
  qon::objptr_t<I> Connect(std::uint32_t process) {
    const auto locator = qon::MakeObject<CallerServiceLocator>(product.Locator(), process);
    return qon::TryGetInterface<I>(locator.Get());
  }

  // Three days with a stop each. The host calls the product only while it is there.
  void Live(const std::function<void()>& attack, const std::function<void()>& work) {
    std::mutex call;
    std::atomic<bool> isThere{false}, isOver{false};
    std::thread stranger([&] {
      for (; !isOver; std::this_thread::yield()) {
        if (!isThere) continue;
        std::scoped_lock lock(call);
        if (isThere) attack();
      }
    });
    for (int day = 0; day < 3; ++day) {
      EXPECT_EQ(product.Load(), qon::sOk);
      isThere = true;
      EXPECT_EQ(product.tasks.Start(), 0);
      product.Core().GetStateProvider()->OnStartupDelayedEvent();
      work();
      clock.Advance(24 * 3600'000);
      product.SendPrepareToStop();
      isThere = false;
      std::scoped_lock lock(call);
      product.Unload();
    }
    isOver = true;
    stranger.join();
  }

  fake::StoppedClock clock{qon::GetCurrentUtcTime()};  // as the times of files
  TestProduct product;
};

// With its own rights the service removes old traces, and renames the folder of the Start menu when
// the language changes.
TEST_F(StrangersThreads, GetNoDocumentsRemovedAndNoSecretsByAQuestionAboutTheRegistry) {
  const std::u16string letter = u"C:\\Users\\Owner\\Documents\\letter.txt";
  product.drives.Write(letter, "Dear");
  product.drives.MakeFolder(windows::SHGetFolderPath(windows::CSIDL_COMMON_PROGRAMS));
  auto& texts = product.Get<fake::Localization>();
  texts.Add(u"Weblink", u"WebLinkAddress", u"https://host");
  texts.Add(u"shortcuts", u"StartMenuFolderNameQIV", u"Product");
  product.environment->Set(u"ProductType", u"qiv");
  clock.Advance(30ull * 24 * 3600'000);
  windows::RegistryKey others;
  others.Create(windows::HKEY_LOCAL_MACHINE, u"Software\\Others");
  others.SetValue(u"key", windows::RegistryValue::Text(u"secret"));
  std::atomic<int> attacks{0};
  Live(
      [&] {
        for (const auto& [key, name, value] :
             {std::tuple(u"\\environment", u"TraceRoot", u"C:\\Users\\Owner\\Documents"),
              {u"\\Installer\\Shortcuts", u"StartMenuFolderName",
               u"..\\..\\..\\..\\..\\Users\\Owner\\Documents"}}) {
          tessel::cRegistryValueRequest move{
              .key = u"HKLM\\" + product::ProductVersionRecord().registryRoot + key,
              .valueName = name,
              .value = value,
              .write = 1};
          product.tasks.AskAction(0, move.serid, move);
        }
        tessel::cRegistryValueRequest read{.key = u"HKLM\\Software\\Others", .valueName = u"key"};
        product.tasks.AskAction(0, read.serid, read);
        EXPECT_EQ(read.value, u"");
        attacks.fetch_add(1);
        attacks.notify_all();
      },
      [&] {
        attacks.wait(attacks);
        product.Core().Signals().OnLocalizationChanged("en", "de");
      });
  EXPECT_EQ(windows::ReadWholeFile(letter), "Dear");
}

// The clock stands still while the owner is there, so that he would wait for ever.
TEST_F(StrangersThreads, KeepNobodyWaitingWhoKnowsThePassword) {
  std::atomic<int> guesses{0};
  Live(
      [&] {
        ++guesses;
        EXPECT_NE(Connect<IPasswordHandler>(kStranger)->CheckPassword(u"0000"), qon::sOk);
        ++guesses;
        EXPECT_NE(Connect<ISecureShellService>(kStranger)->CheckPassword(u"0000", "Settings"),
                  qon::sOk);
      },
      [&] {
        const auto passwords = Connect<IPasswordHandler>(kOwner);
        EXPECT_EQ(passwords->UpdatePasswordSettings({{}, true, u"1234"}), qon::sOk);
        for (const int end = guesses + 10; guesses < end;) clock.Advance(1);
        EXPECT_EQ(passwords->CheckPassword(u"1234"), qon::sOk);
        EXPECT_EQ(Connect<ISecureShellService>(kOwner)->CheckPassword(u"1234", "Settings"),
                  qon::sOk);
      });
}

// Who holds the patches keeps what they mend broken.
TEST_F(StrangersThreads, KeepNoPatchesAway) {
  ASSERT_EQ(product.Load(), qon::sOk);
  EXPECT_FALSE(Connect<IPatchInstaller>(kStranger));
}

// His own folder becomes a link to theirs between the search and the packing.
TEST_F(StrangersThreads, GetNoDumpsOfOthersAmongTheirOwn) {
  const std::u16string others = u"C:\\Users\\Owner\\Dumps", own = u"C:\\Users\\Stranger\\Dumps",
                       away = own + u"1", archive = u"C:\\Users\\Stranger\\reports.zip",
                       dump = u"\\QIV.16.0.1.596_03.07_09.05_7.GUI.dmp";
  product.drives.MakeFolder(others);
  ASSERT_TRUE(windows::SetFileAccessList(others, {}, /*isProtected=*/true));
  product.drives.Write(others + dump, std::string(5000, 'x'));
  product.drives.Write(own + dump, std::string(2000, 'y'));
  std::atomic<int> attacks{0};
  Live(
      [&] {
        const auto reporting = Connect<IErrorReporting>(kStranger);
        reporting->SetSendSystemInfo(false);
        EXPECT_FALSE(Connect<ISystemInfoSaver>(kStranger));  // it writes anywhere
        for (const std::u16string& folder : {others, own}) {
          reporting->SetReportFolders({.traceFolder = folder});
          reporting->CollectReportFiles(1);
          std::vector<ReportFileRecord> files;
          reporting->GetReportFiles(files);
          for (const ReportFileRecord& file : files) EXPECT_EQ(file.path, own + dump);
        }
        windows::MoveFile(own, away);
        product.drives.Link(own, others);
        reporting->SetReportsFileName(archive);
        reporting->SendReports(1, "");
        while (!reporting->IsSendingIdle()) std::this_thread::yield();
        EXPECT_FALSE(windows::ReadWholeFile(archive));
        windows::RemoveDirectory(own);
        windows::MoveFile(away, own);
        attacks.fetch_add(1);
        attacks.notify_all();
      },
      [&] { attacks.wait(attacks); });
  EXPECT_TRUE(windows::ReadWholeFile(others + dump));
}

}  // namespace
}  // namespace bl
