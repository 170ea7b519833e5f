/*
 * Runs whole upgrades against a fake machine and host, then compares what the running product
 * holds with what an older version's file said. A test writes old settings to `kFile`, calls
 * `Upgrade`, and reads back the profiles in `core.tasks`, the recorded calls, the trace text or
 * the list of files. The fixture is built anew for each test, but rounds within a test share its
 * state, so a test that needs a fresh start reloads a saved tree or takes the recorded calls
 * first. The longest test breaks one thing at a time, expects a certain error, repairs the damage
 * and expects the next attempt to succeed.
 */
#include "upgrade/settings_upgrader.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/product/keyboard_settings.h"
#include "platform/qon/accounts.h"
#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/web_toolbar.h"
#include "platform/testing/accounts.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/persistent_data.h"
#include "platform/testing/product_host.h"
#include "platform/testing/settings.h"
#include "platform/testing/settings_export.h"
#include "platform/testing/task_services.h"
#include "platform/windows/registry.h"
#include "qon/filesystem.h"
#include "upgrade/testing/old_settings.h"
#include "wud_platform/bl/interfaces/hips_settings_customizer.h"
#include "wud_platform/bl/settings_structures.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::upgrade {
namespace {

using tessel::RegistryKey;
using tessel::SettingsValue;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsSupersetOf;
using ::testing::Not;

constexpr const char16_t* kFile = u"C:\\Program Files\\Morvath Lab\\OXR16.0.1\\install.cfg";
constexpr const char16_t* kData = u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Data";

// Adds three backups to the old settings. The fixture gives the running product "Backup$there"
// beforehand, so an upgrade can bring in only the other two. "Backup$" is the bare prefix with no
// name after it.
RegistryKey MakeSettings(int version) {
  RegistryKey top = MakeOldSettings(version);
  for (const char16_t* backup : {u"Backup$mine", u"Backup$", u"Backup$there"}) {
    // Relies on `Create` returning a key that exists already: "profiles" is there from
    // `MakeOldSettings`, and each round must add to it, not replace it.
    top.Create(u"Product\\profiles").Create(backup);
  }
  return top;
}

struct SettingsUpgraderTest : testing::Test {
  // The defaults of versions 14 and 15 must lie in the data folder before an upgrade that passes
  // through those versions; one test removes the first of them to make an upgrade from 13 fail.
  SettingsUpgraderTest() {
    fake::InstallProduct(drives);
    fake::ServeTasks(core, core.tasks);
    InstallDefaults(kData);
    core.tasks.AddProfile("Product", GetProfile(u"Backup$there"));
    // Drops the calls that the setup itself caused, so that a test sees just those it provokes.
    core.calls->Take();
  }
  static tessel::cProfileTree GetProfile(std::u16string name) {
    tessel::cProfileTree profile;
    profile.name = std::move(name);
    return profile;
  }

  // Each call makes a new upgrader, so a second attempt inherits nothing from the first except
  // what is in the product and on the drive. No preparer is passed, which means that an unreadable
  // file is simply an error here. Uploaded settings are handed over only when a test has filled
  // `uploaded`.
  result_t Upgrade(std::uint32_t mode = 0) {
    const auto upgrader = CreateSettingsUpgrader(&core.tasks);
    if (uploaded) upgrader->Externals().SetUploadedSettings(u"ParCtl", uploaded, 13);
    return upgrader->Upgrade(nullptr, kFile, mode);
  }
  bool HasProfile(const char* name) {
    tessel::cProfileBase profile;
    return core.tasks.GetProfileInfo(name, profile) >= 0;
  }
  // Lists paths, not contents; comparing two lists shows whether an upgrade left a file behind or
  // removed one. The directory iterator promises no order, hence the sorting.
  std::vector<std::string> Files() const {
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(drives.Native())) {
      if (entry.is_regular_file()) files.push_back(entry.path());
    }
    std::sort(files.begin(), files.end());
    return files;
  }

  // Members are built in this order and destroyed in reverse, so the core goes away before the
  // drives and the machine beneath it.
  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  qon::anyptr_t uploaded;
};

// Upgrades from each of the four versions, starting from the same saved tree, and compares a table
// of values. Skipped parts must keep the product's value: "File_Monitoring" is off in the old file
// but stays 1 here.
TEST_F(SettingsUpgraderTest, TheRunningProductGetsWhatTheUserHadSet) {
  const std::string before = core.tasks.Save();
  const auto& tasks = core.tasks;
  const auto product = [&] {
    return *tasks.Profile("Product").m_cfg.m_settings.As<tessel::cProductSettings>();
  };
  // `get` runs after the upgrade and so reads the new state. `after` is indexed by version - 13:
  // `AllowServiceStop` is 1 from 13 and 0 from the others. An empty list stands for four zeros, as
  // with `EnablePswrdProtect`, which the old file has as 1 and the product must not take over.
  const struct {
    const char* area;
    std::function<std::uint32_t()> get;
    std::array<std::uint32_t, 4> after;  // from versions 13, 14, 15 and 16
  } kCases[] = {
      {"product settings", [&] { return product().BackupDays; }, {41, 41, 41, 41}},
      {"what is younger than they", [&] { return product().HypervisorAllowed; }, {1, 1, 1, 1}},
      {"a right that version 13 gave with the self-defence off",
       [&] { return product().AllowServiceStop; },
       {1, 0, 0, 0}},
      {"the password of the running product", [&] { return product().EnablePswrdProtect; }, {}},
      {"protection", [&] { return tasks.Profile("Protection").m_cfg.enabled; }, {}},
      {"a guard in it", [&] { return tasks.Profile("HipsTask").m_cfg.enabled; }, {}},
      {"a guard that is skipped",
       [&] { return tasks.Profile("File_Monitoring").m_cfg.enabled; },
       {1, 1, 1, 1}},
      {"a guard's settings",
       [&] { return tasks.Profile("Hips").m_cfg.m_settings.As<tessel::CHipsSettings>()->option12; },
       {11, 11, 11, 11}},
      {"the updater", [&] { return tasks.Profile("Updater").m_cfg.enabled; }, {1, 1, 1, 1}},
      {"keyboards",
       [&]() -> std::uint32_t {
         // With no settings stored the pointer is null and the case yields 0, which fails the
         // comparison with 3 instead of crashing the test.
         const auto settings = core.Get<fake::Settings>().Get(u"plugins.virtual_keyboard_facade");
         const auto* known = settings.As<product::KeyboardFacadeSettings>();
         return known ? known->keyboards.size() : 0;
       },
       {3, 3, 3, 3}},
      {"the portal's data",
       [&] { return core.Get<fake::PersistentData>().Get("QPX-agent").size(); },
       {3, 3, 3, 3}},
  };
  for (int version = 13; version <= 16; ++version) {
    // Without this reload, what version 13 brought would still be there for 14, and a value that
    // 14 failed to carry over would go unnoticed.
    ASSERT_GE(core.tasks.Load(before), 0);
    WriteTesselSettings(kFile, MakeSettings(version));
    EXPECT_EQ(Upgrade(), qon::sOk) << version;
    for (const auto& [area, get, after] : kCases) {
      EXPECT_EQ(get(), after[version - 13]) << area << " of " << version;
    }
    EXPECT_TRUE(HasProfile("Backup$mine"));
    // The old file holds the password encrypted with the container of its own version, while the
    // expected text is made without naming one. The upgrade therefore has to decrypt and encrypt
    // again, not copy the text.
    EXPECT_EQ(product().ProxySettings.ProxyPassword, fake::EncryptedPassword(kOldProxyPassword));
  }
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Dump old tessel settings"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Upgrade succeeded"));
  // The trace dumps the old settings, so it has to leave out both the clear proxy password and the
  // stored "salt and hash". The text covers all four upgrades above.
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr(qon::ToUtf8(kOldProxyPassword))));
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr("salt and hash")));
}

// All old guards are off and so is the product's "Hips", which must turn "Protection" off. The
// product itself has to stay on, even in the second round, where the old file has "Product"
// switched off.
TEST_F(SettingsUpgraderTest, GuardsThatAreOffLeaveTheProductOn) {
  core.tasks.EnableProfile("Hips", false, true);
  RegistryKey old = MakeSettings(16);
  for (const std::uint32_t enabled : {1, 0}) {
    old.Open(u"Product")->SetValue(u"enabled", SettingsValue::Number(enabled));
    WriteTesselSettings(kFile, old);
    EXPECT_EQ(Upgrade(), qon::sOk);
    EXPECT_EQ(core.tasks.Profile("Protection").m_cfg.enabled, 0u);
    EXPECT_EQ(core.tasks.Profile("Product").m_cfg.enabled, 1u) << enabled;
  }
}

TEST_F(SettingsUpgraderTest, AFileOfTheNewerFrameworkBringsItsServicesAlong) {
  const auto services = std::make_shared<qon::StorageContent>();
  const auto data = std::make_shared<qon::StorageContent>();
  const auto agent = std::make_shared<qon::StorageContent>();
  agent->members = {{"name", u"QPX-agent", nullptr},
                    {"data", {}, std::make_shared<qon::StorageContent>()}};
  data->members = {{"agent", {}, agent}};
  // Services and data are nearly empty here but not null. Null would leave the members out of the
  // file, and a file without services is refused, as a case further down expects.
  WriteQonSettings(kFile, MakeSettings(16), services, data);
  // Taken once the settings file exists, so that it counts among the files that must be the same
  // after both upgrades.
  const auto files = Files();
  for (const std::uint32_t mode : {0, 2}) {
    EXPECT_EQ(Upgrade(mode), qon::sOk);
    // Other calls may be recorded too; what matters is that both exports happen in either mode.
    EXPECT_THAT(core.calls->Take(),
                IsSupersetOf({"ExportSettings with services", "ExportPersistentData"}));
  }
  EXPECT_EQ(core.Get<fake::PersistentData>().Get("QPX-agent"), "") << "the exporter's business";
  EXPECT_EQ(Files(), files);
}

// Otherwise the product gives them their first settings at its start.
TEST_F(SettingsUpgraderTest, NotesThatTheUsersKeyboardsAreTakenOver) {
  // The storage is passed to the upgrader directly, since the fixture's `Upgrade` gives it none
  // and the test could not look at the note afterwards.
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  const auto areSet = OpenPersistentValue<bool>(storage, "", "VkSkDefault", false);
  // The refusal has to come first. The note must still be false after it, which could not be told
  // once a successful round had set it to true.
  for (const result_t refusal : {qon::eAccessDenied, qon::sOk}) {
    core.Get<fake::Settings>().Refuse(u"plugins.virtual_keyboard_facade", refusal);
    WriteTesselSettings(kFile, MakeSettings(13));
    EXPECT_EQ(CreateSettingsUpgrader(&core.tasks, storage)->Upgrade(nullptr, kFile, 0), refusal);
    EXPECT_EQ(GetPersistentValue<bool>(areSet), refusal == qon::sOk);
  }
}

// Older files say nothing of them, and their numbers had another meaning.
TEST_F(SettingsUpgraderTest, ForbidsNobodyMoreKindsOfSites) {
  // The running product forbids kinds 2 and 8 to one user, in two profiles. After upgrades from 13
  // and 14, in modes 0 and 2, the lists must hold exactly these two, in this order.
  constexpr const char16_t* kChild = u"S-1-5-21";
  tessel::cParCtlSettings parentalControl;
  tessel::cParCtlUserSettings child;
  child.webFilter.urlCategories = {2, 8};
  parentalControl.users = {{kChild, qon::anyptr_t(child)}};
  core.tasks.SetProfileInfo("ParCtl", parentalControl);
  tessel::cWebToolBarSettings toolBar;
  tessel::cWebToolBarUserSettings user;
  user.urlCategories = {2, 8};
  toolBar.users = {{kChild, qon::anyptr_t(user)}};
  core.tasks.SetProfileInfo("WebToolBar", toolBar);
  for (const int version : {13, 14}) {
    for (const std::uint32_t mode : {0, 2}) {
      WriteTesselSettings(kFile, MakeSettings(version));
      EXPECT_EQ(Upgrade(mode), qon::sOk);
      // Reads into the variables that set up the profiles, so that the checks below look at what
      // is stored now and not at the values given at the start.
      EXPECT_EQ(core.tasks.GetProfileInfo("ParCtl", parentalControl), qon::sOk);
      EXPECT_EQ(core.tasks.GetProfileInfo("WebToolBar", toolBar), qon::sOk);
      const auto* const limits =
          FindUserSettings(parentalControl.users, kChild, child.serid).As<decltype(child)>();
      const auto* const shown =
          FindUserSettings(toolBar.users, kChild, user.serid).As<decltype(user)>();
      // Stops the test when the user's settings were lost or changed their type, before the
      // pointers are used.
      ASSERT_TRUE(limits && shown);
      EXPECT_THAT(limits->webFilter.urlCategories, ElementsAre(2, 8));
      EXPECT_THAT(shown->urlCategories, ElementsAre(2, 8));
    }
  }
}

// The host's advertising filter has such settings before its first user.
TEST_F(SettingsUpgraderTest, LeavesProfilesAloneWhoseUsersSettingsNobodyKnows) {
  // The account exists, so the upgrade has a user to deal with when it meets the filter's
  // settings, which are of the general per-user type. What is checked is that no version makes it
  // fail.
  core.Get<fake::UserAccounts>().Add(u"child", u"S-1-5-21");
  tessel::cProfileTree filter = GetProfile(u"AdBlocker");
  filter.m_cfg.m_settings = qon::anyptr_t(tessel::cPerUserSettings());
  core.tasks.AddProfile("Product", filter);
  for (int version = 13; version <= 16; ++version) {
    WriteTesselSettings(kFile, MakeSettings(version));
    EXPECT_EQ(Upgrade(), qon::sOk);
  }
}

// Versions just outside 13 to 16 count as success with nothing done: `BackupDays` stays 30
// although the file says 41. The text "10", in contrast, is an error in the table of failures
// below.
TEST_F(SettingsUpgraderTest, SettingsOfUnknownVersionsChangeNothing) {
  const auto product = [this] {
    const auto settings = core.tasks.Profile("Product").m_cfg.m_settings;
    return settings.As<tessel::cProductSettings>()->BackupDays;
  };
  for (const char16_t* version : {u"12.0.0.1", u"17.0.0.1"}) {
    RegistryKey top = MakeSettings(16);
    top.Open(u"Product\\settings")->SetValue(u"SettingsVersion", SettingsValue::Text(version));
    WriteTesselSettings(kFile, top);
    EXPECT_EQ(Upgrade(), qon::sOk);
    EXPECT_EQ(product(), 30u);
  }
}

TEST_F(SettingsUpgraderTest, ProtectionStartsAgainWhenATaskInItWasSwitchedOn) {
  WriteTesselSettings(kFile, MakeSettings(16));
  // "Protection" is off beforehand and the exporter's configuration switches it on, so the upgrade
  // has to stop and start it. The stop must come right before the start.
  core.tasks.EnableProfile("Protection", false, true);
  auto& tasks = core.Get<fake::SettingsExporter>().configuration->monitoringTasks;
  tasks[u"Protection"] = {true, qon::anyptr_t(tessel::cTaskSettings())};
  core.calls->Take();
  EXPECT_EQ(Upgrade(), qon::sOk);
  const auto calls = core.calls->Take();
  const auto stop = std::find(calls.begin(), calls.end(), "Stop Protection");
  ASSERT_NE(stop, calls.end());
  EXPECT_EQ(stop[1], "Start Protection");
  // The same upgrade again, but with "Protection" on from the beginning. Nothing is switched on
  // now, so it must not be stopped.
  core.tasks.EnableProfile("Protection", true, true);
  core.calls->Take();
  EXPECT_EQ(Upgrade(), qon::sOk);
  EXPECT_THAT(core.calls->Take(), Not(Contains("Stop Protection")));
}

// Fails while the test wants it, in the middle of an upgrade.
struct Customizer final : qon::Object<IHipsSettingsCustomizer> {
  explicit Customizer(std::function<void()> a) : action(std::move(a)) {}
  // The comma runs the action and then reports success. The upgrade therefore goes on and fails
  // later, at whatever the action has changed.
  bool MergeSettingsWithDatabase(qon::RecordRef) override { return action(), true; }
  const std::function<void()> action;
};

// Takes a service away until it is repaired.
template <class I>
std::function<void()> TakeAway(fake::Host& host, qon::ClassId clsid = 0) {
  // The service is fetched before null is registered in its place, as it could not be found
  // afterwards. The returned function holds a reference to it by value but the host by reference,
  // so it must not outlive the host.
  qon::objptr_t<I> service;
  host.Locator()->GetService(I::iid, clsid, service.RefVoid());
  host.Register(I::iid, nullptr, clsid);
  return [=, &host] { host.Register(service, clsid); };
}

// Every case damages one thing and gets back a function that repairs it. The upgrade must then
// fail with the case's code, keep the list of files and take back the backups it made; after the
// repair the next one must succeed on the same tree.
TEST_F(SettingsUpgraderTest, AFailureLeavesNothingBehindAndTheNextAttemptSucceeds) {
  constexpr result_t eForeign = qon::Code(0x80000060);
  using Repair = std::function<void()>;
  auto& tasks = core.tasks;
  // Writes the damaged file at once and returns the repair, which writes an undamaged file of the
  // same version.
  const auto write = [](int version, const std::function<void(RegistryKey&)>& damage) {
    RegistryKey top = MakeSettings(version);
    damage(top);
    WriteTesselSettings(kFile, top);
    return [=] { WriteTesselSettings(kFile, MakeSettings(version)); };
  };
  // Works in two stages: `refuse` only builds the damage for the table, and the call begins to
  // fail when the loop runs it. The repair sets the result back to 0.
  const auto refuse = [&](const char* call) {
    return [&tasks, call]() -> Repair {
      tasks.SetResult(call, qon::eAccessDenied);
      return [&tasks, call] { tasks.SetResult(call, 0); };
    };
  };
  // Services and persistent data are null, so the file lacks both members. The repair puts a file
  // of the older framework in its place.
  const auto writeQon = [](bool withSettings) {
    WriteQonSettings(kFile, withSettings ? MakeSettings(16) : RegistryKey(), nullptr, nullptr);
    return [] { WriteTesselSettings(kFile, MakeSettings(16)); };
  };
  const struct {
    const char* what;
    result_t code;
    std::function<Repair()> damage;
    // True for failures so late that the product's profiles may have changed already; the saved
    // trees are then not compared. The other checks hold for these cases too.
    bool reachesProduct = false;
  } kCases[] = {
      {"the portal's credentials", eForeign,
       [&] { return TakeAway<qon::IRegistryStorageFactory>(core); }},
      {"no file", eForeign,
       [&]() -> Repair {
         qon::filesystem::DeleteFile(kFile);
         return [] { WriteTesselSettings(kFile, MakeSettings(16)); };
       }},
      {"a file of neither framework", eForeign,
       [&]() -> Repair {
         drives.Write(kFile, "<root/>");
         return [] { WriteTesselSettings(kFile, MakeSettings(16)); };
       }},
      {"a file without services", eForeign, [&]() -> Repair { return writeQon(true); }},
      {"an unknown version", qon::eNotSupported,
       [&]() -> Repair {
         return write(16, [](RegistryKey& top) {
           top.Open(u"Product\\settings")->SetValue(u"SettingsVersion", SettingsValue::Text(u"10"));
         });
       }},
      {"no profiles", qon::eNotFound,
       [&]() -> Repair {
         return write(16, [](RegistryKey& top) { top.Open(u"Product")->keys.Take(u"profiles"); });
       }},
      {"a backup that cannot be made", qon::eAccessDenied, refuse("CloneProfile Backup")},
      {"the product's profile", qon::eAccessDenied, refuse("GetProfileInfo Product")},
      {"accounts", qon::eNoInterface, [&] { return TakeAway<qon::IUserAccountInfo>(core); }},
      {"the first defaults", qon::Code(0x80010102),
       [&]() -> Repair {
         // An upgrade from 13 needs the defaults that 14 began with. The file of version 13 is
         // itself sound, so the repair restores just the defaults and the second attempt upgrades
         // from 13.
         qon::filesystem::DeleteFile(kData + std::u16string(u"\\14.0.1.610.cfg"));
         write(13, [](RegistryKey&) {});
         return [] { InstallDefaults(kData); };
       }},
      {"a step", qon::eNotFound,
       [&]() -> Repair {
         return write(15, [](RegistryKey& top) {
           top.Open(u"Product\\settings")->keys.Take(u"ProxySettings");
         });
       }},
      {"uploaded settings", eForeign,
       [&]() -> Repair {
         // Settings of a type that does not belong to "ParCtl". The fixture's `Upgrade` passes
         // them on as long as `uploaded` is filled, which the repair undoes.
         uploaded = qon::anyptr_t(tessel::cMask());
         return [&] { uploaded = {}; };
       }},
      {"the product's own settings", qon::eAccessDenied,
       [&]() -> Repair {
         // Reading "Product" starts to fail only when the customizer is called, in the middle of
         // the upgrade. Refusing it from the start is the earlier case "the product's profile",
         // which must leave the tree as it was.
         core.Register<IHipsSettingsCustomizer>(qon::MakeObject<Customizer>(
             [&] { tasks.SetResult("GetProfileInfo Product", qon::eAccessDenied); }));
         return [&] {
           tasks.SetResult("GetProfileInfo Product", 0);
           core.Remove<IHipsSettingsCustomizer>();
         };
       },
       true},
      {"the state of protection", qon::eAccessDenied, refuse("GetProfileInfo Protection"), true},
      {"the exporter", eForeign, [&] { return TakeAway<product::ITesselSettingsExporter>(core); },
       true},
      {"the configuration", eForeign,
       [&]() -> Repair {
         auto& failures = core.Get<fake::SettingsExporter>().configuration->failures;
         failures[u"monitoring"] = qon::eAccessDenied;
         return [&] { failures.clear(); };
       },
       true},
      {"a profile that is not stored", qon::eAccessDenied, refuse("SetProfileInfo Product"), true},
      {"the switch of a guard", qon::eAccessDenied, refuse("SetProfileInfo HipsTask"), true},
      {"persistent data", eForeign,
       [&] {
         return TakeAway<qon::IPersistentDataFactory>(core, qon::IPersistentDataFactory::clsid);
       },
       true},
  };
  const std::string installed = tasks.Save();
  for (const auto& [what, code, damage, reachesProduct] : kCases) {
    SCOPED_TRACE(what);
    ASSERT_GE(tasks.Load(installed), 0);
    WriteTesselSettings(kFile, MakeSettings(16));
    const Repair repair = damage();
    // Taken after the damage, since that may itself delete or rewrite files; only what the upgrade
    // does is to be compared.
    const std::string before = tasks.Save();
    const auto files = Files();
    core.calls->Take();
    EXPECT_EQ(Upgrade(), code);
    // Saved before the repair and the second attempt, as both could change the tree that the
    // comparison below is about.
    const std::string saved = tasks.Save();
    EXPECT_EQ(Files(), files);
    std::vector<std::string> deleted;
    for (const std::string& call : core.calls->Take()) {
      if (call.starts_with("DeleteProfile ")) deleted.push_back(call);
    }
    // Either the failure came before any backup was made, or both new ones are deleted in the
    // order of the file. "Backup$there" belonged to the product before and must not be among them.
    EXPECT_THAT(deleted,
                ::testing::AnyOf(::testing::IsEmpty(), ElementsAre("DeleteProfile Backup$mine",
                                                                   "DeleteProfile Backup$")));
    repair();
    EXPECT_FALSE(HasProfile("Backup$mine"));
    EXPECT_TRUE(HasProfile("Backup$there"));
    if (!reachesProduct) {
      EXPECT_EQ(saved, before);
    }
    // The tree is not reloaded, so anything left over from the failed attempt would get in the way
    // here.
    EXPECT_EQ(Upgrade(), qon::sOk);
    EXPECT_TRUE(HasProfile("Backup$mine"));
  }
}

struct Preparer final : qon::Object<ISourceFilePreparer> {
  result_t Prepare() override {
    calls += "prepare ";
    // The file appears only if preparing succeeds, just as the upgrader is told by the result.
    if (prepareResult == qon::sOk) WriteTesselSettings(kFile, MakeSettings(version));
    return prepareResult;
  }
  // Deletes the file, so that the next upgrade finds none and has to ask again, and then throws.
  // The upgrade must keep its own result in spite of the exception.
  result_t Finish() override {
    calls += "finish ";
    qon::filesystem::DeleteFile(kFile);
    throw std::runtime_error("nobody minds");
  }
  std::string calls;
  result_t prepareResult = qon::sOk;
  int version = 16;
};

// Four upgrades with one preparer. A missing file is prepared and given back, also when the
// upgrade fails in between. If preparing fails, `Finish` is not called and the result is the code
// for an unreadable file, not the preparer's own. A readable file does not involve the preparer at
// all.
TEST_F(SettingsUpgraderTest, AFileThatCannotBeReadIsPreparedAndGivenBack) {
  const auto upgrade = [&](Preparer& preparer) {
    return CreateSettingsUpgrader(&core.tasks)->Upgrade(&preparer, kFile, 0);
  };
  const auto preparer = qon::MakeObject<Preparer>();
  EXPECT_EQ(upgrade(*preparer), qon::sOk);
  // `std::exchange` empties the record while reading it, so each check sees the calls of one
  // upgrade.
  EXPECT_EQ(std::exchange(preparer->calls, ""), "prepare finish ");
  preparer->version = 13;
  qon::filesystem::DeleteFile(kData + std::u16string(u"\\14.0.1.610.cfg"));
  EXPECT_LT(upgrade(*preparer), 0);
  EXPECT_EQ(std::exchange(preparer->calls, ""), "prepare finish ");
  preparer->prepareResult = qon::eAccessDenied;
  EXPECT_EQ(upgrade(*preparer), qon::Code(0x80000060));
  EXPECT_EQ(std::exchange(preparer->calls, ""), "prepare ");
  WriteTesselSettings(kFile, MakeSettings(16));
  EXPECT_EQ(upgrade(*preparer), qon::sOk);
  EXPECT_EQ(preparer->calls, "");
}

TEST_F(SettingsUpgraderTest, BadArgumentsTouchNothing) {
  // The trace is emptied first and must still be empty after both calls: bad arguments are turned
  // down before anything is logged. Modes 0 and 2 are accepted in other tests, 1 is not.
  core.tracer->Clear();
  const auto upgrader = CreateSettingsUpgrader(&core.tasks);
  EXPECT_EQ(upgrader->Upgrade(nullptr, kFile, 1), qon::eInvalidArgument);
  EXPECT_EQ(upgrader->Upgrade(nullptr, u"", 0), qon::eInvalidArgument);
  EXPECT_EQ(core.tracer->Text(), "");
  EXPECT_FALSE(CreateSettingsUpgrader(nullptr));
}

}  // namespace
}  // namespace bl::upgrade
