// Somebody who may do nothing but log on, beside the product's databases: he may add files there,
// as Windows lets users below "C:\\ProgramData", and does so all the time.
#include <gtest/gtest.h>

#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/testing/database.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "reporting/model/records/network.h"
#include "wud_platform/bl/interfaces/objects_cache.h"
#include "wud_platform/bl/interfaces/report_events.h"

namespace bl {
namespace {

constexpr const char16_t* kVictim = u"C:\\Users\\Public\\letter.txt";

// SQLite takes it for one of a change that was cut off: it would leave one page of the database,
// and delete the file that is named.
std::string ForgeJournal(const std::string& file) {
  const auto number = [](std::uint32_t value) {
    return std::string{static_cast<char>(value >> 24), static_cast<char>(value >> 16),
                       static_cast<char>(value >> 8), static_cast<char>(value)};
  };
  const std::string magic = "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7";
  std::string journal = magic + number(0) + number(0) + number(1) + number(512) + number(4096);
  journal.resize(512);
  std::uint32_t sum = 0;
  for (const char letter : file) sum += letter;
  return journal + number((1 << 30) / 4096 + 1) + file + number(file.size()) + number(sum) + magic;
}

class HostileUserThreads : public ::testing::Test {
 protected:
  HostileUserThreads() {
    product.tracer->SetLevel(300);
    product.drives.MakeFolder(u"C:\\ProgramData");
    product.drives.Write(kVictim, "Dear …");
    constexpr std::uint32_t kAddFilesAndFolders = 6;
    windows::SetFileAccessList(
        u"C:\\ProgramData", {{*windows::ConvertStringSidToSid(windows::kUsers), kAddFilesAndFolders,
                              windows::CONTAINER_INHERIT_ACE}});
  }

  std::u16string Expand(const std::u16string& text) const {
    std::u16string path;
    product.environment->Expand(text, path);
    return path;
  }

  static void Write(const std::u16string& path, std::string_view content) {
    windows::File file;
    const std::uint32_t share = windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE;
    if (file.Open(path, windows::GENERIC_WRITE, share, windows::OPEN_ALWAYS)) {
      file.Write(content.data(), content.size());
    }
  }

  // Before the product's first start.
  void MakeFolders() const {
    windows::ImpersonateLoggedOnUser(user);
    for (std::size_t end = reports.find(u'\\'); end != reports.npos;) {
      end = reports.find(u'\\', end + 1);
      if (end != reports.npos) windows::CreateDirectory(reports.substr(0, end));
    }
    for (const char16_t* side : {u"-wal", u"-shm", u"-journal"}) {
      windows::CreateDirectory(reports + side);
      windows::CreateDirectory(rollback + side);
    }
    windows::RevertToSelf();
  }

  void Attack() const {
    const std::string journal = ForgeJournal(windows::NativePath(kVictim));
    const std::string noise(100, 'x');
    windows::ImpersonateLoggedOnUser(user);
    while (!isOver) {
      for (const char16_t* side : {u"", u"-wal", u"-shm"}) {
        Write(reports + side, noise);
        windows::DeleteFile(reports + side);
      }
      Write(reports + u"-journal", journal);
      Write(rollback + u"-journal", journal);
      windows::MoveFile(reports.substr(0, reports.rfind(u'\\')), u"C:\\ProgramData\\Windows.old");
    }
    windows::RevertToSelf();
  }

  TestProduct product;
  const windows::Token user{*windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1009")};
  const std::u16string reports = Expand(u"%Report%") + u"\\Database\\reports.db";
  const std::u16string rollback = Expand(u"%DataFolder%") + u"\\rollback_info_cache.db";
  std::atomic<bool> isOver{false};
};

TEST_F(HostileUserThreads, LosesNobodysFilesNorEndsTheService) {
  const int lives = std::getenv("SLOW_TESTS") ? 100 : 10;
  const qon::Blob key = {7}, value = {1, 2, 3};
  MakeFolders();
  std::thread attacker([this] { Attack(); });
  for (int life = 0; life < lives; ++life) {
    ASSERT_EQ(product.Load(), qon::sOk);
    const auto undoing = qon::GetInterface<IObjectsCacheService>(product.Locator(), 0x9CF84DB1);
    if (life == 0) undoing->Set(key, value, 1'000'000);
    qon::Blob found;
    undoing->Get(key, found);
    EXPECT_EQ(found, value) << life;
    product.SendStartup();
    for (int report = 0; report < 20; ++report) {
      product.GetService<reporting::IReportEventPublisher>()->PublishReportEvent(
          {u"Firewall", u"ids", 7}, reporting::NetworkAttackEvent());
    }
    product.SendPrepareToStop();
    product.Unload();
  }
  // What he began before the first start may still be done in the middle of it. But his own program
  // gets no further afterwards.
  EXPECT_EQ(fake::QueryDatabaseAsUser(reports,
                                      "create unique index Once on NetworkAttackEvent(reaction)"),
            "Runtime error near line 2: attempt to write a readonly database (8)");
  // Nor do others who read the reports.
  EXPECT_EQ(fake::DatabaseUser(reports).Query("select count(*) from NetworkAttackEvent"),
            std::to_string(20 * lives))
      << product.tracer->Text();
  isOver = true;
  attacker.join();
  EXPECT_EQ(windows::ReadWholeFile(kVictim), "Dear …");
}

}  // namespace
}  // namespace bl
