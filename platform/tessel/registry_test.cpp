/*
 * Tests the registry from the bottom up: the tree of keys, the settings file, then records stored
 * as keys. The file tests write a sample tree, read it back and feed the reader damaged bytes,
 * while the record tests go through WriteRecord and ReadRecord without a file. Much of it guards
 * what must stay: the order of keys, a target's own entries, a tree whose reading failed, and
 * fields that a key does not name.
 */
#include "platform/tessel/registry.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/structure.h"

namespace tessel {
namespace {

using testing::ElementsAre;

// Keeps the order of the list, so comparing two results checks the order as well as the names.
std::vector<std::u16string> Names(const auto& items) {
  std::vector<std::u16string> names;
  for (const auto& item : items) names.push_back(item->name);
  return names;
}

// Mixes both separators, which have to lead to the same Product key, and uses names outside ASCII.
// Counting down from 40 makes the stored order differ from a sorted one.
RegistryKey Sample() {
  RegistryKey top;
  top.Create(u"Product\\settings").SetValue(u"SettingsVersion", SettingsValue::Text(u"13.0"));
  RegistryKey& profiles = top.Create(u"Product/profiles");
  for (int i = 40; i > 0; --i) {
    profiles.Create(u"Задача " + ElementName(i)).SetValue(u"level", SettingsValue::Number(i));
  }
  return top;
}

TEST(RegistryKey, KeepsTheOrderAndFindsExactNames) {
  RegistryKey key;
  std::vector<std::u16string> names;
  for (int i = 100; i > 0; --i) {
    names.push_back(u"k" + ElementName(i));
    key.Create(names.back());
  }
  EXPECT_EQ(Names(key.keys), names);
  // Create has to return the key that exists: a second k0050 would have another address.
  EXPECT_EQ(key.Open(u"k0050"), &key.Create(u"k0050"));
  EXPECT_EQ(key.Open(u"K0050"), nullptr);
  EXPECT_EQ(key.Open(u""), &key);

  // Take hands the key over and removes it, so the second call finds nothing.
  EXPECT_EQ(key.keys.Take(u"k0050")->name, u"k0050");
  EXPECT_EQ(key.keys.Take(u"k0050"), nullptr);
  EXPECT_EQ(key.Open(u"k0050"), nullptr);
  key.keys.EraseIf([](const RegistryKey& child) { return child.name != u"k0001"; });
  EXPECT_THAT(Names(key.keys), ElementsAre(u"k0001"));
}

// What the user has removed from a list does not come back, and what only the target knows stays.
TEST(RegistryKey, CopiesOverABranchButReplacesListsWhole) {
  RegistryKey source, target;
  source.Create(u"list\\0000").SetValue(u"a", SettingsValue::Number(1));
  // A key without elements stands for a list that the user has emptied; it has to clear the
  // target's 0000.
  source.Create(u"emptied");
  source.SetValue(u"both", SettingsValue::Number(2));
  // Both sides have this element, but it is replaced and not merged: "a" arrives and "b" must be
  // gone.
  target.Create(u"list\\0000").SetValue(u"b", SettingsValue::Number(3));
  target.Create(u"list\\0001");
  target.Create(u"emptied\\0000");
  target.Create(u"own");
  target.SetValue(u"both", SettingsValue::Number(4));
  target.SetValue(u"own", SettingsValue::Number(5));

  CopyKey(source, target);
  // Keys that the target already had keep their places, whatever the order in the source.
  EXPECT_THAT(Names(target.keys), ElementsAre(u"list", u"emptied", u"own"));
  EXPECT_THAT(Names(target.Open(u"list")->keys), ElementsAre(u"0000"));
  EXPECT_THAT(Names(target.Open(u"list\\0000")->values), ElementsAre(u"a"));
  EXPECT_TRUE(target.Open(u"emptied")->keys.empty());
  EXPECT_EQ(*target.GetValue(u"both"), SettingsValue::Number(2));
  EXPECT_EQ(*target.GetValue(u"own"), SettingsValue::Number(5));
}

TEST(SettingsFile, GivesBackWhatWasWritten) {
  const RegistryKey top = Sample();
  const std::string file = WriteSettingsFile(top);
  RegistryKey read;
  ASSERT_EQ(ReadSettingsFile(file, read), qon::sOk);
  // Comparing the bytes of a second writing covers all that the format stores, not just the few
  // values looked at below.
  EXPECT_EQ(WriteSettingsFile(read), file);
  std::u16string version;
  EXPECT_EQ(read.Open(u"Product/settings")->GetValue(u"SettingsVersion")->GetText(version), 0);
  EXPECT_EQ(version, u"13.0");
  EXPECT_EQ(Names(read.Open(u"Product\\profiles")->keys),
            Names(top.keys[0].Open(u"profiles")->keys));
}

TEST(SettingsFile, RefusesWhatIsBroken) {
  const std::string file = WriteSettingsFile(Sample());
  RegistryKey kept;
  kept.Create(u"kept");
  // Starts behind the four bytes of the signature, so each shorter file is refused for its size
  // and not as another product's.
  for (std::size_t size = 4; size < file.size(); ++size) {
    ASSERT_EQ(ReadSettingsFile(file.substr(0, size), kept), qon::eInvalidSize) << size;
  }
  std::string deep("ZTsw\1", 5);
  // Each round opens one more key inside the last, a million levels deep; a reader that followed
  // them all by recursion could run out of stack.
  for (int i = 0; i < 1000000; ++i) deep += std::string("\0\1\1k", 4);
  // Literals with zero bytes inside are given with their length, as a string made from a plain
  // literal would end at the first zero.
  const struct {
    const char* what;
    std::string file;
    result_t result;
  } kCases[] = {
      {"another product", "ZTxx" + file.substr(4), qon::eInvalidSignature},
      {"another version", "ZTsw\2" + file.substr(5), qon::eInvalidVersion},
      {"bytes behind the end", file + '\0', qon::eInvalidSize},
      {"values without end", "ZTsw\1\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x7F", qon::eInvalidSize},
      {"a name without end", "ZTsw\1\1\xFF\xFF\xFF\xFF\x7Fname", qon::eInvalidSize},
      {"keys in keys without end", deep, qon::eInvalidSize},
      {"a name with a separator", {"ZTsw\1\0\1\3a\\b\0\0", 13}, qon::eInvalidArgument},
      {"a key without a name", {"ZTsw\1\0\1\0\0\0", 10}, qon::eInvalidArgument},
      {"a key that comes twice", {"ZTsw\1\0\2\1k\0\0\1k\0\0", 15}, qon::eInvalidArgument},
  };
  for (const auto& [what, bytes, result] : kCases) {
    EXPECT_EQ(ReadSettingsFile(bytes, kept), result) << what;
  }
  // The same tree went through all the failed reads, so a partial result from one of them would
  // show here.
  EXPECT_THAT(Names(kept.keys), ElementsAre(u"kept"));
}

TEST(RegistryRecord, GivesBackWholeRecords) {
  cProductSettings settings;
  settings.SettingsVersion = u"15.0.2.361";
  settings.ProxySettings.ProxyHost = u"прокси";
  settings.m_NotificationSettings.children = {{.eventId = 3, .subId = 7}, {.eventId = 4}};
  CHipsSettings hips;
  // Needs more than 32 bits, so a number shortened on its way through the key would be noticed.
  hips.option9 = 1ull << 40;
  hips.option14 = 7;
  hips.numbersBlock.values[5] = 9;
  // The type of this data is known only at run time: it comes back only if its id is stored beside
  // its fields.
  hips.resources.children = {{.name = u"File", .data = qon::anyptr_t(HipsFilePath{.kind = 2})}};
  hips.applications.items = {{.bytes = {1, 2, 3}}};
  hips.applications.memberIds = {5, 6};
  for (const qon::RecordRef record : {qon::RecordRef(settings), qon::RecordRef(hips)}) {
    RegistryKey key;
    WriteRecord(record, key);
    // Starts from a new structure, so what was set above can only have come through the key.
    const qon::anyptr_t read = CreateStructure(record.Type()->serid);
    ReadRecord(key, read);
    EXPECT_TRUE(IsEqual(read, record)) << record.Type()->name;
  }
}

// An old file names fewer fields than there are now, and some have changed.
TEST(RegistryRecord, LeavesWhatTheKeyDoesNotName) {
  RegistryKey key;
  key.SetValue(u"EnableSelfProtection", SettingsValue::Number(0));
  // The kinds differ on purpose here and in the next line: a text for a number, then a number for
  // a text. Both fields have to keep what they hold.
  key.SetValue(u"BackupDays", SettingsValue::Text(u"40"));
  key.SetValue(u"m_PrtctPassword", SettingsValue::Number(5));
  // A number where the record belongs, beside a key of the same name made below: the number is
  // passed over and the key still read.
  key.SetValue(u"m_NotificationSettings", SettingsValue::Number(5));
  key.SetValue(u"m_bTray", SettingsValue::Number(5));
  RegistryKey& list = key.Create(u"m_NotificationSettings\\children");
  for (const char16_t* name : {u"0000", u"0001", u"0003"}) {
    list.Create(name).SetValue(u"eventId", SettingsValue::Number(8));
  }
  cProductSettings settings;
  settings.m_PrtctPassword = u"hash";
  settings.m_NotificationSettings.eventId = 1;
  // More elements than the key has, so reading must shrink the list from seven to three.
  settings.m_NotificationSettings.children.resize(7);
  ReadRecord(key, settings);
  EXPECT_EQ(settings.EnableSelfProtection, 0u);
  EXPECT_EQ(settings.BackupDays, 30u);
  EXPECT_EQ(settings.m_PrtctPassword, u"hash");
  // The key exists but has no eventId of its own, only children, so the 1 stays.
  EXPECT_EQ(settings.m_NotificationSettings.eventId, 1u);
  const auto& children = settings.m_NotificationSettings.children;
  ASSERT_EQ(children.size(), 3u);
  EXPECT_EQ(children[1].eventId, 8u);
  EXPECT_EQ(children[2].eventId, 0u);  // there is no 0002, and 0003 is beyond the end
}

}  // namespace
}  // namespace tessel
