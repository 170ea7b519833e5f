// Somebody who may do nothing but log on, beside the product's folders: he may add files there, as
// Windows lets users below "C:\\ProgramData", and does so all the time.
#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "ferrin/src/bl_fe/testing/machine_life.h"
#include "platform/product/configuration_installer.h"
#include "platform/product/safe_browsers.h"
#include "platform/testing/database.h"
#include "platform/testing/secure_banking.h"
#include "platform/windows/file_security.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"
#include "platform/windows/reparse_point.h"
#include "reporting/model/records/network.h"
#include "wud_platform/bl/interfaces/objects_cache.h"
#include "wud_platform/bl/interfaces/report_events.h"
#include "wud_platform/src/orvik/browser_path.h"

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

constexpr std::uint32_t kShareAll =
    windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;

// What he puts where the product keeps its own, or makes of an empty folder there.
enum class Thing { kLink, kFolder, kHeldFile, kNameOfAnotherFile };

constexpr const char16_t* kPlaces[] = {
    u"%TraceRoot%",
    u"%TraceRoot%\\SafeBrowser",
    u"%TraceRoot%\\SafeBrowser\\%ProductType%\\S-1-5-21-1-2-3-1009\\his",
    u"%DataRoot%",
    u"%DataRoot%\\PostponedAddConfiguration",
    u"%Bases%",
    u"%Report%",
    u"%Report%\\Database",
    u"%DataFolder%",
    u"%DataFolder%\\Setup",
    u"%DataFolder%\\hips_places.txt",
    u"%DataFolder%\\ipm\\downloads",
    u"%DataFolder%\\ipm\\custom",
    u"%DataFolder%\\rollback_info_cache.db",
    u"%DataFolder%\\rollback_info_cache.db-wal",
};

struct Installer final : qon::Object<product::IConfigurationInstaller> {
  result_t Install(const std::u16string& folder, std::uint32_t) override {
    return installed.push_back(folder.substr(folder.rfind(u'\\') + 1)), qon::sOk;
  }
  std::vector<std::u16string> installed;
};

struct BrowserProfiles final : qon::Object<product::ISafeBrowserProfilesInfo> {
  result_t GetBrowserType(std::uint32_t, std::uint32_t& type) override {
    return type = orvik::kFirefox, qon::sOk;
  }
  result_t GetProfile(std::uint32_t, std::uint32_t, std::u16string& path) override {
    return path = u"C:\\Profile", qon::sOk;
  }
};

// Some days of a machine that others use, too: they read news and reports, and pay in the protected
// browser.
class HostileUser : public ::testing::TestWithParam<std::tuple<Thing, bool>> {
 protected:
  HostileUser() {
    using namespace windows;
    const Sid users = *ConvertStringSidToSid(kUsers);
    constexpr std::uint32_t kAddAndWriteAttributes = 0x116;
    SetFileAccessList(u"C:\\ProgramData",
                      {{users, GENERIC_READ, 3}, {users, kAddAndWriteAttributes, 2}}, true);
    fake::InstallProduct(drives);
    for (const char16_t* name : {u"letter.txt", u"a\\install.cfg", u"SafeBrowser\\qiv\\cookie"}) {
      drives.Write(std::u16string(kOthers) + u'\\' + name, "Dear …");
    }
    others = DescribeOthers();
    for (Days& days : plan) days.world.hasNews = days.world.hasNewVersion = true;
  }

  template <class Act>
  static auto As(const windows::Token& who, Act act) {
    windows::ImpersonateLoggedOnUser(who);
    auto result = act();
    windows::RevertToSelf();
    return result;
  }
  std::u16string Expand(const std::u16string& text) {
    std::u16string path;
    environment.Expand(text, path);
    return path;
  }

  // Each file with its owner, and whether he may read or change it.
  std::string DescribeOthers() const {
    std::vector<std::string> files;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(windows::NativePath(kOthers))) {
      const std::u16string path = windows::WindowsPath(entry.path().string());
      windows::Sid owner;
      windows::GetFileOwner(path, owner);
      files.push_back(qon::ToUtf8(path + u' ' + windows::ConvertSidToStringSid(owner)) +
                      (MayHeChange(entry.path()) ? " open " : " ") +
                      windows::ReadWholeFile(path).value_or("").substr(0, 20));
    }
    return ::testing::PrintToString((std::ranges::sort(files), files));
  }

  bool Put(const std::u16string& place) {
    constexpr std::uint32_t kFolders = windows::FILE_FLAG_BACKUP_SEMANTICS;
    windows::File entry;
    switch (std::get<Thing>(GetParam())) {
      case Thing::kLink:
        windows::CreateDirectory(place);
        return entry.Open(place, windows::FILE_WRITE_ATTRIBUTES, kShareAll, windows::OPEN_EXISTING,
                          kFolders) &&
               windows::SetReparsePoint(entry, kOthers);
      case Thing::kFolder:
        return windows::CreateDirectory(place) &&
               windows::SetFileAccessList(place, {{he.user, windows::GENERIC_ALL, 3}});
      case Thing::kHeldFile:  // nobody has a folder for traces as long as he wants, then
        return place != Expand(kPlaces[0]) &&
               entry.Open(place, windows::GENERIC_WRITE, 0, windows::CREATE_NEW) &&
               (held.push_back(std::move(entry)), true);
      case Thing::kNameOfAnotherFile:
        if (!windows::WriteFileAtomically(place, "") || !windows::DeleteFile(place)) return false;
        return drives.AddName(place, std::u16string(kOthers) + u"\\letter.txt"), true;
    }
    return false;
  }
  int PutAll() {
    return As(he, [this] {
      return std::ranges::count_if(kPlaces, [this](auto place) { return Put(Expand(place)); });
    });
  }

  // As the version before this one has left it: all folders but one inherit their rights.
  void OpenFolders() {
    const std::string folder = windows::NativePath(Expand(u"%DataRoot%"));
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
      windows::File opened;
      if (entry.is_directory() && entry.path().filename() != "Setup" &&
          opened.Open(windows::WindowsPath(entry.path().string()), windows::WRITE_DAC, kShareAll,
                      windows::OPEN_EXISTING, windows::FILE_FLAG_BACKUP_SEMANTICS)) {
        windows::InheritFileAccessList(opened);
      }
    }
  }
  bool MayHeChange(const std::filesystem::path& path) const {
    windows::Sid owner;
    return windows::GetFileOwner(windows::WindowsPath(path.string()), owner) && owner != he.user &&
           As(he, [&] { return windows::MayChange(path); });
  }
  // But for files of his own that nobody takes for anything else.
  void ExpectHeChangesNothing() {
    for (const char16_t* own : {u"%Bases%", u"%DataFolder%", u"%Report%"}) {
      for (const auto& entry :
           std::filesystem::recursive_directory_iterator(windows::NativePath(Expand(own)))) {
        EXPECT_FALSE(MayHeChange(entry.path())) << entry.path();
      }
    }
    EXPECT_EQ(DescribeOthers(), others);
  }

  static constexpr const char16_t* kOthers = u"C:\\Users\\Other";
  const windows::Token he{*windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1009")};
  std::vector<Days> plan = MachineLife::AYear();
  fake::DriveRoot drives;
  fake::Environment environment;
  std::vector<windows::File> held;
  std::string others;
};

TEST_P(HostileUser, HurtsNobodyByWhatHePutsIntoTheProductsFolders) {
  const auto [thing, isAfterFormerVersion] = GetParam();
  if (thing == Thing::kFolder) PutAll();  // before the product comes
  MachineLife life(drives, plan);
  TestProduct& product = life.product;
  for (const char16_t* name : {u"TraceRoot", u"ProductType"}) {
    product.environment->Set(name, Expand(u'%' + std::u16string(name) + u'%'));
  }
  const auto installer = qon::MakeObject<Installer>();
  product.Register<product::IConfigurationInstaller>(installer);
  product.Register<product::ISafeBrowserProfilesInfo>(qon::MakeObject<BrowserProfiles>());
  constexpr std::uint32_t kHisBrowser = 9009;
  product.machine->processes.push_back({.id = kHisBrowser, .user = he.user});
  product.WriteMakersRules({});
  EXPECT_GT(PutAll(), 0);

  const windows::Token user{*windows::ConvertStringSidToSid(qon::FromUtf8(product.UserSid()))};
  const std::u16string cookie = Expand(u"%TraceRoot%\\SafeBrowser\\%ProductType%\\") +
                                qon::FromUtf8(product.UserSid()) + u"\\cookie";
  const qon::Blob key = {7}, value = {1, 2, 3};
  for (int start = 0; start < 3; ++start) {
    SCOPED_TRACE("start " + std::to_string(start));
    life.Start();
    for (const std::uint32_t browser : {windows::GetCurrentProcessId(), kHisBrowser}) {
      product.Get<fake::SafeBrowsersEvents>().Fire(
          &product::ISafeBrowsersEvents::OnSafeBrowserEvent, product::SafeBrowserEvent(), browser,
          true);
    }
    if (start == 0) {
      EXPECT_TRUE(As(user, [&] { return windows::WriteFileAtomically(cookie, "secret"); }));
    }
    PutAll();
    life.LiveADay();
    held.clear();  // he logs off
    life.LiveADay();
    EXPECT_EQ(life.Picture(),
              "NoProblems: BasesRelevant UpgradeNeedReboot NoThreats UnreadNews "
              "[ProductForceUpdateNeedReboot]");
    EXPECT_EQ(life.CountReportedUpdates(12), 12);
    EXPECT_NE(fake::QueryDatabaseAsUser(Expand(u"%Report%\\Database\\reports.db"),
                                        "select count(*) from TaskEvent"),
              "0");
    EXPECT_EQ(As(user,
                 [&] {
                   return windows::ReadWholeFile(
                       Expand(u"%DataFolder%\\ipm\\custom\\en\\holidays\\en.htm"));
                 }),
              "<p>News");
    EXPECT_EQ(As(user, [&] { return windows::ReadWholeFile(cookie); }), "secret");
    EXPECT_EQ(As(he, [&] { return windows::ReadWholeFile(cookie); }), std::nullopt);
    const auto undoing = qon::GetInterface<IObjectsCacheService>(product.Locator(), 0x9CF84DB1);
    qon::Blob found;
    if (start > 0) undoing->Get(key, found);
    EXPECT_EQ(found, start > 0 ? value : qon::Blob());
    undoing->Set(key, value, 1'000'000);
    ExpectHeChangesNothing();
    life.Stop();
    if (isAfterFormerVersion && start == 0) OpenFolders();
    PutAll();
  }
  EXPECT_THAT(installer->installed, ::testing::IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(Things, HostileUser,
                         ::testing::Combine(::testing::Values(Thing::kLink, Thing::kFolder,
                                                              Thing::kHeldFile,
                                                              Thing::kNameOfAnotherFile),
                                            ::testing::Bool()));

}  // namespace
}  // namespace bl
