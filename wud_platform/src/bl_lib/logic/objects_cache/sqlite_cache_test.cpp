/*
 * Runs the cache on SQLite files in a fake drive, under a clock that moves when a test moves it.
 * Advancing the clock also sets off the limits checks that have fallen due, so tests of limits
 * store records, advance and count. Tests of damage alter the file or its neighbours, then expect
 * a new file or the old values. Disk failures last as long as the fake object that causes them.
 * The last test forks writers, kills them and opens what they leave.
 */
#include "sqlite_cache.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "common/sqlite_file.h"
#include "common/system_owned.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/host.h"
#include "platform/testing/power_cuts.h"
#include "platform/testing/unreadable_disk.h"
#include "platform/windows/file.h"
#include "platform/windows/file_security.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/time_to_live.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

constexpr const char16_t* kFile = u"C:\\cache\\objects.db";
constexpr std::uint64_t kMinute = 60'000;

// Points into the text, which must live as long as the result is used; a temporary lasts until the
// end of the full expression.
CacheBytes Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

ObjectsCacheSettings FileSettings(bool journal = true) {
  return {.type = ObjectsCacheType::kSqliteFile, .path = kFile, .journal = journal};
}

struct SqliteCacheTest : ::testing::Test {
  qon::objptr_t<SqliteCache> Open(const ObjectsCacheSettings& settings = FileSettings()) {
    return qon::MakeObject<SqliteCache>(host.Locator(), settings);
  }
  // With "!" behind it when its time is over; "-" when there is none.
  static std::string Get(SqliteCache& cache, std::string_view key) {
    qon::Blob value;
    std::uint32_t remaining = 0;
    if (cache.Get(Bytes(key), value, remaining) != qon::sOk) return "-";
    return std::string(value.begin(), value.end()) + (remaining ? "" : "!");
  }
  static std::uint64_t Count(SqliteCache& cache) {
    std::uint64_t count = 0;
    EXPECT_EQ(cache.Count(count), qon::sOk);
    return count;
  }
  static void Fill(SqliteCache& cache, std::uint32_t first, std::uint32_t count) {
    const qon::Blob value(512, 7);
    // Sized in advance, because the entries point to the keys in it and growth would move them.
    std::vector<std::uint32_t> keys(count);
    std::vector<ObjectsCacheEntry> entries;
    for (std::uint32_t& key : keys) {
      key = first++;
      entries.push_back({{reinterpret_cast<std::uint8_t*>(&key), sizeof key}, value, 1000});
    }
    ASSERT_EQ(cache.SetMany(entries), qon::sOk);
  }

  fake::DriveRoot drives;
  fake::StoppedClock clock;
  fake::Host host;
};

TEST_F(SqliteCacheTest, WorksWhateverSomebodyElseHasPutInThePlaceOfItsFiles) {
  const std::u16string elsewhere = u"C:\\Elsewhere";
  const auto putFolder = [&](const std::u16string& path) {
    drives.MakeFolder(path + u"\\folder");
    windows::SetFileOwner(path, *windows::ConvertStringSidToSid(u"S-1-5-21-1"));
  };
  drives.MakeFolder(elsewhere);
  for (const bool isNew : {false, true}) {
    for (const char16_t* side : {u"", u"-wal", u"-shm", u"-journal"}) {
      // The first round keeps whatever file the step before has left, the second takes it away, so
      // a foreign neighbour is met both with and without a cache.
      if (isNew) RemoveEntry(kFile);
      putFolder(kFile + std::u16string(side));
      EXPECT_EQ(Open()->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk) << qon::ToUtf8(side);
      EXPECT_EQ(Get(*Open(), "a"), "1") << qon::ToUtf8(side);
    }
  }
  windows::DeleteFile(kFile);
  drives.Link(kFile, elsewhere);
  EXPECT_EQ(Open()->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
  EXPECT_EQ(windows::GetFileAttributes(elsewhere), windows::FILE_ATTRIBUTE_DIRECTORY);
}

// Users may add files where the product keeps its caches.
TEST_F(SqliteCacheTest, BeginsAnewWhereSomebodyElseHasMadeTheFile) {
  // The content is a valid cache, so only the owner can be the reason why it is not read below.
  EXPECT_EQ(Open()->Set(Bytes("a"), Bytes("forged"), 1000), qon::sOk);
  windows::SetFileOwner(kFile, *windows::ConvertStringSidToSid(u"S-1-5-21-1"));
  EXPECT_EQ(Get(*Open(), "a"), "-");
  EXPECT_EQ(Open()->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
  EXPECT_EQ(Get(*Open(), "a"), "1");
}

// Some versions of Windows let him do that with every file that he may read.
TEST_F(SqliteCacheTest, LeavesAFileAsItIsThatSomebodyElseHasGivenItsName) {
  const std::u16string elsewhere = u"C:\\Elsewhere\\file";
  drives.MakeFolder(u"C:\\cache");
  for (const std::string& content : {std::string("text"), std::string(50'000, 'x')}) {
    for (const char16_t* side : {u"", u"-wal", u"-shm"}) {
      drives.Write(elsewhere, content);
      windows::DeleteFile(kFile + std::u16string(side));
      // One file now has two names, and writing to it under the cache's name would change the
      // other one, too.
      drives.AddName(kFile + std::u16string(side), elsewhere);
      EXPECT_EQ(Open()->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk) << qon::ToUtf8(side);
      EXPECT_EQ(Get(*Open(), "a"), "1") << qon::ToUtf8(side);
      EXPECT_EQ(windows::ReadWholeFile(elsewhere), content) << qon::ToUtf8(side);
    }
  }
}

TEST_F(SqliteCacheTest, KeepsValuesBeyondTheirTimeAndItsOwnEnd) {
  auto cache = Open();
  // The key "a" comes twice and the later entry wins, so two records are counted. The empty value
  // of "b" must not be taken for an absent one.
  const ObjectsCacheEntry entries[] = {
      {Bytes("a"), Bytes("old"), 0}, {Bytes("b"), Bytes(""), 5000}, {Bytes("a"), Bytes("1"), 1000}};
  EXPECT_EQ(cache->SetMany(entries), qon::sOk);
  EXPECT_EQ(Count(*cache), 2);
  EXPECT_EQ(Get(*cache, "a"), "1");
  clock.Advance(1000);
  EXPECT_EQ(Get(*cache, "a"), "1!");

  cache = nullptr;
  cache = Open();
  EXPECT_EQ(Get(*cache, "a"), "1!");
  EXPECT_EQ(Get(*cache, "b"), "");
  EXPECT_EQ(Get(*cache, std::string_view("\0", 1)), "-");
  EXPECT_EQ(cache->Delete(Bytes("a")), qon::sOk);
  EXPECT_EQ(cache->Delete(Bytes("a")), qon::eNotFound);
  EXPECT_EQ(Count(*cache), 1);
}

// Nobody can tell how much was over, and it must not last for as long as the clock was ahead.
TEST_F(SqliteCacheTest, ALifeBeginsAnewOnceWhenTheClockWasSetBack) {
  const auto setAhead = [this] { clock.SetTime(fake::StoppedClock::kDefaultTime * 2); };
  ObjectsCacheSettings settings = FileSettings();
  // Tries a file made while the clock was right and one made while it was already ahead. The
  // longer path gives each a file of its own.
  for (const bool isFileOlder : {true, false}) {
    settings.path += u'x';
    if (!isFileOlder) setAhead();
    auto cache = Open(settings);
    setAhead();
    cache->Set(Bytes("key"), Bytes("value"), 30 * kMinute);
    cache->Set(Bytes("unread"), Bytes("value"), 30 * kMinute);
    cache->Set(Bytes("over"), Bytes("value"), 0);
    clock.SetTime(fake::StoppedClock::kDefaultTime);
    // This read notices the setback and keeps the moment from which the 30 minutes count. After 29
    // minutes one is left, and after 31 the life is over.
    EXPECT_EQ(Get(*cache, "key"), "value");
    EXPECT_EQ(Get(*cache, "over"), "value!");
    cache = nullptr;
    cache = Open(settings);
    clock.Advance(29 * kMinute);
    EXPECT_EQ(Get(*cache, "key"), "value");
    clock.Advance(2 * kMinute);
    EXPECT_EQ(Get(*cache, "key"), "value!");
    // Read for the first time now and yet over, because its life began at the kept moment and not
    // at its own first reading.
    EXPECT_EQ(Get(*cache, "unread"), "value!");
  }
}

// Some machines start each day in the year 2000, until somebody sets their clock.
TEST_F(SqliteCacheTest, AClockThatIsBehindForAWhileEndsNoLife) {
  ObjectsCacheSettings settings = FileSettings();
  settings.ageLimit = 30;
  auto cache = Open(settings);
  cache->Set(Bytes("key"), Bytes("value"), 24 * 60 * kMinute);
  for (int day = 0; day < 2; ++day) {
    cache = nullptr;
    clock.SetTime(fake::StoppedClock::kDefaultTime / 2);
    cache = Open(settings);
    EXPECT_EQ(Get(*cache, "key"), "value");
    clock.Advance(20 * kMinute);
    // A file time counts units of 100 nanoseconds, 10,000 to a millisecond, so this is one minute
    // after the start, and most of the life of a day is still left.
    clock.SetTime(fake::StoppedClock::kDefaultTime + kMinute * 10'000);
    clock.Advance(20 * kMinute);
    EXPECT_EQ(Get(*cache, "key"), "value");
  }
}

TEST_F(SqliteCacheTest, TheLongestLifeHasNoEnd) {
  const auto cache = Open();
  cache->Set(Bytes("key"), Bytes("value"), kWithoutEnd);
  clock.SetTime(fake::StoppedClock::kDefaultTime * 2);
  EXPECT_EQ(Get(*cache, "key"), "value");
}

// A transaction that stayed open would make the next one fail, and the file would be replaced.
TEST_F(SqliteCacheTest, LosesNothingWhenAKeyIsAbsent) {
  // A failed transaction ends with a commit when there is no journal and with a rollback when
  // there is one, so both ways are tried.
  for (const bool journal : {false, true}) {
    const auto cache = Open(FileSettings(journal));
    EXPECT_EQ(cache->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
    EXPECT_EQ(cache->Delete(Bytes("absent")), qon::eNotFound);
    EXPECT_EQ(cache->Set(Bytes("b"), Bytes("2"), 1000), qon::sOk);
    EXPECT_EQ(Get(*cache, "a"), "1");
  }
}

TEST_F(SqliteCacheTest, ReplacesWhatIsNoCache) {
  drives.Write(kFile, std::string(5000, 'x'));
  EXPECT_EQ(Open()->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);

  std::string laterFormat = *windows::ReadWholeFile(kFile);
  laterFormat[18] = 3;  // SQLite may only read it
  drives.Write(kFile, laterFormat);
  EXPECT_EQ(Open()->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);

  qon::filesystem::DeleteFile(kFile);
  // A sound database whose Data table has other columns: it can be opened, and only the first
  // query shows that it is no cache.
  sqlite_wrappers::SqliteDb(kFile, nullptr).Exec("create table Data (other integer);");
  const auto cache = Open();
  EXPECT_EQ(Get(*cache, "a"), "-");
  EXPECT_EQ(cache->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
  EXPECT_EQ(Get(*cache, "a"), "1");
}

TEST_F(SqliteCacheTest, IsRefusedWithoutAFileOfItsOwn) {
  const auto resultOf = [this](const ObjectsCacheSettings& settings) {
    try {
      Open(settings);
      return qon::sOk;
    } catch (const qon::CheckResultFailedException& exception) {
      return exception.Result();
    }
  };
  EXPECT_EQ(resultOf({}), qon::eInvalidArgument);
  // This folder belongs to no stranger, so it is left in place and the cache cannot be made.
  drives.MakeFolder(kFile);
  EXPECT_NE(resultOf(FileSettings()), qon::sOk);
  qon::filesystem::RemoveDirectory(kFile);

  const auto first = Open();
  EXPECT_EQ(first->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
  // The first cache holds the file locked. That must not count as damage, or the second would
  // delete the file under it.
  EXPECT_NE(resultOf(FileSettings()), qon::sOk);
  EXPECT_EQ(Get(*first, "a"), "1");
}

TEST_F(SqliteCacheTest, LosesNothingToAFullDisk) {
  for (const bool journal : {false, true}) {
    const auto cache = Open(FileSettings(journal));
    EXPECT_EQ(cache->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
    {
      const fake::FullDisk full;
      EXPECT_NE(cache->Set(Bytes("b"), Bytes("2"), 1000), qon::sOk);
    }
    EXPECT_EQ(Get(*cache, "a"), "1");
    EXPECT_EQ(cache->Set(Bytes("b"), Bytes("2"), 1000), qon::sOk);
  }
}

TEST_F(SqliteCacheTest, LosesNothingToADiskThatFailsForAWhile) {
  const auto cache = Open();
  EXPECT_EQ(cache->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
  Fill(*cache, 0, 20'000);  // more than SQLite keeps in memory
  {
    const fake::UnreadableDisk disk;
    // The read must fail without the file being replaced, or the value could not come back below.
    EXPECT_EQ(Get(*cache, "a"), "-");
  }
  EXPECT_EQ(Get(*cache, "a"), "1");
}

// A killed run may leave a log that the next one writes into the file as soon as it opens it.
TEST_F(SqliteCacheTest, APowerCutCostsNothingThatWasThere) {
  Fill(*Open(), 0, 10'000);
  const std::string file = windows::NativePath(kFile);
  {
    // Imitates a killed run. The log is kept from going into the file, and both are copied while
    // the connection is open, since closing it would merge and remove the log.
    sqlite_wrappers::SqliteDb killed(kFile, nullptr);
    killed.Exec(
        "pragma wal_autocheckpoint=0; "
        "insert into Data select randomblob(8),value,insertionTime,expirationTime from Data;");
    for (const char* side : {"", "-wal"}) std::filesystem::copy(file + side, file + side + ".kept");
  }
  for (const char* side : {"", "-wal"}) std::filesystem::rename(file + side + ".kept", file + side);
  fake::PowerCuts cuts(u"C:\\cache", ::testing::UnitTest::GetInstance()->random_seed());
  {
    const auto cache = Open();
    cuts.Cut();
    // A cut may cost these records, but not the 20,000 from before: 10,000 from the first Fill and
    // as many copies of them.
    Fill(*cache, 10'000, 10'000);
    cuts.Cut();
  }
  cuts.Cut();
  const char* const look = "pragma integrity_check(1); select count(*) >= 20000 from Data";
  EXPECT_EQ(cuts.CountOthers(u"objects.db", look, "ok 1"), 0);
}

TEST_F(SqliteCacheTest, ComesBackWhenThereIsRoomForANewFile) {
  drives.MakeFolder(u"C:\\cache");
  // A database without the Data table, which has to be replaced. While the disk is full no new
  // file can be made, so the cache stays closed until a later call finds room.
  sqlite_wrappers::SqliteDb(kFile, nullptr).Exec("create table Other (number integer);");
  const auto cache = Open();
  {
    const fake::FullDisk full;
    EXPECT_NE(cache->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
    EXPECT_EQ(Get(*cache, "a"), "-");
  }
  EXPECT_EQ(cache->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
  EXPECT_EQ(Get(*cache, "a"), "1");
}

TEST_F(SqliteCacheTest, RemovesTheOldestBeyondItsLimits) {
  ObjectsCacheSettings settings = FileSettings();
  settings.recordsLimit = 12'000;
  settings.ageLimit = 1;
  const auto cache = Open(settings);
  Fill(*cache, 0, 12'000);
  clock.Advance(5 * kMinute);
  EXPECT_EQ(Count(*cache), 12'000);
  // 12,001 records are 1 too many, but a batch is 12,001 / 10 = 1,200, so 10,801 stay.
  Fill(*cache, 12'000, 1);
  clock.Advance(5 * kMinute);
  EXPECT_EQ(Count(*cache), 10'801);  // less a tenth
  clock.Advance(24 * 60 * kMinute);
  EXPECT_EQ(Count(*cache), 0);
}

TEST_F(SqliteCacheTest, AClockThatIsYearsAheadRemovesNothing) {
  ObjectsCacheSettings settings = FileSettings();
  settings.ageLimit = 30;
  auto cache = Open(settings);
  cache->Set(Bytes("key"), Bytes("value"), 1000);
  cache = nullptr;
  clock.SetTime(fake::StoppedClock::kDefaultTime * 2);
  cache = Open(settings);
  clock.Advance(60 * kMinute);
  EXPECT_EQ(Count(*cache), 1);
}

TEST_F(SqliteCacheTest, KeepsAsMuchAsFits) {
  ObjectsCacheSettings settings = FileSettings();
  settings.sizeLimit = 15;
  const auto cache = Open(settings);
  Fill(*cache, 0, 50'000);
  clock.Advance(20 * kMinute);  // twice, as rows take different room
  const std::uint64_t size = sqlite_wrappers::GetDatabaseSize(kFile);
  EXPECT_LE(size, 15 << 20);
  EXPECT_GT(size, 8 << 20);  // less one batch
}

TEST_F(SqliteCacheTest, KeepsTheNewestOfLargeRecords) {
  ObjectsCacheSettings settings = FileSettings();
  settings.sizeLimit = 1;
  // The field left is the least number that must stay. In the last case one value alone is above
  // the limit, and the newest stays all the same.
  const struct {
    std::size_t size;
    int count, left;
  } cases[] = {{4'000, 400, 200}, {300'000, 5, 3}, {2'000'000, 2, 1}};
  for (const auto& [size, count, left] : cases) {
    settings.path += u'x';
    const auto cache = Open(settings);
    const std::string value(size, 'v');
    for (int i = 0; i < count; ++i) cache->Set(Bytes(std::to_string(i)), Bytes(value), 1000);
    clock.Advance(20 * kMinute);
    EXPECT_GE(Count(*cache), left);
    EXPECT_LT(Count(*cache), count);
    EXPECT_EQ(Get(*cache, std::to_string(count - 1)), value + "!");
  }
}

TEST_F(SqliteCacheTest, KeepsWhatFitsInAFileThatNeverShrinks) {
  ObjectsCacheSettings settings = FileSettings();
  settings.sizeLimit = 1;
  Open(settings)->Set(Bytes("first"), Bytes("value"), 1000);
  // VACUUM puts the change of auto_vacuum into effect, and from then on the file keeps its freed
  // pages.
  sqlite_wrappers::SqliteDb(kFile, nullptr)
      .Exec("PRAGMA journal_mode = DELETE; PRAGMA auto_vacuum = NONE; VACUUM;");
  const auto cache = Open(settings);
  const std::string value(4'000, 'v');
  for (int i = 0; i < 400; ++i) cache->Set(Bytes(std::to_string(i)), Bytes(value), 1000);
  // If the limit went by the size of the file, each of these checks would remove more, until
  // hardly a record was left.
  for (int check = 0; check < 20; ++check) clock.Advance(20 * kMinute);
  EXPECT_GE(Count(*cache), 200);
  EXPECT_LT(Count(*cache), 400);
}

// Writes values that tell whether they are whole, and says each number once it is stored.
[[noreturn]] void WriteUntilKilled(qon::IServiceLocator* locator, const std::u16string& path,
                                   bool journal, int report) {
  ObjectsCacheSettings settings = FileSettings(journal);
  settings.path = path;
  const auto cache = qon::MakeObject<SqliteCache>(locator, settings);
  for (std::uint32_t number = 0;; ++number) {
    // Keys repeat after 500 numbers, so values get replaced as well. Number 600 is stored under
    // "100" as 600 * 37 % 3000 = 1,200 letters followed by "600".
    const std::string key = std::to_string(number % 500);
    const std::string value = std::string(number * 37 % 3000, 'v') + std::to_string(number);
    // _exit ends the child without the cleanup and the test report that belong to the parent.
    if (cache->Set(Bytes(key), Bytes(value), 1000) != qon::sOk) _exit(1);
    // Reported only after Set has returned, so whatever number the parent reads must be in the
    // file.
    if (write(report, &number, sizeof number) != sizeof number) _exit(1);
  }
}

// A child process that writes to a cache, with the parent's end of the pipe on which it reports.
// Start comes first and Kill last, and ReadNumber waits for the next report in between.
struct Writer {
  ObjectsCacheSettings settings;
  pid_t process = -1;
  int reports = -1;
  std::uint32_t lastNumber = 0;

  void Start(qon::IServiceLocator* locator) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    process = fork();
    if (process == 0) WriteUntilKilled(locator, settings.path, settings.journal, ends[1]);
    // While a copy of the writing end is open here, reading never meets the end of the pipe, and
    // Kill would wait for ever.
    close(ends[1]);
    reports = ends[0];
  }
  bool ReadNumber() { return read(reports, &lastNumber, sizeof lastNumber) == sizeof lastNumber; }
  void Kill() {
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
    // Takes in what was reported before the death, so that lastNumber is the last value known to
    // be stored. At the end of the pipe it stays unchanged.
    while (ReadNumber()) {
    }
    close(reports);
  }
};

TEST_F(SqliteCacheTest, SurvivesTheDeathOfItsProcess) {
  const int rounds = std::getenv("SLOW_TESTS") ? 500 : 8;
  for (int round = 0; round < rounds; ++round) {
    Writer writers[3];
    for (Writer& writer : writers) {
      writer.settings = FileSettings(round % 2);
      // Each writer has a file of its own, which the later rounds go on using after the kill.
      writer.settings.path += u'0' + (&writer - writers);
      writer.Start(host.Locator());
    }
    for (Writer& writer : writers) {
      // Waits for 1 to 106 numbers, depending on the round, so that the kill comes at different
      // points: round 3 waits for 1 + 3 * 15 = 46.
      for (int left = 1 + round % 8 * 15; left > 0; --left) ASSERT_TRUE(writer.ReadNumber());
    }
    for (Writer& writer : writers) writer.Kill();

    host.tracer->Clear();
    for (const Writer& writer : writers) {
      const auto cache = Open(writer.settings);
      const std::uint32_t number = writer.lastNumber;
      // A value that was stored but not yet reported has the next key, so it cannot have replaced
      // this one.
      EXPECT_EQ(Get(*cache, std::to_string(number % 500)),
                std::string(number * 37 % 3000, 'v') + std::to_string(number));
    }
    EXPECT_THAT(host.tracer->Text(), Not(HasSubstr("repair")));
  }
}

}  // namespace
}  // namespace bl
