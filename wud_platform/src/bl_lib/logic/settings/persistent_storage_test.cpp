#include "persistent_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include "platform/qon/storage.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/windows/last_error.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

struct Habits {
  static constexpr qon::SerialId serid = 0x0E570120;
  std::uint32_t scans = 0;
  std::vector<std::u16string> folders;
  QON_FIELDS(Habits, scans, folders)
};
QON_RECORD(Habits)

struct OtherRecord {
  static constexpr qon::SerialId serid = 0x0E570121;
  bool flag = false;
  QON_FIELDS(OtherRecord, flag)
};
QON_RECORD(OtherRecord)

class PersistentValues : public ::testing::Test {
 protected:
  // As after a restart of the product.
  qon::objptr_t<IPersistentStorage> Restart() {
    return qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(host.Environment()));
  }
  qon::objptr_t<qon::IStorage> Registry() {
    qon::objptr_t<qon::IStorage> root;
    qon::GetInterface<qon::IRegistryStorageFactory>(host.Locator())
        ->OpenStorage("hklm\\Software\\MorvathLab\\OXR16.0.1\\data", root.Ref(), true);
    return root;
  }

  template <class T, class... Stored>
  void ExpectToSurvive(qon::variant_t::Type type, const T& value) {
    const std::string name = std::to_string(type);
    const auto open = [&] { return StoredValue<T, Stored...>(Restart(), "Types", name); };
    const auto opened = open();
    EXPECT_EQ(opened.Get(), T{});
    EXPECT_EQ(opened.Set(value), qon::sOk);
    EXPECT_EQ(open().Get(), value);
    // The installer reads some of them, too.
    qon::objptr_t<qon::IStorage> types;
    ASSERT_EQ(Registry()->GetNode("Types", types.Ref()), qon::sOk);
    qon::variant_t stored;
    EXPECT_EQ(types->GetValue(name, stored), qon::sOk);
    EXPECT_EQ(stored.GetType(), type);
  }

  fake::Machine machine;
  TestEnvironment host;
};

TEST_F(PersistentValues, SurviveARestart) {
  using Type = qon::variant_t::Type;
  ExpectToSurvive(Type::kBool, true);
  ExpectToSurvive<std::int32_t>(Type::kInt32, -5);
  ExpectToSurvive<std::int64_t>(Type::kInt64, -1ll << 40);
  ExpectToSurvive<std::uint32_t>(Type::kUInt32, 0xFFFFFFFF);
  ExpectToSurvive<std::uint64_t>(Type::kDate, 130701927020000000);
  ExpectToSurvive<std::uint64_t, std::uint64_t>(Type::kUInt64, 130701927020000000);
  ExpectToSurvive<std::string>(Type::kText, "narrow");
  ExpectToSurvive<std::u16string>(Type::kWideText, u"широкий");
}

TEST_F(PersistentValues, KeepFileTimes) {
  const auto storage = Restart();
  const qon::FileTime now = qon::GetCurrentUtcTime();
  const auto time = OpenPersistentValue(storage, "", "Time", qon::FileTimeToDatetime(now));
  EXPECT_EQ(GetPersistentValue<std::uint64_t>(time), now);
  const auto never = OpenPersistentValue(storage, "", "Never", qon::DateTime());
  EXPECT_EQ(GetPersistentValue<std::uint64_t>(never), 0u);
}

TEST_F(PersistentValues, AreWrittenOnlyWhenTheyChange) {
  const auto value = OpenPersistentValue<std::int32_t>(Restart(), "", "Count", 5);
  qon::variant_t stored;
  EXPECT_EQ(value->Set(qon::variant_t(std::uint64_t{5})), qon::sFalse);
  EXPECT_EQ(Registry()->GetValue("Count", stored), qon::eFileNotFound);
  EXPECT_EQ(SetPersistentValue(value, 6), qon::sOk);
  EXPECT_EQ(Registry()->GetValue("Count", stored), qon::sOk);
  EXPECT_EQ(stored, 6);
  // What others write later is neither seen nor touched, unless somebody asks for it.
  Registry()->SetValue("Count", 7);
  EXPECT_EQ(SetPersistentValue(value, 6), qon::sFalse);
  EXPECT_EQ(GetPersistentValue<std::int32_t>(value), 6);
  value->Refresh();
  EXPECT_EQ(GetPersistentValue<std::int32_t>(value), 7);
}

TEST_F(PersistentValues, OfAnotherTypeAreConvertedOrLeftAlone) {
  const struct {
    qon::variant_t stored;
    std::int32_t read;
  } cases[] = {{std::uint64_t{7}, 7}, {qon::DateValue{8}, 8}, {true, 1},
               {1ll << 40, -1},       {std::string("9"), -1}, {qon::Blob{1, 2, 3, 4}, -1}};
  for (const auto& [stored, read] : cases) {
    Registry()->SetValue("Number", stored);
    const auto value = OpenPersistentValue<std::int32_t>(Restart(), "", "Number", -1);
    EXPECT_EQ(GetPersistentValue<std::int32_t>(value), read) << stored.GetType();
  }
  qon::variant_t untouched;
  Registry()->GetValue("Number", untouched);
  EXPECT_EQ(untouched, cases[5].stored);

  Registry()->SetValue("Flag", 2);
  EXPECT_TRUE(GetPersistentValue<bool>(OpenPersistentValue<bool>(Restart(), "", "Flag", true)));
}

TEST_F(PersistentValues, AreOpenedOnce) {
  const auto storage = Restart();
  const auto value = OpenPersistentValue<std::int32_t>(storage, "Section", "Name", 1);
  EXPECT_EQ(OpenPersistentValue<std::int32_t>(storage, "Section", "Name", 2), value);
  EXPECT_NE(OpenPersistentValue<std::int32_t>(storage, "Section", "name", 2), value);
  EXPECT_NE(OpenPersistentValue<std::int32_t>(storage, "", "Name", 2), value);
}

TEST_F(PersistentValues, AreWrittenByTheNextAttemptWhenOneFailed) {
  const auto storage = Restart();
  const auto value = OpenPersistentValue<bool>(storage, "Nyq", "Accepted", true);
  const auto habits = storage->OpenStruct("Nyq", "Habits", Habits());
  Habits changed;
  changed.scans = 1;
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software\\MorvathLab"] =
      windows::ERROR_ACCESS_DENIED;
  EXPECT_EQ(SetPersistentValue(value, false), qon::eAccessDenied);
  EXPECT_EQ(habits->Set(changed), qon::eAccessDenied);
  EXPECT_FALSE(GetPersistentValue<bool>(value));
  machine->registryErrors.clear();
  EXPECT_EQ(SetPersistentValue(value, false), qon::sOk);
  EXPECT_EQ(SetPersistentValue(value, false), qon::sFalse);
  EXPECT_EQ(habits->Set(changed), qon::sOk);
  EXPECT_EQ(habits->Set(changed), qon::sFalse);
  EXPECT_FALSE(
      GetPersistentValue<bool>(OpenPersistentValue<bool>(Restart(), "Nyq", "Accepted", true)));
}

TEST_F(PersistentValues, MayBeRecords) {
  Habits habits;
  habits.scans = 3;
  habits.folders = {u"C:\\", u"D:\\Фото"};
  EXPECT_EQ(Restart()->OpenStruct("User", "Habits", Habits())->Set(habits), qon::sOk);

  const auto value = Restart()->OpenStruct("User", "Habits", Habits());
  EXPECT_EQ(GetPersistentStruct<Habits>(value).folders, habits.folders);
  EXPECT_EQ(value->Set(habits), qon::sFalse);
  EXPECT_EQ(value->Set(OtherRecord()), qon::eInvalidType);
}

// Whatever stands there, the default holds, and the bytes stay until another value is set.
TEST_F(PersistentValues, ThatCannotBeReadAreLeftAlone) {
  qon::objptr_t<qon::IStorage> user;
  Registry()->CreateNode("User", user.Ref());
  for (const qon::variant_t& stored :
       {qon::variant_t(qon::Blob{1, 2, 3}), qon::variant_t(5), qon::variant_t(qon::Blob())}) {
    user->SetValue("Habits", stored);
    Habits standard;
    standard.scans = 9;
    const auto value = Restart()->OpenStruct("User", "Habits", standard);
    EXPECT_EQ(GetPersistentStruct<Habits>(value).scans, 9u);
    qon::variant_t untouched;
    user->GetValue("Habits", untouched);
    EXPECT_EQ(untouched, stored);
    EXPECT_THAT(host.tracer->Text(),
                HasSubstr("300 bl\tFailed to get persistent member \"User\\Habits\" -> \"{\""));
    host.tracer->Clear();
  }
}

TEST_F(PersistentValues, AreTracedUnlessTheyAreSecrets) {
  const auto storage = Restart();
  host.tracer->Clear();
  SetPersistentValue<std::string>(OpenPersistentValue<std::string>(storage, "A", "Open", "first"),
                                  "second");
  EXPECT_EQ(host.tracer->Text(),
            "700 bl\tGet persistent member \"A\\Open\" -> \"first\" (default)\n"
            "700 bl\tSet persistent value A\\Open value \"second\", result 0x00000000\n");
  host.tracer->Clear();
  SetPersistentValue<std::string>(
      OpenPersistentValue<std::string>(storage, "A", "Hash", "first", kSecret), "second");
  EXPECT_THAT(host.tracer->Text(), HasSubstr("A\\Hash value \"***\""));
  EXPECT_THAT(host.tracer->Text(), Not(HasSubstr("second")));
}

TEST_F(PersistentValues, AreWrittenAsSoonAsTheRegistryTakesThem) {
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  const auto value = OpenPersistentValue<std::string>(Restart(), "A", "Name", "first");
  EXPECT_EQ(GetPersistentValue<std::string>(value), "first");
  EXPECT_FALSE(qon::QON_SUCCEEDED(SetPersistentValue<std::string>(value, "second")));
  machine->registryErrors.clear();
  EXPECT_EQ(SetPersistentValue<std::string>(value, "second"), qon::sOk);
  EXPECT_EQ(GetPersistentValue<std::string>(
                OpenPersistentValue<std::string>(Restart(), "A", "Name", "first")),
            "second");
}

// Nobody may set them again before the product ends.
TEST_F(PersistentValues, AreWrittenLaterWhenTheRegistryRefusedThem) {
  fake::StoppedClock clock;
  const auto storage = Restart();
  const auto value = OpenPersistentValue<std::string>(storage, "A", "Name", "first");
  const auto habits = storage->OpenStruct("A", "Habits", Habits());
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  SetPersistentValue<std::string>(value, "second");
  SetPersistentValue<std::string>(value, "third");
  habits->Set(Habits{.scans = 7});
  clock.Advance(60'000);
  machine->registryErrors.clear();
  clock.Advance(60'000);
  const auto next = Restart();
  EXPECT_EQ(
      GetPersistentValue<std::string>(OpenPersistentValue<std::string>(next, "A", "Name", "")),
      "third");
  EXPECT_EQ(next->OpenStruct("A", "Habits", Habits())->Get().As<Habits>()->scans, 7u);
}

TEST_F(PersistentValues, AreWrittenAtTheEndWhenTheRegistryRefusedThem) {
  auto storage = Restart();
  const auto value = OpenPersistentValue<std::string>(storage, "A", "Name", "first");
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  SetPersistentValue<std::string>(value, "second");
  machine->registryErrors.clear();
  storage = nullptr;
  EXPECT_EQ(
      GetPersistentValue<std::string>(OpenPersistentValue<std::string>(Restart(), "A", "Name", "")),
      "second");
}

TEST_F(PersistentValues, AreNotWrittenLaterByThoseWhoCouldNotReadThem) {
  fake::StoppedClock clock;
  const auto open = [](const qon::objptr_t<IPersistentStorage>& storage) {
    return OpenPersistentValue<bool>(storage, "", "IsDue", false);
  };
  SetPersistentValue(open(Restart()), true);
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  const auto storage = Restart();
  SetPersistentValue(open(storage), false);
  machine->registryErrors.clear();
  clock.Advance(60'000);
  EXPECT_TRUE(GetPersistentValue<bool>(open(Restart())));
}

// What cannot be read for a moment is not lost: neither forgotten nor written over with a default.
TEST_F(PersistentValues, AreReadAgainWhenTheRegistryDidNotAnswer) {
  SetPersistentValue<std::string>(OpenPersistentValue<std::string>(Restart(), "A", "Name", ""),
                                  "stored");
  Restart()->OpenStruct("A", "Habits", Habits(), kNoSecret)->Set(Habits{.scans = 7});

  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  const auto storage = Restart();
  const auto value = OpenPersistentValue<std::string>(storage, "A", "Name", "");
  const auto habits = storage->OpenStruct("A", "Habits", Habits(), kNoSecret);
  EXPECT_EQ(GetPersistentValue<std::string>(value), "");
  machine->registryErrors.clear();
  EXPECT_EQ(GetPersistentValue<std::string>(value), "stored");
  EXPECT_EQ(habits->Get().As<Habits>()->scans, 7u);
}

// Reading makes no key: what is not there would pass for something that the registry keeps back.
TEST(PersistentValuesOnDisk, AreWrittenLaterWhenTheFirstStartHasAFullDisk) {
  fake::StoppedClock clock;
  fake::DriveRoot drives;
  TestEnvironment host;
  const auto open = [](const qon::objptr_t<IPersistentStorage>& storage) {
    return OpenPersistentValue<bool>(storage, "", "IsDue", false);
  };
  qon::objptr_t<IPersistentStorage> storage;
  {
    const fake::FullDisk disk;
    storage = MakeLogic<PersistentStorage>(host.Environment());
    SetPersistentValue(open(storage), true);
  }
  clock.Advance(60'000);
  EXPECT_TRUE(GetPersistentValue<bool>(open(MakeLogic<PersistentStorage>(host.Environment()))));
}

// A writer that is killed in the middle of its work, again and again.
TEST(PersistentValuesOnDisk, AreOldOrNewWheneverTheProcessDies) {
  fake::DriveRoot drives;
  std::uint32_t last = 0;
  for (int round = 0; round < 30; ++round) {
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t writer = fork();
    if (writer == 0) {
      TestEnvironment host;
      const auto storage =
          qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(host.Environment()));
      const auto count = OpenPersistentValue<std::uint32_t>(storage, "Crash", "Count", 0);
      for (std::uint32_t i = GetPersistentValue<std::uint32_t>(count) + 1;; ++i) {
        SetPersistentValue(count, i);
        if (write(ready[1], &i, sizeof i) != sizeof i) _exit(1);
      }
    }
    // Dies after a number of writes that differs from round to round.
    std::uint32_t written = 0;
    for (int i = 0; i <= round * 7; ++i) ASSERT_EQ(read(ready[0], &written, sizeof written), 4);
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    close(ready[1]);
    while (read(ready[0], &written, sizeof written) == 4) {
    }
    close(ready[0]);

    TestEnvironment host;
    const auto storage =
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(host.Environment()));
    const auto found = GetPersistentValue<std::uint32_t>(
        OpenPersistentValue<std::uint32_t>(storage, "Crash", "Count", 0));
    EXPECT_TRUE(found == written || found == written + 1) << found << " after " << written;
    EXPECT_GT(found, last);
    last = found;
  }
}

TEST(PersistentValuesThreads, ChangeTogetherUnderTheLock) {
  fake::Machine machine;
  TestEnvironment host;
  host.tracer->SetLevel(0);
  const auto storage =
      qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(host.Environment()));
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&storage] {
      const auto a = OpenPersistentValue<std::u16string>(storage, "", "A", u"");
      const auto b = OpenPersistentValue<std::u16string>(storage, "", "B", u"");
      for (int i = 0; i < 200; ++i) {
        PersistentLockGuard lock(*storage);
        const auto text = GetPersistentValue<std::u16string>(a);
        EXPECT_EQ(text, GetPersistentValue<std::u16string>(b));
        SetPersistentValue(a, text + u"x");
        SetPersistentValue(b, text + u"x");
      }
    });
  }
  threads.clear();
  EXPECT_EQ(
      GetPersistentValue<std::u16string>(OpenPersistentValue<std::u16string>(storage, "", "A", u""))
          .size(),
      800u);
}

}  // namespace
}  // namespace bl
