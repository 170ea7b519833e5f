/*
 * Checks FregContext by the codes that it answers and by what its tree holds afterwards. The first
 * tests write files and go through LoadConfiguration; the later ones begin with Load, select a key
 * and work on it. Many steps share one context, so their order matters: a check may depend on the
 * selection, or on values and keys, that earlier lines have left.
 */
#include "upgrade/freg_context.h"

#include "platform/tessel/records/product_settings.h"
#include "platform/testing/file_names.h"
#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "qon/exception.h"
#include "upgrade/testing/upgrade_test.h"

namespace bl::upgrade {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// These repeat constants that freg_context.cpp keeps to itself, and must change together with
// them.
constexpr result_t kNoSuchKey = qon::Code(0x8000D002);
constexpr result_t kKeyExists = qon::Code(0x800000D1);

struct FregContextTest : UpgradeTest {
  // Shows that the file extracted during a load has been removed again.
  static bool IsTempFolderEmpty() { return fake::FileNames(windows::GetTempPath() + u"*").empty(); }
};

TEST_F(FregContextTest, TakesTheFilesOfBothFrameworks) {
  WriteQonSettings(kFile, MakeOldSettings(14), nullptr, nullptr);
  std::shared_ptr<FregContext> settings;
  ASSERT_EQ(LoadConfiguration(kFile, settings), qon::sOk);
  EXPECT_EQ(GetText(*settings, u"Product\\settings", u"BackupDays"), u"41");
  EXPECT_TRUE(IsTempFolderEmpty());

  // The extraction succeeds here and the failure comes afterwards, from the missing settings key.
  // The temporary file has to go in that case too.
  WriteQonSettings(kFile, {}, nullptr, nullptr);  // with settings that have no version
  EXPECT_EQ(LoadConfiguration(kFile, settings), kNoSuchKey);
  EXPECT_TRUE(IsTempFolderEmpty());
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("300 UPGR\tLoadFromFile failed, file: C:\\install.cfg, err: 0x8000d002"));
}

TEST_F(FregContextTest, RefusesFilesThatAreNoSettings) {
  const std::string whole = tessel::WriteSettingsFile(MakeOldSettings(13));
  // The codes tell how far a load came: files cut short fail by their size, even when the opening
  // letters are right. Those letters count with their case, so ztsw is not recognised.
  const struct {
    std::string file;
    result_t result;
  } kCases[] = {
      {"", qon::eInvalidSize},
      {"ZTs", qon::eInvalidSize},
      {"ZTsw", qon::eInvalidSize},
      {whole.substr(0, whole.size() / 2), qon::eInvalidSize},
      {"ztsw" + whole.substr(4), qon::eInvalidArgument},  // taken for XML
      {"<root/>", qon::ePathNotFound},
  };
  std::shared_ptr<FregContext> settings;
  for (const auto& [file, result] : kCases) {
    drives.Write(kFile, file);
    EXPECT_EQ(LoadConfiguration(kFile, settings), result) << file.substr(0, 10);
  }
  EXPECT_EQ(LoadConfiguration(u"C:\\missing.cfg", settings), qon::eFileNotFound);
  // Called directly, LoadFromFile throws where LoadConfiguration answers a code.
  EXPECT_THROW(FregContext().LoadFromFile(u"C:\\missing.cfg"), qon::ResultCodeException);
  // None of the failed loads may have set the pointer.
  EXPECT_EQ(settings, nullptr);
}

TEST_F(FregContextTest, KnowsWhichVersionWroteTheFile) {
  // With 11 and 16 the version comes from Protection, but the root is Product, as from 11 on. A 16
  // in Protection alone asks for a root that is not there. 4294967309 is 13 more than 32 bits can
  // count, so it would pass for 13 if it wrapped.
  const struct {
    const char16_t* protection;  // null where there is no such key
    const char16_t* product;
    result_t result;
    int version;
    const char16_t* root;
  } kCases[] = {
      {nullptr, u"13.0.1.4190", qon::sOk, 13, u"Product"},
      {u"9", nullptr, qon::sOk, 9, u"Protection"},
      {u"11", u"16", qon::sOk, 11, u"Product"},
      {u"16", nullptr, kNoSuchKey, 0, u""},
      {nullptr, u"8", qon::eNotSupported, 0, u""},
      {nullptr, u"10", qon::eNotSupported, 0, u""},
      {nullptr, u"269", qon::eNotSupported, 0, u""},  // would be 13 in a byte
      {nullptr, u"4294967309", qon::eNotSupported, 0, u""},
      {nullptr, u"new", qon::eNotSupported, 0, u""},
      {nullptr, u"", qon::eNotSupported, 0, u""},
  };
  for (const auto& [protection, product, result, version, root] : kCases) {
    tessel::RegistryKey top;
    if (protection) {
      top.Create(u"Protection/settings").SetValue(u"SettingsVersion", Text(protection));
    }
    if (product) {
      // A second value whose name differs in case alone. If names were matched without case, its
      // 12 could be read in place of the version.
      top.Create(u"Product/settings").SetValue(u"settingsversion", Text(u"12"));
      top.Create(u"Product/settings").SetValue(u"SettingsVersion", Text(product));
    }
    WriteTesselSettings(kFile, top);
    std::shared_ptr<FregContext> settings;
    const auto name = qon::ToUtf8(product ? product : protection);
    ASSERT_EQ(LoadConfiguration(kFile, settings), result) << name;
    // After a failure the pointer is still null and there is nothing to ask.
    if (result < 0) continue;
    std::uint8_t read = 0;
    EXPECT_EQ(settings->GetSettingsVersion(read), qon::sOk);
    EXPECT_EQ(read, version) << name;
    EXPECT_TRUE(Has(*settings, root)) << name;
  }
}

TEST_F(FregContextTest, SelectsAnywhereAndOpensFromThere) {
  const auto settings = Load({u"Product\\profiles\\A\\profiles\\B\\settings",
                              u"Product\\profiles\\B", u"Product\\profiles\\C\\Settings"});
  // Selecting ignores case, takes both slashes and the comma as separators, and finds a path that
  // begins below the root. Of the two keys named B the one nearer the top is taken, unless the
  // rest of the path exists only in the other, as with B\settings. Opening goes on from the
  // selected key and does heed case, so settings does not open Settings.
  const struct {
    const char16_t* selected;
    const char16_t* opened;
    const char16_t* current;  // empty: not found
  } kCases[] = {
      {u"Product", nullptr, u"Product"},
      {u"PRODUCT/Profiles", nullptr, u"Product\\profiles"},
      {u"profiles,b", nullptr, u"Product\\profiles\\B"},
      {u"profiles\\B\\settings", nullptr, u"Product\\profiles\\A\\profiles\\B\\settings"},
      {u"b\\settings", nullptr, u"Product\\profiles\\A\\profiles\\B\\settings"},
      {u"B//settings", nullptr, u"Product\\profiles\\A\\profiles\\B"},
      {u"Updater", nullptr, u""},
      {u"", nullptr, u""},
      {u"\\Product", nullptr, u""},
      {u"Product", u"", u"Product"},
      {u"Product", u"profiles/C,Settings", u"Product\\profiles\\C\\Settings"},
      {u"Product", u"profiles/C/settings", u""},
      {u"C", u"Settings", u"Product\\profiles\\C\\Settings"},
      {u"Updater", u"", u""},
  };
  for (const auto& [selected, opened, current] : kCases) {
    // The context is the same throughout, so a path that is not found must also clear the
    // selection of the case before.
    result_t result = settings->SelectPath(selected);
    // Null means that nothing is opened, while an empty path is opened and stays at the selected
    // key.
    if (opened) result = settings->OpenRelative(opened);
    EXPECT_EQ(settings->CurrentPath(), current) << qon::ToUtf8(selected);
    EXPECT_EQ(result, *current ? qon::sOk : qon::eNotFound) << qon::ToUtf8(selected);
  }
  settings->SelectPath(u"C");
  // The failed opening leaves no current key, but what was selected is remembered.
  settings->OpenRelative(u"missing");
  EXPECT_EQ(settings->ResetToSelected(), qon::sOk);
  EXPECT_EQ(settings->CurrentPath(), u"Product\\profiles\\C");
}

TEST_F(FregContextTest, ReadsAndWritesValues) {
  const auto settings = Load({u"Product\\list"});
  SettingsValue value;
  EXPECT_EQ(settings->GetValue(u"a", value), qon::eNotFound);
  EXPECT_EQ(settings->SetValue(u"a", Number(1)), qon::eNotFound);
  settings->SelectPath(u"list");

  // An empty text can be read back because it still has data; empty bytes, further down, cannot. A
  // single byte 7 must come back as a whole number, filled up with zeros.
  const struct {
    SettingsValue written;
    result_t result;
    SettingsValue read;
  } kCases[] = {
      {Number(7), qon::sOk, Number(7)},
      {{SettingsValue::kNumber, {7}}, qon::sOk, Number(7)},  // the rest is not read from elsewhere
      {{SettingsValue::kNumber64, {1, 2}},
       qon::sOk,
       {SettingsValue::kNumber64, {1, 2, 0, 0, 0, 0, 0, 0}}},
      {Text(u""), qon::sOk, Text(u"")},
      {{SettingsValue::kBytes, {1, 2, 3}}, qon::sOk, {SettingsValue::kBytes, {1, 2, 3}}},
      {{SettingsValue::kSwitch, {1, 0, 0, 0}}, qon::eNoImplementation, {}},
  };
  // Each case overwrites the same value, type included. The refused kSwitch leaves the three bytes
  // of the case before, which are copied further down.
  for (const auto& [written, result, read] : kCases) {
    EXPECT_EQ(settings->SetValue(u"a", written), result) << written.type;
    if (result < 0) continue;
    EXPECT_EQ(settings->GetValue(u"a", value), qon::sOk);
    EXPECT_EQ(value, read);
  }
  EXPECT_EQ(settings->GetValue(u"A", value), qon::eNotFound);
  settings->SetValue(u"empty", {SettingsValue::kBytes, {}});
  EXPECT_EQ(settings->GetValue(u"empty", value), qon::eUnexpected);

  EXPECT_EQ(settings->CopyValue(u"a", u"Product/new/key", u"b"), qon::sOk);
  // The root's name is compared with case here, although SelectPath ignores it.
  EXPECT_EQ(settings->CopyValue(u"a", u"product/new/key", u"b"), qon::eNotFound);
  EXPECT_EQ(settings->CopyValue(u"empty", u"Product", u"b"), qon::eUnexpected);
  EXPECT_EQ(settings->DeleteValue(u"a"), qon::sOk);
  std::vector<std::u16string> names;
  EXPECT_EQ(settings->ListValueNames(names), qon::sOk);
  EXPECT_THAT(names, ElementsAre(u"empty"));
  // The copy has created both new and key on its way.
  settings->SelectPath(u"Product/new/key");
  EXPECT_EQ(settings->GetValue(u"b", value), qon::sOk);
}

TEST_F(FregContextTest, WalksThroughElements) {
  tessel::RegistryKey top = MakeOldSettings(16);
  // Stored out of order on purpose: the first place in the list holds 0001. Element 0 must
  // nevertheless read the 0 from the key 0000.
  for (const auto& [name, number] : {std::pair(u"0001", 1), {u"0000", 0}, {u"0002", 2}}) {
    top.Create(u"Product\\list").Create(name).SetValue(u"a", Number(number));
  }
  const auto settings = Load(top);
  std::uint32_t count = 0;
  EXPECT_EQ(settings->BeginElements(count), qon::eNotFound);
  settings->SelectPath(u"Product\\list");
  EXPECT_EQ(settings->SelectElement(0), qon::eNotMatched);
  EXPECT_EQ(settings->BeginElements(count), qon::sOk);
  EXPECT_EQ(count, 3u);
  EXPECT_EQ(settings->BeginElements(count), qon::eAlreadyDone);
  EXPECT_EQ(settings->SelectElement(3), qon::eInvalidIndex);
  // The number counts, not the place.
  SettingsValue value;
  EXPECT_EQ(settings->SelectElement(0), qon::sOk);
  EXPECT_EQ(settings->GetValue(u"a", value), qon::sOk);
  EXPECT_EQ(value, Number(0));
  // Selecting the same list again ends the walk, so the value is looked for in the list itself,
  // which has none.
  settings->SelectPath(u"Product\\list");
  EXPECT_EQ(settings->GetValue(u"a", value), qon::eNotFound);
}

TEST_F(FregContextTest, MakesAndDeletesKeys) {
  // B lies below two different keys named profiles and must be collected once.
  const auto settings =
      Load({u"Product\\profiles\\A\\profiles\\B", u"Product\\other\\profiles\\B"});
  EXPECT_EQ(settings->CreateChild(u"x"), qon::eNotFound);
  settings->SelectPath(u"Product");
  EXPECT_EQ(settings->CreateChild(u"x"), qon::sOk);
  EXPECT_EQ(settings->CreateChild(u"x"), kKeyExists);
  // Names of children are compared with case, so X is not the x made above.
  EXPECT_EQ(settings->DeleteChild(u"X"), qon::eNotFound);
  EXPECT_EQ(settings->DeleteChild(u"settings"), qon::sOk);
  std::vector<std::u16string> names;
  EXPECT_EQ(settings->ListChildren(names), qon::sOk);
  EXPECT_THAT(names, ElementsAre(u"profiles", u"other", u"x"));
  // The name put in beforehand must survive, since the collected ones are added to it.
  std::set<std::u16string> profiles{u"own"};
  settings->CollectProfileNames(profiles);
  EXPECT_THAT(profiles, ElementsAre(u"A", u"B", u"own"));
}

TEST_F(FregContextTest, CopiesBranchesOfOtherSettings) {
  const auto source = Load({u"Product\\a\\new", u"Product\\a\\common"});
  const auto target = Load({u"Product\\a\\common\\kept"});
  EXPECT_EQ(target->ReplaceFrom(*source), qon::eNotFound);
  target->SelectPath(u"Product\\a");
  // This code comes from the source and is passed on; the target has its key selected by now.
  EXPECT_EQ(target->ReplaceFrom(*source), qon::eNotFound);  // nothing is selected there
  source->SelectPath(u"Product\\a");
  EXPECT_EQ(target->ReplaceFrom(*source), qon::sOk);
  // The second copy from the same source shows that the first one took nothing out of it. The key
  // kept, which the source lacks, has to outlast ReplaceFrom.
  EXPECT_EQ(target->AddChildFrom(*source, u"copy"), qon::sOk);
  for (const char16_t* path :
       {u"Product\\a\\new", u"Product\\a\\common\\kept", u"Product\\a\\copy\\common"}) {
    EXPECT_TRUE(Has(*target, path)) << qon::ToUtf8(path);
  }
}

TEST_F(FregContextTest, KeepsStructures) {
  using tessel::cNotificationSettings;
  const auto settings = Load({u"Product\\list\\0000\\old", u"Product\\list\\0001"});
  settings->SelectPath(u"Product\\list");
  std::vector<qon::anyptr_t> elements;
  // The array is stored three times, with one, two and three elements. Reading three afterwards,
  // and not six, shows that each store replaces the one before. The last element then has the id
  // 1.
  for (std::uint32_t id : {3, 2, 1}) {
    elements.emplace_back(cNotificationSettings{.eventId = id});
    ASSERT_EQ(settings->StoreArray(cNotificationSettings::serid, elements), qon::sOk);
  }
  std::vector<qon::anyptr_t> read;
  ASSERT_EQ(settings->LoadArray(cNotificationSettings::serid, read), qon::sOk);
  ASSERT_EQ(read.size(), 3u);
  EXPECT_EQ(read[2].As<cNotificationSettings>()->eventId, 1u);
  // This key lay in an element of the earlier list and must not show through in the new one.
  EXPECT_FALSE(Has(*settings, u"Product\\list\\0000\\old"));

  settings->SelectPath(u"Product\\list");
  EXPECT_EQ(settings->StoreStruct(u"one", cNotificationSettings{.subId = 9}), qon::sOk);
  settings->OpenRelative(u"one");
  qon::anyptr_t one;
  EXPECT_EQ(settings->LoadStruct(cNotificationSettings::serid, one), qon::sOk);
  EXPECT_EQ(one.As<cNotificationSettings>()->subId, 9u);
  // An id for which no structure can be made is refused.
  EXPECT_EQ(settings->LoadStruct(0xFFFFFFFF, one), qon::eUnexpected);
  EXPECT_EQ(settings->StoreArray(0x0E570099, elements), qon::eInvalidType);
}

// The paths are relative to Product\profiles. Those in moved must exist afterwards, also where the
// move fails, so that nothing is lost.
struct MoveCase {
  std::vector<std::u16string_view> own;
  std::vector<std::u16string_view> layout;
  result_t result;
  std::vector<std::u16string_view> moved;
};

TEST_F(FregContextTest, MovesProfilesToTheirNewPlaces) {
  // A profile that the layout lacks, such as Old, stays. One that moves takes the layout's
  // spelling, as hipstask does. If B is nowhere to be found, A waits in vain and the answer is
  // eUnexpected; if B already holds an A, the two are not merged.
  const MoveCase kCases[] = {
      {{u"HipsTask\\settings", u"Protection\\profiles"},
       {u"Protection\\profiles\\HipsTask"},
       qon::sOk,
       {u"Protection\\profiles\\HipsTask\\settings"}},
      {{u"Protection\\profiles\\HipsTask\\a"}, {u"hipstask"}, qon::sOk, {u"hipstask\\a"}},
      {{u"Old\\a"}, {u"New"}, qon::sOk, {u"Old\\a"}},
      // The place of A is there when B has been moved.
      {{u"A\\a", u"C\\profiles\\B\\profiles"},
       {u"B\\profiles\\A"},
       qon::sOk,
       {u"B\\profiles\\A\\a"}},
      {{u"A\\a"}, {u"B\\profiles\\A"}, qon::eUnexpected, {u"A\\a"}},
      {{u"A\\a", u"B\\profiles\\A\\b"}, {u"B\\profiles\\A"}, kKeyExists, {u"A\\a"}},
  };
  for (const MoveCase& test : kCases) {
    // Both trees are built and selected alike, so that a place in the layout maps to the same path
    // in the own settings.
    const auto load = [](const std::vector<std::u16string_view>& profiles) {
      tessel::RegistryKey top;
      top.Create(u"Product\\settings").SetValue(u"SettingsVersion", Text(u"16"));
      for (const auto profile : profiles) top.Create(u"Product\\profiles").Create(profile);
      const auto settings = Load(top);
      settings->SelectPath(u"Product\\profiles");
      return settings;
    };
    const auto own = load(test.own);
    const std::string name = qon::ToUtf8(test.own[0]);
    EXPECT_EQ(own->MoveProfiles(*load(test.layout)), test.result) << name;
    for (const auto path : test.moved) {
      EXPECT_TRUE(Has(*own, u"Product\\profiles\\" + std::u16string(path))) << name;
    }
  }
}

}  // namespace
}  // namespace bl::upgrade
