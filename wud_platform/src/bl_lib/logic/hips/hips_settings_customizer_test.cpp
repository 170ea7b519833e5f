/*
 * Tests the merging of intrusion prevention settings in two layers. The HipsMerge tests call
 * hips::MergeSettings directly on settings built by hand; the others run a HipsSettingsCustomizer
 * over fakes, write a database file and emit the signals that the component listens to. The
 * settings in force are kept by the core's tasks: a test stores them there, lets the component
 * work and reads them back into its own copy, which doesn't change by itself. Where a call is
 * refused or a file is held, the component tries again once the stopped clock is moved on, so
 * Advance comes after the obstacle is gone.
 */
#include "hips_settings_customizer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "common/hips_tree.h"
#include "platform/qon/storage.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/testing/application_control.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/file.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "settings_merge.h"
#include "wud_platform/bl/interfaces/report_db.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using hips::kOwnNode;
using tessel::CHipsSettings;
using tessel::HipsApplication;
using tessel::HipsResource;
using tessel::HipsRule;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::UnorderedElementsAre;

// Is ORed into the id of a group: kGroup | 2 is a group, while a plain 2 would be a program.
constexpr std::uint32_t kGroup = HipsApplication::kGroup;
constexpr std::uint32_t kRoot = HipsApplication::kRootId;

// The data is an empty file path unless a test replaces it, as the one about privileges does.
HipsResource Resource(std::uint32_t id, std::uint32_t parentId, std::u16string name = {}) {
  HipsResource resource{.id = id, .parentId = parentId};
  resource.name = std::move(name);
  resource.data = qon::anyptr_t(tessel::HipsFilePath());
  return resource;
}
HipsApplication Application(std::uint32_t id, std::uint32_t parentId, std::u16string name,
                            std::vector<HipsApplication> children = {}) {
  HipsApplication application{.id = id, .parentId = parentId, .children = std::move(children)};
  application.name = std::move(name);
  return application;
}
// The tests of the merge use extra as a mark of origin: 9 in rules of the database, 0 in those of
// the settings. The resource is fixed at 1, the node that Resource(1, 1) adds where rules name
// programs.
HipsRule Rule(std::uint32_t id, std::uint32_t extra, std::uint32_t flags = 1,
              std::uint32_t type = 0) {
  return {.id = id, .flags = flags, .type = type, .resourceId = 1, .extra = extra};
}

// "id:extra" of each rule.
std::string Rules(const std::vector<HipsRule>& rules) {
  std::string text;
  for (const HipsRule& rule : rules) {
    text += std::to_string(rule.id) + ':' + std::to_string(rule.extra) + ' ';
  }
  return text;
}
// Lists a parent before its children and leaves out the root itself, so that Names of a group
// gives just what is in it. The comma expression is there because push_back returns nothing, while
// the walk needs true to go on.
template <class Node>
std::vector<std::u16string> Names(const Node& root) {
  std::vector<std::u16string> names;
  hips::WalkBelow(root, [&](const Node& node) { return names.push_back(node.name), true; });
  return names;
}

// MergeSettings takes the settings from current and leaves its result in updated. A test that
// merges twice must therefore fill updated anew, or merge into a copy.
struct HipsMerge : testing::Test {
  void Merge() { EXPECT_EQ(hips::MergeSettings(nullptr, current, updated), qon::sOk); }

  fake::Machine machine;
  CHipsSettings current;
  CHipsSettings updated;
};

TEST_F(HipsMerge, RulesFollowTheDatabaseUnlessTheyAreTheUsers) {
  constexpr std::uint32_t kPermanent = 0x3FFFFFFF;
  const std::vector<HipsRule> fromBases = {Rule(1, 9), Rule(2, 9), Rule(3, 9, 1, 4),
                                           Rule(7, 9, 1, 4), Rule(kOwnNode | 8, 9, 1, 4)};
  updated.rules = fromBases;
  Merge();
  EXPECT_EQ(Rules(updated.rules), Rules(fromBases)) << "no rules yet: those of the database";

  updated.rules = fromBases;
  current.rules = {Rule(1, 0),           Rule(2, 0, 2),           Rule(3, 0),
                   Rule(kPermanent, 0),  Rule(kPermanent + 1, 0), Rule(kPermanent + 2, 0, 2),
                   Rule(kOwnNode | 8, 0)};
  Merge();
  // Rule 1 has flags 1 in the settings and takes the database's 9, while flags 2 keep rule 2 at 0.
  // Rules 3 and kOwnNode | 8 have type 4 in the database, and there the settings' 0 stays; rule 7,
  // of that type too, is missing in the settings and isn't added. Of the three ids from kPermanent
  // on, 1073741823 stays with flags 1, 1073741824 goes with flags 1, and 1073741825 stays with
  // flags 2.
  EXPECT_EQ(Rules(updated.rules), "1:9 2:0 3:0 1073741823:0 1073741825:0 1073741832:0 ");
}

TEST_F(HipsMerge, ApplicationsOfTheUserStay) {
  updated.applications.children = {
      Application(kGroup | 2, kRoot, u"trusted", {Application(5, kGroup | 2, u"new five")})};
  current.applications.children = {
      Application(kGroup | 2, kRoot, u"trusted",
                  {Application(5, kGroup | 2, u"old five"), Application(6, kGroup | 2, u"six"),
                   Application(7, kGroup | 2, u"cmd.exe \"/c x\"")}),
      Application(kGroup | 3, kRoot, u"games", {Application(8, kGroup | 3, u"eight")}),
      Application(kOwnNode | 9, kRoot, u"cmd.exe \"mine\""), Application(10, 4711, u"lost")};
  // Index 2 is the program with kOwnNode in its id. Of the two names with a quoted part, only this
  // one stays.
  current.applications.children[2].flags = 1;
  Merge();
  // Program 5 is in both and takes the database's name. Program 6 and the group "games" are only
  // in the settings and stay. "lost" goes, as its parent 4711 doesn't exist.
  EXPECT_THAT(Names(updated.applications), ElementsAre(u"trusted", u"new five", u"six", u"games",
                                                       u"eight", u"cmd.exe \"mine\""));
}

TEST_F(HipsMerge, ProgramsAreKnownByTheirNamesAndRulesFollowThem) {
  updated.applications.children = {
      Application(kGroup | 2, kRoot, u"trusted", {Application(1000, kGroup | 2, u"a.exe")})};
  updated.resources.children = {Resource(1, 1)};
  current.applications.children = {
      Application(kGroup | 7, kRoot, u"trusted",
                  {Application(5, kGroup | 7, u"a.exe"), Application(6, kGroup | 7, u"b.exe")})};
  // Flags 2 let both rules stay, though the database has no rules here. What is tested is whom
  // they mean afterwards.
  current.rules = {Rule(1, 0, 2), Rule(2, 0, 2)};
  current.rules[0].applicationId = 5;
  current.rules[1].applicationId = kGroup | 7;
  Merge();
  EXPECT_THAT(Names(updated.applications), ElementsAre(u"trusted", u"a.exe", u"b.exe"));
  ASSERT_EQ(updated.rules.size(), 2u);
  // The ids differ on both sides, so only the names can connect them: "a.exe" is 5 in the settings
  // and 1000 in the database, and the group "trusted" is kGroup | 7 and kGroup | 2. The rules must
  // change over to the database's ids.
  EXPECT_EQ(updated.rules[0].applicationId, 1000u);
  EXPECT_EQ(updated.rules[1].applicationId, kGroup | 2);
}

TEST_F(HipsMerge, ResourcesOfTheUserStayAndPrivilegesFitTheSystem) {
  // The merge depends on the system: on this 64-bit one privilege 1 stays and privilege 7 falls
  // away.
  machine->version = {.major = 6, .minor = 1, .build = 7601};
  machine->is64Bit = true;
  const auto privilege = [](std::uint32_t id, std::uint32_t number, std::u16string name) {
    HipsResource resource = Resource(id, 3, std::move(name));
    resource.flags = HipsResource::kPrivilege;
    resource.data = qon::anyptr_t(tessel::HipsPrivilege{number});
    return resource;
  };
  HipsResource web = Resource(2, 1, u"ZTWebServices");
  web.children = {Resource(20, 2, u"new site")};
  HipsResource privileges = Resource(3, 1, u"ZTPrivileges");
  privileges.children = {privilege(31, 1, u"debug"), privilege(32, 7, u"only 32 bit")};
  updated.resources.children = {web, privileges, Resource(4, 1, u"files")};

  // A copy is merged, because updated is needed once more as it is for the second half of the
  // test.
  CHipsSettings first = updated;
  EXPECT_EQ(hips::MergeSettings(nullptr, current, first), qon::sOk);
  EXPECT_THAT(Names(first.resources),
              ElementsAre(u"ZTWebServices", u"new site", u"ZTPrivileges", u"debug", u"files"));

  web.children[0].name = u"my site";
  HipsResource files = Resource(4, 1, u"old files");
  files.flags = 0;
  current.resources.children = {web, files, Resource(kOwnNode | 5, 4, u"mine"),
                                Resource(kOwnNode | 6, 1, u"ZTProtected applications")};
  Merge();
  // Below "ZTWebServices" the site of the settings replaces the database's, though both have the
  // id 20. Node 4 takes the database's name and keeps the user's "mine" below it. "ZTProtected
  // applications" goes in spite of the kOwnNode in its id.
  EXPECT_THAT(Names(updated.resources), ElementsAre(u"ZTWebServices", u"my site", u"ZTPrivileges",
                                                    u"debug", u"files", u"mine"));
  EXPECT_EQ(updated.resources.children[2].flags, 0x20u) << "inherited from the child";
}

TEST_F(HipsMerge, OptionsComeFromTheirSide) {
  // updated stays as it was constructed, so a 77 in the result can only come from the settings.
  // Options 1 and 22 and the block of numbers are taken over; options 4, 18 and 19 don't keep the
  // settings' 77, 0 and 5, but end as 50, 2 and 0.
  current.option1 = current.option4 = current.option22 = 77;
  current.numbersBlock.values = {1, 2, 3, 4, 5, 6};
  current.option18 = 0;
  current.option19 = 5;
  Merge();
  EXPECT_EQ(updated.option1, 77u);
  EXPECT_EQ(updated.option4, 50u);
  EXPECT_EQ(updated.option22, 77u);
  EXPECT_EQ(updated.numbersBlock.values[5], 6u);
  EXPECT_EQ(updated.option18, 2u);
  EXPECT_EQ(updated.option19, 0u);
}

// With isCorrupted set, ShouldCoordinate answers true before it looks at anything else, so that
// the next OnReportDbCreated brings the ids in step even if the process monitor's storage is
// initialized.
struct FakeReportDb final : qon::Object<IReportDbState> {
  bool IsDataCorrupted() override { return isCorrupted; }
  bool isCorrupted = false;
};

// Members are built in the order in which they stand, so core must come before customizer, which
// takes its environment. The constructor's body runs after that: the component exists before the
// two folders are set, which works because it expands their names at each use.
struct HipsSettingsCustomizerTest : testing::Test {
  HipsSettingsCustomizerTest() {
    core.environment->Set(u"Bases", u"C:\\Bases");
    core.environment->Set(u"DataFolder", u"C:\\Data");
    drives.MakeFolder(u"C:\\Data");
    core.Register<IReportDbState>(reports);
  }
  void WriteDatabase() {
    CHipsSettings database;
    // The two lists differ so that a test can see whether the default rules are the file's own or
    // were replaced by its rules.
    database.rules = {Rule(1, 9)};
    database.defaultRules = {Rule(2, 0)};
    WriteDatabase(database);
  }
  void WriteDatabase(const CHipsSettings& database) {
    drives.MakeFolder(u"C:\\Bases");
    qon::objptr_t<qon::IStorage> file;
    qon::GetInterface<qon::IXmlStorageFactory>(core.Locator())
        ->CreateXmlStorageFromFile(u"C:\\Bases\\hipsdb5.xml", false, file.Ref());
    EXPECT_EQ(
        qon::GetInterface<qon::IStorageSerializer>(core.Locator())->Serialize(file.Get(), database),
        qon::sOk);
    EXPECT_EQ(file->Flush(), qon::sOk);
    // An hour newer than the last one, however fast the test is.
    namespace fs = std::filesystem;
    m_databaseTime += std::chrono::hours(1);
    // OnUpdateFinished tells databases apart by this time alone. With the same time as before, it
    // would take a new database for the one already merged.
    fs::last_write_time(windows::NativePath(u"C:\\Bases\\hipsdb5.xml"), m_databaseTime);
  }
  // Leads to OnCustomizeDefaults, which goes by the type of the record and ignores the name and
  // the numbers.
  void Customize(qon::RecordRef settings) {
    core.Signals().OnCustomizeSettings4("Hips", settings, 0, 4);
  }
  // Taking the calls empties the list, so a Calls() whose result is dropped makes the next one
  // speak only of what came in between.
  std::string Calls() { return ::testing::PrintToString(core.calls->Take()); }

  fake::StoppedClock clock;
  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  const qon::objptr_t<FakeReportDb> reports = qon::MakeObject<FakeReportDb>();
  const qon::objptr_t<HipsSettingsCustomizer> customizer = MakeLogic<HipsSettingsCustomizer>(
      core.Environment(), MakeLogic<PersistentStorage>(core.Environment()));
  CHipsSettings settings;

 private:
  std::filesystem::file_time_type m_databaseTime = std::filesystem::file_time_type::clock::now();
};

TEST_F(HipsSettingsCustomizerTest, SettingsInForceOutliveABrokenDatabase) {
  settings.rules = {Rule(5, 5)};
  Customize(settings);
  EXPECT_THAT(Calls(), HasSubstr("RemoveApplications"));
  // An empty file, two that break off, and a whole document of another kind. None gives a
  // CHipsSettings, so the merge isn't reached, and rule 5 must stay in both ways of merging.
  for (const char* content : {"", "<hips", "<propertiesmap><key name=\"rules\">", "<html/>"}) {
    drives.Write(u"C:\\Bases\\hipsdb5.xml", content);
    Customize(settings);
    EXPECT_FALSE(customizer->MergeSettingsWithDatabase(settings)) << content;
    EXPECT_EQ(Rules(settings.rules), "5:5 ");
  }
  // An empty reference holds no settings to merge into, and the answer is false.
  EXPECT_FALSE(customizer->MergeSettingsWithDatabase({}));
  Calls();
  // Settings of another type must return before RemoveApplications, or a look at any task's
  // defaults would make the application control forget its programs.
  tessel::cTaskSettings other;
  Customize(other);
  EXPECT_THAT(Calls(), Not(HasSubstr("RemoveApplications")));
}

TEST_F(HipsSettingsCustomizerTest, OnlyTheOperationTakesTheRulesForDefaults) {
  WriteDatabase();
  Customize(settings);
  EXPECT_EQ(Rules(settings.rules), "1:9 ");
  EXPECT_EQ(Rules(settings.defaultRules), "2:0 ");
  Calls();
  // This way goes through LoadDatabase, which puts the rules in place of the default rules: 2:0
  // becomes 1:9. Customize above has used LoadUpdatedSettings, which leaves both lists as the file
  // has them.
  EXPECT_TRUE(customizer->MergeSettingsWithDatabase(settings));
  EXPECT_EQ(Rules(settings.defaultRules), "1:9 ");
  EXPECT_THAT(Calls(), Not(HasSubstr("RemoveApplications")));
}

TEST_F(HipsSettingsCustomizerTest, ANewReportDatabaseBringsSettingsAndProgramsTogether) {
  WriteDatabase();
  core.tasks.SetProfileInfo("Hips", settings);
  core.tasks.SetProfileInfo("ParCtl", tessel::cParCtlSettings());
  const auto create = [this] {
    core.calls->Take();
    core.Signals().OnReportDbCreated();
    return Calls();
  };
  // The process monitor's storage isn't initialized yet, so the ids are brought in step. The
  // parental control's settings are then stored even if nothing in them has changed, which makes
  // the call a sign of this path.
  EXPECT_THAT(create(), HasSubstr("SetProfileInfo ParCtl"));
  core.tasks.GetProfileInfo("Hips", settings);
  EXPECT_EQ(Rules(settings.rules), "1:9 ");

  core.Get<fake::ApplicationControl>().SetInitialized();
  const std::string calls = create();
  // Once the storage is initialized there is nothing to bring in step, and ParCtl is left alone.
  // Hips is stored all the same, since the change in CoordinateHipsSettings answers true in both
  // cases.
  EXPECT_THAT(calls, HasSubstr("SetProfileInfo Hips"));
  EXPECT_THAT(calls, Not(HasSubstr("ParCtl")));
  core.environment->Set(u"CoordinateHipsSettingsWithProcessMonitor", u"1");
  EXPECT_THAT(create(), HasSubstr("SetProfileInfo ParCtl"));
  // Switched off again, so that the corruption is the only reason left.
  core.environment->Set(u"CoordinateHipsSettingsWithProcessMonitor", u"0");
  reports->isCorrupted = true;
  EXPECT_THAT(create(), HasSubstr("SetProfileInfo ParCtl"));

  // The parental control's settings are stored from within the change of the Hips settings. If
  // that is refused, the change fails before Hips is stored, and the two don't drift apart.
  core.tasks.SetResult("SetProfileInfo ParCtl", qon::eAccessDenied);
  EXPECT_THAT(create(), Not(HasSubstr("SetProfileInfo Hips")));
  // Without the state of the reports ShouldCoordinate fails instead of answering, and nothing is
  // stored.
  core.Remove<IReportDbState>();
  EXPECT_THAT(create(), Not(HasSubstr("SetProfileInfo Hips")));
}

// Starts each test with settings in force that have a.exe, b.exe and c.exe in "trusted", merged
// from a database by a first start. A test then changes the database, the settings or both, starts
// again and looks at which group each program is in.
struct ProgramsOfTheMaker : HipsSettingsCustomizerTest {
  // In these tests a higher number stands for a stricter group: 2 is trusted, 3 low and 9 locked.
  static constexpr std::uint32_t kTrusted = kGroup | 2, kLow = kGroup | 3, kLocked = kGroup | 9;
  static constexpr const char16_t* kPlaces = u"C:\\Data\\hips_places.txt";
  const windows::Token kUser{*windows::ConvertStringSidToSid(u"S-1-5-21-1")};

  ProgramsOfTheMaker() {
    SetDatabase({u"a.exe", u"b.exe", u"c.exe"}, {});
    core.tasks.SetProfileInfo("Hips", settings);
    Start();
  }
  static std::vector<HipsApplication> Groups(const std::vector<std::u16string>& trusted,
                                             const std::vector<std::u16string>& locked) {
    std::vector<HipsApplication> groups = {Application(kTrusted, kRoot, u"trusted"),
                                           Application(kLocked, kRoot, u"locked")};
    // The ids run on from one group to the next: with three trusted programs they are 5, 6 and 7,
    // and the first locked one is 8.
    std::uint32_t id = 5;  // the database's own
    for (const auto& name : trusted)
      groups[0].children.push_back(Application(id++, kTrusted, name));
    for (const auto& name : locked) groups[1].children.push_back(Application(id++, kLocked, name));
    return groups;
  }
  void SetDatabase(const std::vector<std::u16string>& trusted,
                   const std::vector<std::u16string>& locked,
                   const std::vector<std::u16string>& low = {}) {
    CHipsSettings database;
    database.applications.children = Groups(trusted, locked);
    if (!low.empty()) database.applications.children.push_back(Application(kLow, kRoot, u"low"));
    // Starts far above the ids that Groups gives from 5 on, so that the two ranges don't meet.
    for (std::uint32_t id = 1000; const auto& name : low) {
      database.applications.children.back().children.push_back(Application(id++, kLow, name));
    }
    database.resources.children = {Resource(1, 1)};
    database.rules = {Rule(1, 0)};
    // Program 5 is the first trusted one or, if there is none, the first locked one. With programs
    // in "low" alone, the rule names nobody.
    database.rules[0].applicationId = 5;
    WriteDatabase(database);
  }
  // Reads the settings anew, so a reference that Group has given before must not be used after it.
  void Start() {
    core.Signals().OnReportDbCreated();
    EXPECT_EQ(core.tasks.GetProfileInfo("Hips", settings), 0);
  }
  // As the user does it.
  void Move(std::u16string_view name, HipsApplication& target) {
    std::vector<HipsApplication> moved;
    hips::RemoveBelow(settings.applications, [&](const HipsApplication& application) {
      if (application.name != name) return false;
      moved.push_back(application);
      return true;
    });
    // at(0) throws for a name that isn't in the settings. The parentId has to change along with
    // the place, as a merge drops programs whose parent it doesn't find.
    moved.at(0).parentId = target.id;
    target.children.push_back(moved[0]);
    core.tasks.SetProfileInfo("Hips", settings);
  }
  // The name must be that of a group in the settings, as the pointer is followed at once.
  HipsApplication& Group(std::u16string_view name) {
    return *hips::FindApplicationGroup(settings.applications, name);
  }
  // As a backup program does it.
  static windows::File Hold(std::u16string_view path) {
    // Share mode 0 keeps others from opening the file for as long as the returned object lives.
    // That is why the callers put it into a block of its own, or keep it to the end of the test.
    windows::File file;
    EXPECT_TRUE(file.Open(path, windows::GENERIC_READ, 0, windows::OPEN_EXISTING));
    return file;
  }
};

TEST_F(ProgramsOfTheMaker, HaveTheIdsOfTheApplicationControl) {
  auto& control = core.Get<fake::ApplicationControl>();
  const auto getId = [&control](const std::u16string& name) {
    std::uint32_t id = 0;
    control.GetApplicationId(name, id);
    return id;
  };
  Group(u"locked").children = {Application(getId(u"user.exe"), kLocked, u"user.exe")};
  core.tasks.SetProfileInfo("Hips", settings);
  for (int start = 0; start < 3; ++start) {
    Start();
    // The database's rule names program 5, its own id for a.exe. In force it must have the id that
    // the application control gives now.
    EXPECT_EQ(settings.rules.at(0).applicationId, getId(u"a.exe"));
    EXPECT_EQ(Group(u"locked").children.at(0).id, getId(u"user.exe"));
    EXPECT_THAT(Names(settings.applications),
                ElementsAre(u"trusted", u"a.exe", u"b.exe", u"c.exe", u"locked", u"user.exe"));
    control.SetInitialized();
    // Somebody looks at the defaults and leaves it at that.
    CHipsSettings defaults;
    // This makes the application control forget its ids, and FollowNewAppIds has to bring the
    // settings in force to the new ones. The next round asks for the ids again and would find any
    // former one.
    Customize(defaults);
  }
}

TEST_F(ProgramsOfTheMaker, StayKnownToTheParentalControlOverANewReportDatabase) {
  for (const char* refused : {"", "SetProfileInfo Hips", "GetProfileInfo ParCtl"}) {
    const std::uint32_t before = Group(u"trusted").children.at(0).id;
    tessel::cParCtlUserSettings user;
    user.applications.entries = {{.id = before}};
    tessel::cParCtlSettings parentalControl;
    parentalControl.users = {{u"S-1-5-21", qon::anyptr_t(user)}};
    core.tasks.SetProfileInfo("ParCtl", parentalControl);
    core.Get<fake::ApplicationControl>().RemoveApplications();
    reports->isCorrupted = true;
    // The step fails while the call is refused, and Advance lets it run again. With
    // "SetProfileInfo Hips" the parental control already has the new id by then, while the Hips
    // settings still have the former one; only the kept names tell that both mean a.exe.
    core.tasks.SetResult(refused, qon::eLocked);
    core.Signals().OnReportDbCreated();
    core.tasks.SetResult(refused, 0);
    clock.Advance(1000);
    core.tasks.GetProfileInfo("Hips", settings);
    const std::uint32_t after = Group(u"trusted").children.at(0).id;
    EXPECT_NE(after, before) << refused;
    core.tasks.GetProfileInfo("ParCtl", parentalControl);
    const auto* stored = parentalControl.users.at(0).settings.As<tessel::cParCtlUserSettings>();
    ASSERT_EQ(stored->applications.entries.size(), 1u) << refused;
    EXPECT_EQ(stored->applications.entries[0].id, after) << refused;
  }
}

// Older versions have left each of them twice in the settings.
TEST_F(ProgramsOfTheMaker, StayLockedThoughTheyStandTwice) {
  for (const bool isDropped : {false, true}) {
    Group(u"trusted").children = {Application(5, kTrusted, u"a.exe"),
                                  Application(6, kTrusted, u"b.exe")};
    // a.exe now stands in "trusted" as 5 and in "locked" as 70. The locked one must win, with a
    // database that trusts the program and, in the second round, with one that doesn't know it.
    Group(u"locked").children = {Application(70, kLocked, u"a.exe")};
    settings.rules = {Rule(8, 0, 2)};
    // The rule hangs on the copy in "locked" and must afterwards name whatever id the remaining
    // a.exe has.
    settings.rules[0].applicationId = 70;
    core.tasks.SetProfileInfo("Hips", settings);
    if (isDropped) SetDatabase({u"b.exe"}, {});
    for (int start = 0; start < 2; ++start) {
      Start();
      EXPECT_THAT(Names(Group(u"trusted")), Not(::testing::Contains(u"a.exe")));
      ASSERT_THAT(Names(Group(u"locked")), ElementsAre(u"a.exe"));
      const auto rule = std::ranges::find(settings.rules, 8u, &HipsRule::id);
      ASSERT_NE(rule, settings.rules.end());
      EXPECT_EQ(rule->applicationId, Group(u"locked").children[0].id);
    }
  }
}

TEST_F(ProgramsOfTheMaker, WaitForTheApplicationControl) {
  // Kept so that the same fake, with the ids it has given so far, can be registered again.
  const qon::objptr_t<fake::ApplicationControl> control(&core.Get<fake::ApplicationControl>());
  for (const bool isFirstStart : {true, false}) {
    // By now this is the id of a program of the maker's.
    const std::uint32_t id = Group(u"trusted").children.at(0).id;
    Group(u"locked").children = {Application(id, kLocked, u"user.exe")};
    core.tasks.SetProfileInfo("Hips", settings);
    // LoadDatabase asks for this service before it reads the file, so the merge has to wait.
    // Otherwise the database's own ids would get into the settings, where they may belong to other
    // programs.
    core.Remove<product::IApplicationManager>();
    Start();
    core.Register<product::IApplicationManager>(control);
    clock.Advance(1000);
    core.tasks.GetProfileInfo("Hips", settings);
    EXPECT_THAT(Names(settings.applications),
                ElementsAre(u"trusted", u"a.exe", u"b.exe", u"c.exe", u"locked", u"user.exe"))
        << isFirstStart;
    // The second round runs with an initialized storage, where ShouldCoordinate answers false.
    control->SetInitialized();
  }
}

TEST_F(ProgramsOfTheMaker, FollowADatabaseThatHasThemAgain) {
  SetDatabase({u"b.exe"}, {});
  Start();
  // Programs that the database no longer has stay in their group, behind those that it has. Once
  // it has a.exe again, its group decides.
  EXPECT_THAT(Names(Group(u"trusted")), ElementsAre(u"b.exe", u"a.exe", u"c.exe"));
  SetDatabase({u"b.exe"}, {u"a.exe"});
  Start();
  EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"a.exe"));
}

TEST_F(ProgramsOfTheMaker, StayWhereTheUserHasPutThem) {
  Move(u"a.exe", Group(u"locked"));
  // Has the same 9 as "locked", and only kOwnNode sets the two ids apart.
  settings.applications.children.push_back(Application(kOwnNode | kGroup | 9, kRoot, u"mine"));
  Move(u"b.exe", Group(u"mine"));
  const auto check = [this] {
    EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"c.exe", u"a.exe"));
    EXPECT_THAT(Names(Group(u"mine")), ElementsAre(u"b.exe"));
    EXPECT_THAT(Names(Group(u"trusted")), ElementsAre());
  };
  // The maker moves c.exe, which nobody has touched. Its arrival in "locked" proves that the
  // database was merged, while a.exe and b.exe stay where the user wants them.
  SetDatabase({u"a.exe", u"b.exe"}, {u"c.exe"});
  // Defaults with the new places are asked for before the settings in force have them.
  CHipsSettings defaults;
  Customize(defaults);
  // The places may be noted only after the settings are stored. If c.exe were noted as locked
  // while it still stands in "trusted", the next try would take that for a choice of the user's.
  core.tasks.SetResult("SetProfileInfo Hips", qon::eLocked);
  Start();
  core.tasks.SetResult("SetProfileInfo Hips", 0);
  clock.Advance(1000);
  core.tasks.GetProfileInfo("Hips", settings);
  check();
  Start();
  check();
  {
    const auto held = Hold(kPlaces);
    Start();
  }
  clock.Advance(1000);
  check();
  // GetPlacesPath fails on an empty folder before anything is merged. To go on with no places
  // instead would send a.exe back to "trusted", as the loop below shows.
  core.environment->Set(u"DataFolder", u"");  // the host doesn't answer
  Start();
  core.environment->Set(u"DataFolder", u"C:\\Data");
  clock.Advance(1000);
  check();
  // Nobody knows any more who has put them there.
  for (const char* content : {"", "x\n5\n99999999999 a.exe\n7 \xFF\n\n"}) {
    Move(u"a.exe", Group(u"locked"));
    // The second text has a line without a number, one without a name, a number beyond 32 bits and
    // a byte that isn't UTF-8. Neither text says where the maker had a.exe, so it returns to the
    // maker's group; b.exe stays in "mine", which the database doesn't have.
    drives.Write(kPlaces, content);
    Start();
    EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"c.exe"));
    EXPECT_THAT(Names(Group(u"mine")), ElementsAre(u"b.exe"));
    EXPECT_THAT(Names(Group(u"trusted")), ElementsAre(u"a.exe"));
  }
}

// Users may add files where it is noted, and where the databases are.
TEST_F(ProgramsOfTheMaker, FollowTheMakerAndNobodyElse) {
  const auto belongToUser = [this](const char16_t* path) {
    EXPECT_TRUE(windows::SetFileOwner(path, kUser.user));
  };
  // The line claims that the maker had a.exe in "locked". If it were believed, a.exe in "trusted"
  // would look like the user's choice, and the database couldn't lock it.
  drives.Write(kPlaces, std::to_string(Group(u"locked").id) + " a.exe\n");
  belongToUser(kPlaces);
  SetDatabase({}, {u"a.exe"});
  Start();
  EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"a.exe"));

  SetDatabase({u"a.exe"}, {u"b.exe"});
  // A database that belongs to a user counts as none, so a.exe stays locked and b.exe isn't.
  belongToUser(u"C:\\Bases\\hipsdb5.xml");
  Start();
  EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"a.exe"));

  drives.Write(kPlaces, "");
  belongToUser(kPlaces);
  // A user who holds his own file open must not keep the merge from being done: b.exe is locked by
  // the new database, and a.exe stays, as that database doesn't have it.
  const auto held = Hold(kPlaces);
  SetDatabase({}, {u"b.exe"});
  Start();
  EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"b.exe", u"a.exe"));
}

TEST_F(ProgramsOfTheMaker, FollowTheMakerWhoeverOpensTheNoteOfTheirPlaces) {
  for (const bool isLeftByAnOlderVersion : {false, true}) {
    if (isLeftByAnOlderVersion) {
      // The same content in a newly created file, in place of the one that the component has
      // stored itself.
      const auto note = windows::ReadWholeFile(kPlaces);
      windows::DeleteFile(kPlaces);
      drives.Write(kPlaces, note.value());
      Start();
    }
    windows::ImpersonateLoggedOnUser(kUser);
    windows::File held;
    // The result isn't looked at: whether or not the user gets the file, which he would then hold
    // for himself alone, the database must be followed.
    held.Open(kPlaces, windows::GENERIC_READ, 0, windows::OPEN_EXISTING);
    windows::RevertToSelf();
    isLeftByAnOlderVersion ? SetDatabase({u"a.exe"}, {}) : SetDatabase({}, {u"a.exe"});
    Start();
    // The first round locks a.exe, so the group isn't empty; the second trusts it again, which
    // empties the group.
    EXPECT_EQ(Names(Group(u"locked")).empty(), isLeftByAnOlderVersion);
  }
}

TEST_F(ProgramsOfTheMaker, FollowTheMakerThoughTheyWereThereBefore) {
  const std::vector<std::u16string> known = {u"a.exe", u"b.exe", u"c.exe"};
  const auto isLocked = [this] { return !Names(Group(u"locked")).empty(); };
  for (const bool isFirstLocked : {false, true}) {
    std::u16string name = isFirstLocked ? u"strict.exe" : u"new.exe";
    HipsApplication& group = Group(isFirstLocked ? u"locked" : u"trusted");
    // The program is in the settings before any database knows it, so there is no note of a place
    // where the maker had it.
    group.children.push_back(Application(77, group.id, name));
    core.tasks.SetProfileInfo("Hips", settings);
    Start();
    EXPECT_EQ(isLocked(), isFirstLocked);
    // The stricter group counts, as nobody knows who has put it there.
    isFirstLocked ? SetDatabase({name}, {}) : SetDatabase(known, {name});
    Start();
    EXPECT_TRUE(isLocked()) << isFirstLocked;
    if (isFirstLocked) continue;
    // By now the maker himself has locked new.exe, and it goes back with him. strict.exe doesn't
    // get here, since its lock is older than the maker's knowledge of it.
    SetDatabase({name}, {});
    Start();
    EXPECT_FALSE(isLocked());
  }
}

// Nobody knows whether the user or the application control has put it there before the maker knew
// it.
TEST_F(ProgramsOfTheMaker, StayInAStricterGroupUntilTheMakerHasAStricterOne) {
  // Is kGroup | 8, between "low" and "locked".
  constexpr std::uint32_t kStrict = kLocked - 1;
  settings.applications.children.push_back(Application(kStrict, kRoot, u"strict"));
  Group(u"strict").children = {Application(77, kStrict, u"new.exe")};
  Group(u"locked").children = {Application(78, kLocked, u"blocked.exe")};
  core.tasks.SetProfileInfo("Hips", settings);
  // The maker's place changes back and forth below "strict", and stays the same once. None of
  // these steps may loosen the place that was there first; only "locked", after the loop, is
  // stricter and moves new.exe.
  for (const std::uint32_t place : {kTrusted, kTrusted, kLow, kTrusted, kLow}) {
    const std::vector<std::u16string> known = {u"new.exe", u"blocked.exe"};
    place == kLow ? SetDatabase({}, {}, known) : SetDatabase(known, {});
    Start();
    EXPECT_THAT(Names(Group(u"strict")), ElementsAre(u"new.exe"));
    EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"blocked.exe"));
  }
  SetDatabase({}, {u"new.exe"});
  Start();
  EXPECT_THAT(Names(Group(u"locked")), UnorderedElementsAre(u"new.exe", u"blocked.exe"));
}

TEST_F(ProgramsOfTheMaker, FollowTheMakerInSettingsOfAnOlderVersion) {
  for (const bool isHeld : {false, true}) {
    CHipsSettings old;
    old.applications.children = Groups({u"a.exe", u"old.exe"}, {});
    SetDatabase({u"b.exe"}, {u"a.exe"});
    {
      const auto held = isHeld ? Hold(u"C:\\Bases\\hipsdb5.xml") : windows::File();
      // If the file is held, the merge fails, the noted places are cleared because they speak of
      // other settings, and MergeInForce is due later. That step works on the settings in force,
      // so the old ones must be stored before the clock moves on.
      EXPECT_EQ(customizer->MergeSettingsWithDatabase(old), !isHeld);
    }
    core.tasks.SetProfileInfo("Hips", old);
    clock.Advance(1000);
    core.tasks.GetProfileInfo("Hips", settings);
    EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"a.exe")) << isHeld;
    EXPECT_THAT(Names(Group(u"trusted")), UnorderedElementsAre(u"b.exe", u"old.exe")) << isHeld;
  }
}

TEST_F(ProgramsOfTheMaker, StayLockedByTheUserWhoeverLooksAtTheDefaults) {
  Move(u"a.exe", Group(u"locked"));
  SetDatabase({u"b.exe"}, {u"a.exe"});
  CHipsSettings defaults;
  // Must not note that the maker now has a.exe in "locked". With such a note the user's own choice
  // would pass for the maker's place, and the next database would undo it.
  Customize(defaults);
  SetDatabase({u"a.exe", u"b.exe"}, {});
  Start();
  EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"a.exe"));
}

TEST_F(ProgramsOfTheMaker, FollowADatabaseAsSoonAsItCanBeRead) {
  const std::function<void()> kOccasions[] = {[this] { core.Signals().OnReportDbCreated(); },
                                              [this] { core.Signals().OnUpdateFinished(); }};
  for (const auto& tell : kOccasions) {
    SetDatabase({u"b.exe"}, {u"a.exe"});
    {
      const auto held = Hold(u"C:\\Bases\\hipsdb5.xml");
      // The held database can't be read, so a.exe must still be where it was. The step is tried
      // again after the block has let go of the file.
      tell();
      core.tasks.GetProfileInfo("Hips", settings);
      EXPECT_THAT(Names(Group(u"locked")), ElementsAre());
    }
    clock.Advance(1000);
    core.tasks.GetProfileInfo("Hips", settings);
    EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"a.exe"));
    // Brings a.exe back to "trusted", so that the second occasion has something to change too.
    SetDatabase({u"a.exe", u"b.exe"}, {});
    tell();
  }
}

TEST_F(ProgramsOfTheMaker, AreNotLookedAtByUpdatesWithoutOtherRules) {
  const auto& control = core.Get<fake::ApplicationControl>();
  CHipsSettings former = settings;
  SetDatabase({u"a.exe"}, {u"new.exe"});
  // Merges the new database and remembers its time. The next call finds the same time and returns
  // before it asks for ids or stores anything.
  core.Signals().OnUpdateFinished();
  core.calls->Take();
  const int asked = control.CountIdsAsked();
  core.Signals().OnUpdateFinished();
  EXPECT_EQ(control.CountIdsAsked(), asked);
  EXPECT_THAT(Calls(), Not(HasSubstr("SetProfileInfo")));

  // Somebody had a window open, and stores what he has read before.
  core.Signals().OnCustomizeSettings("Hips", former, 0, tessel::kSettingsStored, nullptr);
  core.tasks.SetProfileInfo("Hips", former);
  // The file is the same as at the last merge. The update is followed only because the signal
  // above has set the remembered time to 0.
  core.Signals().OnUpdateFinished();
  core.tasks.GetProfileInfo("Hips", settings);
  EXPECT_THAT(Names(Group(u"locked")), ElementsAre(u"new.exe"));
}

// A child may not use the game, which the maker doesn't know, nor a set of others, whose id stays.
struct LimitedPrograms : ProgramsOfTheMaker {
  static constexpr std::uint32_t kSet = 50;

  // The base has already started the component once, so the settings have the application
  // control's ids, and game.exe joins them with an id from there.
  LimitedPrograms() {
    auto& trusted = Group(u"trusted").children;
    trusted.push_back(Application(IdOf(u"game.exe"), kTrusted, u"game.exe"));
    trusted.push_back(Application(kSet, kTrusted, u"chats"));
    trusted.back().flags = 1u << 21;
    core.tasks.SetProfileInfo("Hips", settings);
    tessel::cParCtlUserSettings child;
    child.applications.entries = {{.id = IdOf(u"game.exe")}, {.id = kSet}};
    tessel::cParCtlSettings parentalControl;
    parentalControl.users = {{u"S-1-5-21", qon::anyptr_t(child)}};
    core.tasks.SetProfileInfo("ParCtl", parentalControl);
  }
  // Gives the id that holds at this moment. After the control has forgotten its programs it is
  // another one, so the tests ask again for each comparison.
  std::uint32_t IdOf(const std::u16string& name) {
    std::uint32_t id = 0;
    core.Get<fake::ApplicationControl>().GetApplicationId(name, id);
    return id;
  }
  std::vector<std::uint64_t> Limited() {
    tessel::cParCtlSettings parentalControl;
    core.tasks.GetProfileInfo("ParCtl", parentalControl);
    std::vector<std::uint64_t> ids;
    const auto* child = parentalControl.users.at(0).settings.As<tessel::cParCtlUserSettings>();
    for (const auto& entry : child->applications.entries) ids.push_back(entry.id);
    return ids;
  }
};

TEST_F(LimitedPrograms, StayLimitedWhoeverRestoresTheDefaults) {
  // The empty text is the round in which nothing is refused. The others fail one call each, before
  // or after the parental control's settings are stored.
  const char* const kRefused[] = {"", "SetProfileInfo ParCtl", "GetProfileInfo ParCtl",
                                  "SetProfileInfo Hips", "GetProfileInfo Hips"};
  for (const char* refused : kRefused) {
    // First the defaults are only looked at, then they are stored twice. The second time the
    // settings in force no longer have game.exe, so its name can come only from what the component
    // has kept.
    for (const bool isRestored : {false, true, true}) {
      core.tasks.SetResult(refused, qon::eLocked);
      CHipsSettings defaults;
      Customize(defaults);
      core.tasks.SetResult(refused, 0);
      if (isRestored) {
        // Has to come before the defaults are stored: the component uses it to read the names of
        // the limited programs from the settings that are still in force.
        core.Signals().OnCustomizeSettings("Hips", defaults, 0, tessel::kSettingsStored, nullptr);
        core.tasks.SetProfileInfo("Hips", defaults);
      }
      clock.Advance(1000);
      EXPECT_THAT(Limited(), ElementsAre(IdOf(u"game.exe"), kSet)) << refused << isRestored;
      core.tasks.GetProfileInfo("Hips", settings);
      EXPECT_EQ(Group(u"trusted").children.at(0).id, IdOf(u"a.exe")) << refused << isRestored;
    }
  }
}

TEST_F(LimitedPrograms, FollowTheirNewIdsOverDefaultsThatAreRestoredMeanwhile) {
  CHipsSettings restored = settings;
  // Marks these settings, which also have the former ids. If the component wrote back what it had
  // read before them, the number would be lost.
  restored.option12 = 4711;
  core.tasks.SetResult("SetProfileInfo ParCtl", qon::eLocked);
  CHipsSettings defaults;
  Customize(defaults);
  core.tasks.SetResult("SetProfileInfo ParCtl", 0);
  bool isRestored = false;
  core.Signals().OnTaskChanged.Connect([&](const tessel::cProfileBase& profile) {
    // Between the reading of the settings and their storing.
    if (profile.name != u"ParCtl" || std::exchange(isRestored, true)) return;
    core.tasks.SetProfileInfo("Hips", restored);
  });
  // One try isn't enough: the first stores ParCtl, then finds other Hips settings than it has read
  // and gives up with eLocked. The next one must bring the new ids into the restored settings.
  clock.Advance(10'000);
  core.tasks.GetProfileInfo("Hips", settings);
  EXPECT_TRUE(isRestored);
  EXPECT_EQ(settings.option12, 4711u);
  EXPECT_EQ(Group(u"trusted").children.at(0).id, IdOf(u"a.exe"));
  EXPECT_THAT(Limited(), ElementsAre(IdOf(u"game.exe"), kSet));
}

}  // namespace
}  // namespace bl
