#include "platform/windows/registry.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/testing/no_free_handle.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"

namespace windows {
namespace {

constexpr char16_t kPath[] = u"Software\\Maker\\Product";

RegistryKey MakeKey(std::u16string_view path = kPath) {
  RegistryKey key;
  EXPECT_EQ(key.Create(HKEY_LOCAL_MACHINE, path), ERROR_SUCCESS);
  return key;
}

std::optional<RegistryValue> Read(const RegistryKey& key, std::u16string_view name) {
  RegistryValue value;
  if (key.GetValue(name, value) != ERROR_SUCCESS) return {};
  return value;
}

// What is there is what another start of the process finds.
std::string CopyOfRegistry(const fake::DriveRoot& drives) {
  const std::string copy = drives.Native() + "/copy";
  std::filesystem::copy_file(drives.Native() + "/registry", copy);
  return copy;
}

TEST(Registry, KeepsValuesUnderNamesThatIgnoreCase) {
  fake::Machine machine;
  RegistryKey key = MakeKey();
  const RegistryValue text = RegistryValue::Text(u"Текст"), binary{REG_BINARY, {0, 1, 0xFF}};
  EXPECT_EQ(key.SetValue(u"Имя", text), ERROR_SUCCESS);
  EXPECT_EQ(key.SetValue(u"", binary), ERROR_SUCCESS);
  RegistryKey same;
  ASSERT_EQ(same.Open(HKEY_LOCAL_MACHINE, u"SOFTWARE\\maker\\\\PRODUCT\\", KEY_READ),
            ERROR_SUCCESS);
  EXPECT_EQ(Read(same, u"ИМЯ"), text);
  EXPECT_EQ(Read(same, u""), binary);
  EXPECT_EQ(same.SetValue(u"a", text), ERROR_ACCESS_DENIED);
  EXPECT_EQ(same.SetAccessList({}), ERROR_ACCESS_DENIED);

  std::vector<std::u16string> names;
  EXPECT_EQ(key.GetValueNames(names), ERROR_SUCCESS);
  EXPECT_EQ(names, (std::vector<std::u16string>{u"", u"Имя"}));
  RegistryKey maker;
  ASSERT_EQ(maker.Open(HKEY_LOCAL_MACHINE, u"Software\\Maker", KEY_ALL_ACCESS), ERROR_SUCCESS);
  EXPECT_EQ(maker.DeleteTree(u"product"), ERROR_SUCCESS);
  EXPECT_EQ(key.SetValue(u"a", text), ERROR_KEY_DELETED);
  EXPECT_EQ(same.Open(HKEY_LOCAL_MACHINE, kPath, KEY_READ), ERROR_FILE_NOT_FOUND);
}

TEST(Registry, ShowsA32BitModuleItsOwnViewOfSoftware) {
  fake::Machine machine;
  machine->is64Bit = true;
  MakeKey();
  RegistryKey key;
  EXPECT_EQ(key.Open(HKEY_LOCAL_MACHINE, kPath, KEY_READ | KEY_WOW64_64KEY), ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(key.Open(HKEY_LOCAL_MACHINE, kPath, KEY_READ | KEY_WOW64_32KEY), ERROR_SUCCESS);
  EXPECT_EQ(key.Open(HKEY_LOCAL_MACHINE, u"Software\\WOW6432Node\\Maker\\Product",
                     KEY_READ | KEY_WOW64_64KEY),
            ERROR_SUCCESS);
}

TEST(Registry, FollowsTheUserWhomTheThreadActsFor) {
  fake::Machine machine;
  const Sid user = machine->sessions[0].user;
  RegistryKey key;
  ASSERT_EQ(key.Create(HKEY_USERS, ConvertSidToStringSid(user) + u"\\Software"), ERROR_SUCCESS);
  EXPECT_EQ(key.Open(RegOpenCurrentUser(), u"Software", KEY_READ), ERROR_FILE_NOT_FOUND);
  ASSERT_TRUE(ImpersonateLoggedOnUser({user}));
  EXPECT_EQ(key.Open(RegOpenCurrentUser(), u"Software", KEY_READ), ERROR_SUCCESS);
  EXPECT_EQ(key.Open(HKEY_CURRENT_USER, u"Software", KEY_READ), ERROR_FILE_NOT_FOUND);
  RevertToSelf();
}

TEST(Registry, RefusesWhatATestForbids) {
  fake::Machine machine;
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\System"] = ERROR_ACCESS_DENIED;
  RegistryKey key;
  EXPECT_EQ(key.Create(HKEY_LOCAL_MACHINE, u"SYSTEM\\Log"), ERROR_ACCESS_DENIED);
  EXPECT_EQ(key.Create(HKEY_LOCAL_MACHINE, u"SystemLog"), ERROR_SUCCESS);
  EXPECT_FALSE(RegistryKey().SetValue(u"a", {}) == ERROR_SUCCESS);
  EXPECT_EQ(key.Create(HKEY_LOCAL_MACHINE, std::u16string(256, u'a')), ERROR_INVALID_PARAMETER);
  std::u16string deep;
  for (int i = 0; i < 600; ++i) deep += u"a\\";
  EXPECT_EQ(key.Create(HKEY_LOCAL_MACHINE, deep), ERROR_INVALID_PARAMETER);
}

TEST(Registry, HoldsTheOldValueOrTheNewOneWhenItsWriterIsKilled) {
  fake::DriveRoot drives;
  RegistryKey key = MakeKey();
  const RegistryValue old{REG_BINARY, std::vector<std::uint8_t>(5000, 'o')};
  const RegistryValue fresh{REG_BINARY, std::vector<std::uint8_t>(9000, 'n')};
  ASSERT_EQ(key.SetValue(u"kept", old), ERROR_SUCCESS);
  ASSERT_EQ(key.SetValue(u"changed", old), ERROR_SUCCESS);
  for (int round = 0; round < 40; ++round) {
    const pid_t writer = fork();
    if (writer == 0) {
      for (;;) key.SetValue(u"changed", fresh), key.SetValue(u"changed", old);
    }
    usleep(200 * round);
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    const auto value = Read(key, u"changed");
    ASSERT_TRUE(value == old || value == fresh);
    ASSERT_EQ(Read(key, u"kept"), old);
    ASSERT_EQ(key.SetValue(u"changed", old), ERROR_SUCCESS);
  }
  // The log was rewritten on the way: it doesn't hold every change.
  EXPECT_LT(std::filesystem::file_size(drives.Native() + "/registry"), 1u << 20);
}

// Each process finds what it stored last, whoever rewrites the log meanwhile.
TEST(Registry, LosesNothingThatSeveralProcessesStore) {
  fake::DriveRoot drives;
  RegistryKey key = MakeKey();
  const auto number = [](std::uint8_t n) {
    return RegistryValue{REG_BINARY, std::vector<std::uint8_t>(1000, n)};
  };
  std::vector<pid_t> writers;
  for (char16_t name = u'a'; name < u'd'; ++name) {
    const pid_t writer = fork();
    if (writer != 0) {
      writers.push_back(writer);
      continue;
    }
    bool kept = true;
    for (int i = 0; i < 1000 && kept; ++i) {
      kept = key.SetValue({&name, 1}, number(i)) == ERROR_SUCCESS &&
             Read(key, {&name, 1}) == number(i);
    }
    _exit(kept ? 0 : 1);
  }
  for (const pid_t writer : writers) {
    int status = -1;
    waitpid(writer, &status, 0);
    EXPECT_EQ(status, 0);
  }
  for (char16_t name = u'a'; name < u'd'; ++name) {
    EXPECT_EQ(Read(key, {&name, 1}), number(999 % 256));
  }
}

TEST(Registry, TellsWhatItCannotReadFromWhatIsNotThere) {
  fake::DriveRoot drives;
  RegistryKey key = MakeKey();
  const std::string file = drives.Native() + "/registry";
  const RegistryValue stored = RegistryValue::Dword(1);
  ASSERT_EQ(key.SetValue(u"a", stored), ERROR_SUCCESS);
  // Another file stands there now, as after a change by another process.
  std::filesystem::rename(CopyOfRegistry(drives), file);
  {
    fake::NoFreeHandle noFreeHandle;
    RegistryKey opened;
    RegistryValue value;
    std::vector<std::u16string> names;
    EXPECT_EQ(opened.Open(HKEY_LOCAL_MACHINE, kPath, KEY_READ), ERROR_TOO_MANY_OPEN_FILES);
    EXPECT_EQ(opened.Create(HKEY_LOCAL_MACHINE, kPath), ERROR_TOO_MANY_OPEN_FILES);
    EXPECT_EQ(key.GetValue(u"a", value), ERROR_TOO_MANY_OPEN_FILES);
    EXPECT_EQ(key.GetValueNames(names), ERROR_TOO_MANY_OPEN_FILES);
    EXPECT_EQ(key.SetValue(u"a", {}), ERROR_TOO_MANY_OPEN_FILES);
  }
  EXPECT_EQ(Read(key, u"a"), stored);
  // More than there is memory for.
  const std::uint64_t size = std::filesystem::file_size(file);
  std::filesystem::resize_file(file, 1ull << 40);
  EXPECT_EQ(key.SetValue(u"a", {}), ERROR_NOT_ENOUGH_MEMORY);
  std::filesystem::resize_file(file, size);
  EXPECT_EQ(Read(key, u"a"), stored);
}

TEST(Registry, KeepsWhatItHasWhenTheDiskRefuses) {
  fake::DriveRoot drives;
  const std::string file = drives.Native() + "/registry";
  RegistryKey key = MakeKey();
  const RegistryValue old{REG_BINARY, std::vector<std::uint8_t>(1000, 'o')};
  const RegistryValue fresh{REG_BINARY, std::vector<std::uint8_t>(1000, 'n')};
  ASSERT_EQ(key.SetValue(u"a", old), ERROR_SUCCESS);
  const std::uint64_t size = std::filesystem::file_size(file);
  {
    fake::FullDisk disk(size + 500);
    EXPECT_NE(key.SetValue(u"a", fresh), ERROR_SUCCESS);
    EXPECT_EQ(Read(key, u"a"), old);
  }
  EXPECT_EQ(std::filesystem::file_size(file), size);
  // Nothing can be written beside the log: it grows and serves on.
  std::filesystem::create_directory(file + ".new");
  for (int i = 0; i < 100; ++i) {
    ASSERT_EQ(key.SetValue(u"a", i % 2 ? fresh : old), ERROR_SUCCESS);
    ASSERT_EQ(Read(key, u"a"), i % 2 ? fresh : old);
  }
}

TEST(Registry, TakesChangesFromThreads) {
  fake::DriveRoot drives;
  MakeKey();
  std::vector<std::thread> threads;
  for (char16_t name = u'a'; name < u'e'; ++name) {
    threads.emplace_back([name] {
      RegistryKey key = MakeKey();
      for (std::uint32_t i = 0; i <= 300; ++i) key.SetValue({&name, 1}, RegistryValue::Dword(i));
      WriteFileAtomically(u"C:\\file", std::string(1000, static_cast<char>(name)));
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (char16_t name = u'a'; name < u'e'; ++name) {
    EXPECT_EQ(Read(MakeKey(), {&name, 1}), RegistryValue::Dword(300));
  }
  EXPECT_EQ(ReadWholeFile(u"C:\\file")->size(), 1000u);
}

TEST(Registry, PassesOverWhatIsDamaged) {
  fake::DriveRoot drives;
  const std::string file = drives.Native() + "/registry";
  RegistryKey key = MakeKey();
  const RegistryValue value = RegistryValue::Text(u"text");
  std::vector<std::uint64_t> ends;
  for (char16_t name = u'a'; name <= u'e'; ++name) {
    ASSERT_EQ(key.SetValue({&name, 1}, value), ERROR_SUCCESS);
    ends.push_back(std::filesystem::file_size(file));
  }
  const auto namesAfter = [&](const std::function<void(const std::string&)>& damage) {
    // A new file is read from its start.
    const std::string copy = CopyOfRegistry(drives);
    damage(copy);
    std::filesystem::rename(copy, file);
    std::vector<std::u16string> names;
    key.GetValueNames(names);
    return names;
  };
  using Names = std::vector<std::u16string>;
  EXPECT_EQ(namesAfter([&](const std::string& copy) {
              std::fstream stream(copy);
              stream.seekp(ends[1] - 3).put('x');
            }),
            (Names{u"a", u"c", u"d", u"e"}));
  // The record that made their key.
  EXPECT_EQ(namesAfter([&](const std::string& copy) { std::fstream(copy).seekp(20).put('x'); }),
            (Names{u"a", u"c", u"d", u"e"}));
  EXPECT_EQ(namesAfter([&](const std::string& copy) { truncate(copy.c_str(), ends[4] - 5); }),
            (Names{u"a", u"c", u"d"}));
  // What is written after the cut counts, now and later.
  ASSERT_EQ(key.SetValue(u"f", value), ERROR_SUCCESS);
  EXPECT_EQ(namesAfter([](const std::string&) {}), (Names{u"a", u"c", u"d", u"f"}));
  truncate(file.c_str(), ends[0]);
  std::vector<std::u16string> names;
  EXPECT_EQ(key.GetValueNames(names), ERROR_SUCCESS);
  EXPECT_EQ(names, Names{u"a"});
  EXPECT_EQ(namesAfter([](const std::string& copy) { std::ofstream(copy) << "no registry"; }),
            Names{});
}

// Somebody keeps a copy of the whole registry in it, and a crash leaves most of that.
TEST(Registry, TakesNoChangesFromWithinAValue) {
  fake::DriveRoot drives;
  const std::string file = drives.Native() + "/registry";
  RegistryKey key = MakeKey();
  ASSERT_EQ(key.SetValue(u"a", RegistryValue::Dword(1)), ERROR_SUCCESS);
  std::ifstream stream(file);
  std::vector<std::uint8_t> content(std::istreambuf_iterator<char>(stream), {});
  content.push_back(0);
  ASSERT_EQ(key.SetValue(u"a", RegistryValue::Dword(2)), ERROR_SUCCESS);
  ASSERT_EQ(key.SetValue(u"copy", {REG_BINARY, content}), ERROR_SUCCESS);
  EXPECT_EQ(Read(key, u"copy"), (RegistryValue{REG_BINARY, content}));

  const std::string copy = CopyOfRegistry(drives);
  truncate(copy.c_str(), std::filesystem::file_size(copy) - 1);
  std::filesystem::rename(copy, file);
  EXPECT_EQ(Read(key, u"copy"), std::nullopt);
  EXPECT_EQ(Read(key, u"a"), RegistryValue::Dword(2));
}

TEST(Registry, StaysPrivateWhenItIsRewritten) {
  fake::DriveRoot drives;
  const std::string file = drives.Native() + "/registry";
  RegistryKey key = MakeKey();
  const RegistryValue value{REG_BINARY, std::vector<std::uint8_t>(1000)};
  std::uintmax_t before;
  do {
    before = std::filesystem::file_size(file);
    ASSERT_EQ(key.SetValue(u"a", value), ERROR_SUCCESS);
  } while (std::filesystem::file_size(file) > before);  // until what was replaced has gone
  struct stat status;
  ASSERT_EQ(stat(file.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST(Security, ReadsAndWritesSecurityIdentifiers) {
  const auto system = ConvertStringSidToSid(kLocalSystem);
  EXPECT_EQ(system, (Sid{1, 1, 0, 0, 0, 0, 0, 5, 18, 0, 0, 0}));
  const std::u16string user = u"S-1-5-21-4294967295-2-3-1001";
  EXPECT_EQ(ConvertSidToStringSid(*ConvertStringSidToSid(user)), user);
  for (const char16_t* text : {u"", u"S-1", u"S-1-5", u"S-1-5-", u"S-1-5-4294967296", u"S-1-5-1x",
                               u"S-2-5-18", u"S-1-5-1-2-3-4-5-6-7-8-9-10-11-12-13-14-15-16"}) {
    EXPECT_FALSE(ConvertStringSidToSid(text));
  }
  EXPECT_EQ(ConvertSidToStringSid({1, 2, 0, 0, 0, 0, 0, 5, 18, 0, 0, 0}), u"");
}

}  // namespace
}  // namespace windows
