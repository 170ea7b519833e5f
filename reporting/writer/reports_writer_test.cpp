/*
 * Drives a ReportsWriter with the signals of a TestCore and checks the outcome in the database
 * file itself, which is queried through other connections than the writer's. Most tests follow one
 * path: Start(), Publish(), then Flush(), which moves the stopped clock on until a marker event of
 * its own is in the file, and at last Read(). The writer works on its own thread, so the tests
 * wait for traces, notifications or rows, not for real time. Tests of a restart make a second
 * TestCore and writer over the same file. The last one forks a process that writes and kills it.
 */
#include "reporting/writer/reports_writer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sqlite3.h>

#include <sys/wait.h>
#include <unistd.h>

#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <future>

#include "platform/tessel/records/product_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/testing/unreadable_disk.h"
#include "platform/windows/last_error.h"
#include "platform/windows/path.h"
#include "qon/filesystem.h"
#include "reporting/model/records/antispam.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/parental_control.h"
#include "reporting/model/records/protection_statistics.h"
#include "reporting/model/records/pupware.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::reporting {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

constexpr const char16_t* kPath =
    u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Report\\Database\\reports.db";

// Not only for queries: tests also change the file with it behind the writer's back, such as
// dropping a table or adding old rows.
std::string Read(const std::string& sql) { return fake::QueryDatabase(kPath, sql); }

// Counts what the writer tells its subscribers, from whatever thread the calls come, and lets a
// test wait for the number of statistics notifications.
class Listener final : public qon::Object<IReportsWriterEventsSink> {
 public:
  explicit Listener(std::function<void()> onReports = {}) : m_onReports(std::move(onReports)) {}

  // The callback runs before the count and without m_lock. A callback that blocks therefore keeps
  // nobody from the counters.
  result_t OnReportsChanged() override {
    if (m_onReports) m_onReports();
    return Count(reports);
  }
  result_t OnStatisticsChanged() override { return Count(statistics); }

  // Lets the writer's second pass until it has told of what it wrote.
  void AwaitStatistics(fake::StoppedClock& clock, int count) {
    std::unique_lock lock(m_lock);
    // Each round gives the writer one more second of the faked clock and then up to 20 ms of real
    // time, as its thread still needs that to run. The lock is released while the clock advances,
    // so that a notification which comes meanwhile can be counted.
    while (statistics < count) {
      lock.unlock();
      clock.Advance(1000);
      lock.lock();
      m_changed.wait_for(lock, std::chrono::milliseconds(20), [&] { return statistics >= count; });
    }
  }

  int CountStatistics() { return qon::CopyUnder(m_lock, statistics); }

  int reports = 0;
  int statistics = 0;

 private:
  // The new value is set under the lock that AwaitStatistics() waits with, so a change between its
  // check and its wait can't be missed.
  result_t Count(int& events) {
    std::scoped_lock lock(m_lock);
    ++events;
    m_changed.notify_all();
    return qon::sOk;
  }

  const std::function<void()> m_onReports;
  std::mutex m_lock;
  std::condition_variable m_changed;
};

// Holds one running product in a faked environment, with a listener that is subscribed for the
// whole test. Each Flush() adds a row to TaskEvent, which the expected numbers of rows include.
class ReportsWriterThreadsTest : public testing::Test {
 protected:
  ReportsWriterThreadsTest() { writer->Subscribe(listener.Get()); }
  ~ReportsWriterThreadsTest() override { writer->Unsubscribe(listener.Get()); }

  void Start() {
    core.Signals().OnStartup(false);
    AwaitTrace("Reports started");  // a reader could keep the writer from its first try
  }
  result_t Publish(qon::RecordRef event) { return writer->Publish(task, event); }
  // Returns when all that is published so far is written, or lost.
  void Flush() {
    clock.Advance(1);  // the last event is known by its time
    // The clock stands still unless a test moves it, so the step of one before gives the marker
    // event a time that no event published earlier has.
    const std::string last = "select count(*) from TaskEvent where timestamp=" +
                             std::to_string(qon::GetCurrentUtcTime());
    // Taken before the marker is published. Otherwise its notification could already be in the
    // count, and the loop would wait for one more that need not come.
    int told = listener->CountStatistics();
    Publish(FirewallStartupActivityNotControlledEvent());
    do {  // what is told first may be about earlier ones
      listener->AwaitStatistics(clock, ++told);
    } while (Read(last) != "1");
  }
  void AwaitTrace(const char* text) { AwaitTrace(text, core); }
  // Searches the whole trace so far, so a text that was already traced earlier in the test ends
  // the wait at once. The core is a parameter because some tests run a second product.
  static void AwaitTrace(const char* text, TestCore& core) {
    while (core.tracer->Text().find(text) == std::string::npos) std::this_thread::yield();
  }
  // Lets the writer finish what it does besides.
  void AwaitResult(const std::string& sql, const std::string& result) {
    // Who reads may be in the writer's way, which tries again after a second then.
    while (Read(sql) != result) clock.Advance(1);
  }
  // As another program does, once the writer lets it.
  static std::unique_ptr<sqlite_wrappers::SqliteDb> LockFile() {
    auto owner = std::make_unique<sqlite_wrappers::SqliteDb>(kPath, nullptr);
    // The writer may be in a transaction just now. This lets the next statement wait for its end
    // instead of failing.
    owner->WaitForLocks(60'000);
    // Takes the only write lock of the file, though nothing is changed. It is held until the
    // returned connection is destroyed, so the caller decides with its lifetime how long the
    // writer is kept out.
    owner->Exec("begin immediate");
    return owner;
  }
  static NetworkAttackEvent Attack(std::u16string description) {
    NetworkAttackEvent attack;
    attack.attackDescription = std::move(description);
    return attack;
  }

  const ReportTaskInfo task{u"Name$1", u"type", 7};
  fake::Machine machine;
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  // The last member, so it is destroyed first, while the listener, the core and the faked clock
  // and drive still exist.
  const qon::objptr_t<ReportsWriter> writer = MakeLogic<ReportsWriter>(core.Environment());
};

TEST_F(ReportsWriterThreadsTest, WritesWhatIsPublishedBeforeAndAfterTheStart) {
  EXPECT_EQ(Publish(Attack(u"early")), qon::sOk);
  Start();
  EXPECT_EQ(Publish(Attack(u"late")), qon::sOk);
  OnDemandScanStatistics scanned;
  scanned.threats = 3;
  Publish(scanned);
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "early late");
  EXPECT_EQ(Read("select threats from ProtectionStatistics"), "3");
  // A single call is expected for all the rows that were written, not one for each event.
  EXPECT_EQ(listener->reports, 1);
  std::uint64_t size = 0;
  writer->GetDatabaseSize(size);
  EXPECT_GT(size, 100'000u);
}

TEST_F(ReportsWriterThreadsTest, ManyReportsAreWrittenAtOnce) {
  Start();
  std::vector<std::thread> publishers;
  for (int i = 0; i < 4; ++i) {
    publishers.emplace_back([this] {
      // 4 threads with 300 events each make 1200, enough to pass the 1001 at which the writing is
      // forced. The 199 that may be left over have no reason to be written while the clock stands,
      // so the loop below waits for more than 1000 rows and not for all.
      for (int j = 0; j < 300; ++j) Publish(Attack(u""));
    });
  }
  for (auto& publisher : publishers) publisher.join();
  // The clock stands still: only their number makes the writer begin.
  while (std::stoi(Read("select count(*) from NetworkAttackEvent")) <= 1'000) {
  }
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Force writing of reports, queue size is 1001"));
}

TEST_F(ReportsWriterThreadsTest, ABacklogHasALimitAndIsWrittenInPieces) {
  // Leaves only the message about the full queue in the trace, so that the whole text can be
  // compared below.
  core.tracer->SetLevel(300);
  core.tracer->Clear();
  const FirewallStartupActivityNotControlledEvent event;
  int taken = 0;
  while (Publish(event) == qon::sOk) ++taken;
  // Nothing is taken out of the queue before the start, so this is its exact limit.
  EXPECT_EQ(taken, 200'000);
  EXPECT_EQ(Publish(event), qon::eInsufficientResources);
  // Two events have been refused by now, the one that ended the loop and the one above, but the
  // message is there once.
  EXPECT_EQ(core.tracer->Text(),
            "300 bl\t[ReportsWriter]\tToo many reports are queued, new ones are lost\n");

  core.Signals().OnStartup(false);
  // 200,000 events in 20 pieces are 10,000 for each transaction.
  listener->AwaitStatistics(clock, 20);  // once for each piece
  EXPECT_EQ(Read("select count(*) from TaskEvent"), "200000");
  EXPECT_EQ(Publish(event), qon::sOk);
}

// While the file is locked they would fill the memory.
TEST_F(ReportsWriterThreadsTest, LongTextsFillTheQueueSooner) {
  // 1 << 20 are 1,048,576 characters for each event. The loop ends at 200 in any case, so that a
  // queue without such a limit fails the test instead of filling the memory.
  const NetworkAttackEvent attack = Attack(std::u16string(1 << 20, u'x'));
  int taken = 0;
  while (taken < 200 && Publish(attack) == qon::sOk) ++taken;
  EXPECT_EQ(taken, 160);
}

TEST_F(ReportsWriterThreadsTest, ARefusedEventTakesNoOtherWithIt) {
  Start();
  // Makes the database refuse the second of two equal descriptions, while the writer knows nothing
  // of the index.
  Read("create unique index Once on NetworkAttackEvent(attackDescription)");
  Publish(Attack(u"first"));
  Publish(Attack(u"first"));
  Publish(Attack(u"second"));
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "first second");
  // The rows of "first", "second" and the marker of Flush(). The refused event leaves no row here
  // either, though only its row in the other table broke the rule.
  EXPECT_EQ(Read("select count(*) from TaskEvent"), "3");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("UNIQUE constraint failed"));
}

TEST_F(ReportsWriterThreadsTest, RefusesBadEventsAtOnce) {
  Start();
  NetworkAttackEvent attack;
  attack.reaction = static_cast<NetworkAttackBlockerReaction>(99);
  EXPECT_LT(Publish(attack), 0);
  EXPECT_LT(Publish({}), 0);
  EXPECT_LT(Publish(AdvertisingBlockedEvent()), 0);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Publish error: "));
  Flush();
  // Only the marker of Flush() is there, so none of the three refused events has left a part of
  // itself.
  EXPECT_EQ(Read("select count(*) from TaskEvent"), "1");
}

TEST_F(ReportsWriterThreadsTest, APredicateKeepsRowsBackButNoCounts) {
  Start();
  // Refuses network attacks only. It has to let the marker of Flush() pass, or Flush() would never
  // return.
  const auto connection = writer->ConnectShouldWriteReport(
      [](const ReportTaskInfo&, qon::RecordRef event) { return !event.As<NetworkAttackEvent>(); });
  Publish(Attack(u"unwanted"));
  NetworkAttackStatistics blocked;
  blocked.blocked = 5;
  Publish(blocked);
  Flush();
  connection.disconnect();
  Publish(Attack(u"wanted"));
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "wanted");
  EXPECT_EQ(Read("select networkAttackBlocked from ProtectionStatistics"), "5");
}

// Mails "a" and "d" are reported as spam and later trained as harmless, so their reports vanish.
// "b" only needs training and "c" was trained as spam, so both keep their two reports.
TEST_F(ReportsWriterThreadsTest, MailThatWasTrainedAsHarmlessLeavesNoReport) {
  using enum AntispamAlgorithmEnum;
  using enum AntispamMessageCategoryEnum;
  Start();
  const auto publish = [&](AntispamMessageCategoryEnum category, AntispamAlgorithmEnum algorithm,
                           const char16_t* messageId) {
    AntispamMessageProcessedEvent message;
    message.category = category;
    message.algorithm = algorithm;
    message.messageId = messageId;
    message.processId = 4;
    EXPECT_EQ(Publish(message), qon::sOk);
  };
  publish(Spam, GSG, u"a");
  publish(Spam, GSG, u"b");
  publish(Spam, GSG, u"c");
  publish(NotSpam, HasBeenTrained, u"a");
  publish(NotSpam, NeedTraining, u"b");
  publish(Spam, HasBeenTrained, u"c");
  publish(NotSpam, HasBeenTrained, u"");
  // Nor does a predicate keep the old reports.
  publish(Spam, GSG, u"d");
  // Refuses everything, the marker of Flush() as well. That is why the test waits for a number of
  // rows instead.
  writer->ConnectShouldWriteReport([](const ReportTaskInfo&, qon::RecordRef) { return false; });
  publish(NotSpam, Training, u"d");
  while (Read("select count(*) from TaskEvent") != "5") clock.Advance(1000);
  EXPECT_EQ(Read("select messageId from AntispamMessageProcessedEvent order by 1"), "b b c c");
}

// A program could hide its own detection otherwise.
TEST_F(ReportsWriterThreadsTest, LosesNothingToALockedFile) {
  Start();
  core.tracer->SetLevel(300);
  int taken = 0;
  {
    const auto owner = LockFile();
    // 1001 events make the writer begin without any step of the clock, so it meets the locked file
    // while the test still holds it.
    for (int i = 0; i < 1'001; ++i) taken += Publish(Attack(u"")) == qon::sOk;
    AwaitTrace("Cannot write to reports");
    while (Publish(Attack(u"")) == qon::sOk) ++taken;
    // The queue takes no more than in the test of the backlog, even though the writer has already
    // tried to write a part of it.
    EXPECT_LE(taken, 200'000);
  }
  // Nothing new comes.
  const std::string all = std::to_string(taken);
  while (Read("select count(*) from NetworkAttackEvent") != all) clock.Advance(1000);
}

TEST_F(ReportsWriterThreadsTest, ReportsCanBeReadWhileSomebodyWrites) {
  Start();
  // Holds the write lock only. The reader below can be opened and used all the same.
  const auto owner = LockFile();
  std::shared_ptr<sqlite_wrappers::SqliteDb> reader;
  ASSERT_EQ(writer->OpenExternalConnection(reader), qon::sOk);
  EXPECT_EQ(reader->Prepare("select count(*) from TaskEvent").Step().GetInt64(0), 0);
}

TEST_F(ReportsWriterThreadsTest, TheStopWaitsForALockedFile) {
  Start();
  Publish(Attack(u"first"));
  Flush();
  auto owner = LockFile();
  Publish(Attack(u"second"));
  // OnStop() blocks this thread until the writer is done, so another one has to release the file.
  // It does so only after the stop has begun, which makes the writer meet the lock during the
  // stop.
  std::thread program([&] {
    AwaitTrace("Stopping reports");
    owner.reset();
  });
  core.Signals().OnStop();
  program.join();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "first second");
}

TEST_F(ReportsWriterThreadsTest, WritesIntoANewFileWhatADamagedOneRefuses) {
  Start();
  Publish(Attack(u"old"));
  Flush();
  // The writer's next insert fails for want of the table. "old" is gone with the damaged file, so
  // only "new" is expected.
  Read("drop table NetworkAttackEvent");
  Publish(Attack(u"new"));
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "new");
}

TEST_F(ReportsWriterThreadsTest, WritesNothingIntoAFileThatIsGone) {
  Start();
  Publish(Attack(u"old"));
  Flush();
  // An open file that is deleted on Linux can still be written, but nobody finds it by its path
  // any more. Read() opens the path, so it sees "new" only if the writer has made a new file
  // there.
  qon::filesystem::DeleteFile(kPath);
  Publish(Attack(u"new"));
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "new");
}

// Programs that clean up take it for a leftover. Nobody could read any report then.
TEST_F(ReportsWriterThreadsTest, ALogThatSomebodyDeletesCostsNoReports) {
  Start();
  Publish(Attack(u"old"));
  Flush();
  std::string reports = "old";
  for (const bool isReadMeanwhile : {false, true}) {
    qon::filesystem::DeleteFile(kPath + std::u16string(u"-wal"));
    // In the second round another connection opens the file after its log has gone and before the
    // writer comes back to it, so the writer may find a log there that isn't its own.
    if (isReadMeanwhile) Read("select * from TaskEvent");
    Publish(Attack(u"new"));
    Flush();
    EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), reports += " new");
  }
}

// Another program may keep the file for long, and an upgrade takes minutes.
TEST_F(ReportsWriterThreadsTest, NobodyWaitsForAFileThatCannotBeOpened) {
  // The writer hasn't started yet and so hasn't made the folder in which the owner below creates
  // the file.
  drives.MakeFolder(u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Report\\Database");
  {
    sqlite_wrappers::SqliteDb owner(kPath, nullptr);
    // This locking mode keeps out readers too, unlike LockFile(), so the writer can't even open
    // the file.
    owner.Exec("pragma locking_mode=EXCLUSIVE; begin exclusive;");
    // Signalled directly, as Start() also waits for the trace of a start that has succeeded.
    core.Signals().OnStartup(false);
    AwaitTrace("Cannot open reports now");
    tessel::cProductSettings settings, changed;
    changed.ReportsDays = settings.ReportsDays + 1;
    core.Signals().OnSettingsChanged(settings, changed);
    std::shared_ptr<sqlite_wrappers::SqliteDb> reader;
    EXPECT_LT(writer->OpenExternalConnection(reader), 0);
    EXPECT_LT(writer->ClearReports(), 0);
    // Taken although nothing can be written now. It stays in the queue until the owner is gone and
    // Flush() lets the writer try again.
    EXPECT_EQ(Publish(Attack(u"waits")), qon::sOk);
  }
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "waits");
}

TEST_F(ReportsWriterThreadsTest, LivesOnWithAFullDisk) {
  Start();
  Publish(Attack(u"first"));
  Flush();
  {
    const fake::FullDisk disk;
    NetworkAttackStatistics blocked;
    // The count is in a transaction that fails and is tried again. The 5 at the end shows that it
    // is neither lost nor added twice.
    blocked.blocked = 5;
    Publish(blocked);
    for (int i = 0; i < 1'001; ++i) Publish(Attack(u"second"));
    AwaitTrace("Cannot write to reports");
  }
  Flush();
  // The first one and the 1001 that waited for the disk.
  EXPECT_EQ(Read("select count(*) from NetworkAttackEvent"), "1002");
  EXPECT_EQ(Read("select networkAttackBlocked from ProtectionStatistics"), "5");
}

TEST_F(ReportsWriterThreadsTest, OnlyADiskThatFailsForLongCostsTheReports) {
  Start();
  Publish(Attack(u"first"));
  Flush();
  // Nobody keeps in memory what others may have changed.
  const auto change = [] { Read("update Version set productVersion=productVersion||'x'"); };
  // Steps the clock as well, unlike AwaitTrace(), because the writer only tries again as time goes
  // by.
  const auto await = [&](const char* text) {
    while (core.tracer->Text().find(text) == std::string::npos) {
      clock.Advance(1'000);
      std::this_thread::yield();
    }
  };
  change();
  {
    const fake::UnreadableDisk disk;
    Publish(Attack(u"second"));
    await("Cannot write to reports");
  }
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "first second");
  change();
  {
    const fake::UnreadableDisk disk;
    Publish(Attack(u"third"));
    // The first fault ended with the first failed try, and the reports survived. This one lasts
    // until the writer gives the file up, so "first" and "second" are gone, but "third" was still
    // queued and goes into the new file.
    await("Database file removed");
  }
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "third");
}

// That is why the user clears his reports.
TEST_F(ReportsWriterThreadsTest, WhatAFullDiskHasKeptBackIsClearedToo) {
  Start();
  {
    const fake::FullDisk disk;
    for (int i = 0; i < 1'001; ++i) Publish(Attack(u"old"));
    // Now the writer has tried and failed, so clearing has to drop events that wait for another
    // try, not just rows in the file.
    AwaitTrace("Cannot write to reports");
    EXPECT_EQ(writer->ClearReports(), qon::sOk);
  }
  Publish(Attack(u"new"));
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "new");
}

// Whatever floods the reports must not fill the disk.
TEST_F(ReportsWriterThreadsTest, AFloodKeepsToTheLimitOfSize) {
  core.tracer->SetLevel(0);
  tessel::cProductSettings settings;
  settings.LimitReportsSize = 1;
  settings.ReportsMegabytes = 4;
  core.Signals().OnSettingsApplied(settings);
  // A refused event doesn't count and is tried again, so exactly the given number gets into the
  // queue, however long the writer takes to make room.
  const auto publish = [&](int events) {
    const NetworkAttackEvent attack = Attack(std::u16string(200, u'x'));
    while (events > 0) events -= Publish(attack) == qon::sOk;
  };
  const auto megabytes = [&] {
    std::uint64_t size = 0;
    writer->GetDatabaseSize(size);
    return size >> 20;
  };
  // Just as many as the queue holds before the start. With one more the loop would never end, as
  // nothing empties the queue yet.
  publish(200'000);
  core.Signals().OnStartup(false);
  std::uint64_t most = 0;
  for (int i = 0; i < 16; ++i) {
    publish(10'000);
    most = std::max(most, megabytes());
  }
  // The limit of 4 may be passed for a while between two cleanings, but not by much. The size is
  // rounded down, so this means less than 20 MiB.
  EXPECT_LT(most, 20u);
}

// A disk that takes nothing when the product starts costs neither the stored reports nor later
// ones.
TEST_F(ReportsWriterThreadsTest, ReportsAgainOnceTheFileCanBeOpened) {
  Start();
  Publish(Attack(u"first"));
  Flush();
  core.Signals().OnStop();
  // The notifications of the first writer must have arrived before the count is taken below, or
  // they would be mistaken for those of the next one.
  core.WaitForTasks();

  TestCore next;
  // The fixture's Publish() and Flush() still go to the stopped writer, so this one is used
  // directly.
  const auto nextWriter = MakeLogic<ReportsWriter>(next.Environment());
  nextWriter->Subscribe(listener.Get());
  {
    const fake::FullDisk disk;
    next.Signals().OnStartup(false);
    AwaitTrace("Cannot open reports now", next);
  }
  const int written = listener->statistics;
  nextWriter->Publish(task, Attack(u"second"));
  listener->AwaitStatistics(clock, written + 1);
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "first second");
  nextWriter->Unsubscribe(listener.Get());
}

// A page that only readers use would stay damaged for long, and the user couldn't read his reports.
class DamagedReportsThreadsTest : public ReportsWriterThreadsTest {
 protected:
  void WriteReports() {
    Start();
    for (int i = 0; i < 1'000; ++i) Publish(Attack(u"old"));
    Flush();
  }
  static void DamagePage(int page) {
    std::fstream file(windows::NativePath(kPath));
    // Pages count from 1, so page 3 begins at byte 8192. A file stream opened for reading and
    // writing doesn't truncate, so the other pages stay as they are.
    file.seekp((page - 1) * 4096);
    file << std::string(4096, 'x');
  }
  // Starts the product, and returns when it has looked at the file.
  void LiveWithDamage() {
    TestCore next;
    const auto nextWriter = MakeLogic<ReportsWriter>(next.Environment());
    next.Signals().OnStartup(false);
    while (next.tracer->Text().find("Checked reports") == std::string::npos &&
           next.tracer->Text().find("Database file removed") == std::string::npos) {
      // The check runs some time after the start, so the clock goes on in steps of a minute until
      // the file was either looked at or removed.
      clock.Advance(60'000);
    }
    next.WaitForTasks();
    next.Signals().OnStop();
  }
};

TEST_F(DamagedReportsThreadsTest, AreFoundWhateverPageItIs) {
  const int pagesToTry = std::getenv("SLOW_TESTS") ? 60 : 4;
  WriteReports();
  const std::string native = windows::NativePath(kPath);
  const auto copy = [&](const std::string& from, const std::string& to) {
    for (const char* side : {"", "-wal"}) {
      // The log is removed even if the source has none. One left from the round before would
      // otherwise be applied to the fresh copy.
      std::filesystem::remove(to + side);
      if (std::filesystem::exists(from + side)) std::filesystem::copy(from + side, to + side);
    }
  };
  // Copied while the writer runs, as a kill would leave the files: with a log whose pages may not
  // be in the main file yet.
  copy(native, native + ".killed");
  core.Signals().OnStop();
  copy(native, native + ".stopped");
  const int pages = std::stoi(fake::DatabaseUser(kPath).Query("pragma page_count"));

  for (const char* state : {".killed", ".stopped"}) {
    for (const bool isRead : {false, true}) {
      for (int i = 0; i < pagesToTry; ++i) {
        // Spreads the tries evenly from the first page to the last. With 100 pages and 4 tries
        // these are 1, 34, 67 and 100.
        const int page = 1 + i * (pages - 1) / (pagesToTry - 1);
        copy(native + state, native);
        DamagePage(page);
        const fake::DatabaseUser reader(kPath);
        if (isRead) reader.Query("select * from TaskEvent");
        LiveWithDamage();
        EXPECT_EQ(reader.Query("pragma integrity_check"), "ok")
            << state << " " << isRead << " " << page;
      }
    }
  }
}

TEST_F(ReportsWriterThreadsTest, ReportsWaitForAFolder) {
  machine->fileErrors[u"C:\\ProgramData"] = 5;
  core.Signals().OnStartup(false);
  EXPECT_EQ(Publish(Attack(u"first")), qon::sOk);
  AwaitTrace("Cannot create folder for reports");
  machine->fileErrors.clear();
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "first");
}

TEST_F(ReportsWriterThreadsTest, StopWritesAllThatWasTakenAndEndsTheReporting) {
  Start();
  Publish(Attack(u"last"));
  NetworkAttackStatistics blocked;
  blocked.blocked = 5;
  Publish(blocked);
  // Neither Flush() nor a step of the clock comes before, so it is the stop alone that writes the
  // event and the count.
  core.Signals().OnStop();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "last");
  EXPECT_EQ(Read("select networkAttackBlocked from ProtectionStatistics"), "5");
  EXPECT_EQ(Publish(Attack(u"")), qon::eCancelled);
  EXPECT_EQ(writer->ClearReports(), qon::eCancelled);
  // Notifications may arrive after OnStop() has returned, so the number is read only when they are
  // through.
  core.WaitForTasks();
  EXPECT_EQ(listener->reports, 1);
}

TEST_F(ReportsWriterThreadsTest, AReaderThatHangsDoesNotHoldUpTheWriting) {
  std::promise<void> goesOn;
  const auto hanging = qon::MakeObject<Listener>([&] { goesOn.get_future().wait(); });
  writer->Subscribe(hanging.Get());
  Start();
  Publish(Attack(u"first"));
  Flush();
  Publish(Attack(u"second"));
  core.Signals().OnStop();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "first second");
  // Has to come before the callback is released: get_future() throws when it is called a second
  // time, so this listener must not be told again.
  writer->Unsubscribe(hanging.Get());
  goesOn.set_value();
  core.WaitForTasks();
}

// Does something when a row is written.
class RowWatcher final : public qon::Object<qon::ITracer> {
 public:
  RowWatcher(qon::objptr_t<qon::ITracer> tracer, std::string row, std::function<void()> action)
      : m_tracer(std::move(tracer)), m_row(std::move(row)), m_action(std::move(action)) {}

  result_t GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) override {
    return m_tracer->GetRecordMemory(level, buffer, size);
  }
  void Commit(char* buffer, std::uint32_t length) override {
    // Looked at first, since the buffer belongs to the other tracer and goes back to it with
    // Commit().
    const bool isRow = std::string_view(buffer, length).find(m_row) != std::string_view::npos;
    m_tracer->Commit(buffer, length);
    if (isRow) m_action();
  }

 private:
  const qon::objptr_t<qon::ITracer> m_tracer;
  const std::string m_row;
  const std::function<void()> m_action;
};

TEST(ReportsWriterThreads, StopDoesNotWaitLongForASlowDisk) {
  const fake::Machine machine;
  const fake::DriveRoot drives;
  fake::StoppedClock clock;
  TestCore core;
  qon::objptr_t<ReportsWriter> writer;
  // Holds the writer at the row 5000 until Publish() answers that the stop has begun. The empty
  // event is refused before that too, but with another error. Then the clock passes the time that
  // the stop allows. The lambda refers to the variable above, which is set only after the watcher
  // is registered.
  core.Register<qon::ITracer>(qon::MakeObject<RowWatcher>(core.tracer, "values (5000)", [&] {
    while (writer->Publish({}, {}) != qon::eCancelled) {
    }
    clock.Advance(5'000);
  }));
  writer = MakeLogic<ReportsWriter>(core.Environment());
  for (int i = 0; i < 10'001; ++i) writer->Publish({}, FirewallStartupActivityNotControlledEvent());
  core.Signals().OnStartup(false);
  core.Signals().OnStop();
  // The transaction that was running is completed with its 10,000 rows. The 10,001st event would
  // need another one, which isn't begun once the time is over.
  EXPECT_EQ(Read("select count(*) from TaskEvent"), "10000");
}

TEST(ReportsWriterThreads, StopTriesNoLongerThanItMayToOpenTheFile) {
  const fake::Machine machine;
  fake::DriveRoot drives;
  machine->fileErrors[std::u16string(qon::filesystem::GetParentPath(kPath))] =
      windows::ERROR_ACCESS_DENIED;
  fake::StoppedClock clock;
  TestCore core;
  qon::objptr_t<ReportsWriter> writer;
  int tries = 0;
  core.Register<qon::ITracer>(
      qon::MakeObject<RowWatcher>(core.tracer, "Cannot open reports now", [&] {
        ++tries;
        while (writer->Publish({}, {}) != qon::eCancelled) {
        }
        clock.Advance(5'000);
      }));
  writer = MakeLogic<ReportsWriter>(core.Environment());
  core.Signals().OnStartup(false);
  core.Signals().OnStop();
  // The clock moves past the limit within the first try, so a second one would mean that the stop
  // goes on for longer than it may.
  EXPECT_EQ(tries, 1);
}

TEST_F(ReportsWriterThreadsTest, ClearsReportsBesideAReader) {
  Start();
  Publish(Attack(u"old"));
  Flush();
  ParentalControlWebSiteEvent visit;  // counted, but not yet written
  visit.domain = u"secret.com";
  Publish(visit);
  std::shared_ptr<sqlite_wrappers::SqliteDb> reader;
  ASSERT_EQ(writer->OpenExternalConnection(reader), qon::sOk);
  EXPECT_EQ(writer->ClearReports(), qon::sOk);
  core.WaitForTasks();
  // One for the first writing and one for the clearing.
  EXPECT_EQ(listener->reports, 2);
  // The connection was opened before the clearing and still works, so readers need not open the
  // file again.
  EXPECT_EQ(reader->Prepare("select count(*) from TaskEvent").Step().GetInt64(0), 0);
  Publish(Attack(u"new"));
  Flush();
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "new");
  EXPECT_EQ(Read("select count(*) from ParentalControlWebSiteStatistics"), "0");
}

TEST_F(ReportsWriterThreadsTest, LimitsFollowTheSettingsAndTheClock) {
  tessel::cProductSettings settings, changed;
  settings.ReportsDays = 10;
  changed.ReportsDays = 2;
  changed.EnableSelfProtection = 0;
  core.Signals().OnSettingsApplied(settings);
  Start();
  const auto addOld = [&](int days) {
    // The factor is a day in units of 100 ns: 86,400 seconds times 10,000,000.
    Read("insert into TaskEvent values (NULL, 1, 2, " +
         std::to_string(qon::GetCurrentUtcTime() - days * 864'000'000'000) + ")");
  };
  addOld(11);
  addOld(9);
  Flush();
  clock.Advance(5 * 60 * 1000);
  // With a limit of 10 days the row of 11 days goes, and those of 9 days and of Flush() stay. The
  // limit of 2 days then removes the one of 9 days.
  AwaitResult("select count(*) from TaskEvent", "2");
  core.calls->Take();
  core.Signals().OnSettingsChanged(settings, changed);
  AwaitResult("select count(*) from TaskEvent", "1");
  EXPECT_EQ(core.calls->Take().size(), 2u);  // the protection of two files
  addOld(1);
  // Sets the time without letting the timers run through it. The added row is now 3 days old and
  // the marker a little over 2, so both are past the limit at the next cleaning.
  clock.SetTime(qon::GetCurrentUtcTime() + 2 * 864'000'000'000);  // timers sleep with a laptop
  clock.Advance(15 * 60 * 1000);
  AwaitResult("select count(*) from TaskEvent", "0");
}

TEST_F(ReportsWriterThreadsTest, ALowerLimitOfSizeHoldsAtOnce) {
  tessel::cProductSettings settings, changed;
  changed.LimitReportsSize = 1;
  changed.ReportsMegabytes = 4;
  Start();
  Read(
      "with recursive Event(n) as (select 1 union all select n+1 from Event where n<300000) "
      "insert into TaskEvent select n, 1, 2, " +
      std::to_string(qon::GetCurrentUtcTime()) + " from Event");
  core.Signals().OnSettingsChanged(settings, changed);
  // In SQLite << binds more tightly than <=, so the size is compared with 4,194,304 bytes. The
  // wait moves the clock by only one unit for each try, so the change of the settings must be
  // enough, without the regular cleaning.
  AwaitResult("select page_count * page_size <= 4 << 20 from pragma_page_count, pragma_page_size",
              "1");
}

// Malware may set the clock.
TEST_F(ReportsWriterThreadsTest, AClockThatIsYearsAheadRemovesNoReports) {
  tessel::cProductSettings settings;
  settings.ReportsDays = 30;
  core.Signals().OnSettingsApplied(settings);
  Start();
  Publish(Attack(u"new"));
  Flush();
  clock.SetTime(fake::StoppedClock::kDefaultTime * 2);
  // More than the 256 jobs after which the limits are applied, so the writer cleans while the
  // clock is wrong. The restart below does so again, five minutes after its start.
  for (int i = 0; i < 300; ++i) Publish(Attack(u""));
  Flush();
  core.Signals().OnStop();

  TestCore next;
  const auto nextWriter = MakeLogic<ReportsWriter>(next.Environment());
  next.Signals().OnSettingsApplied(settings);
  next.Signals().OnStartup(false);
  clock.Advance(5 * 60 * 1000);
  next.Signals().OnStop();
  EXPECT_EQ(Read("select count(*) from NetworkAttackEvent where attackDescription='new'"), "1");
}

TEST_F(ReportsWriterThreadsTest, ALimitOfZeroIsNone) {
  tessel::cProductSettings settings;
  settings.LimitReportsSize = settings.LimitReportsTime = 1;
  settings.ReportsMegabytes = settings.ReportsDays = 0;
  core.Signals().OnSettingsApplied(settings);
  Start();
  Publish(Attack(u"kept"));
  Flush();
  // By now the limits were applied for the first time. Taken literally, zero days would have
  // removed the report.
  clock.Advance(5 * 60 * 1000);
  EXPECT_EQ(Read("select attackDescription from NetworkAttackEvent"), "kept");
}

TEST_F(ReportsWriterThreadsTest, LimitsHoldWithEach256Jobs) {
  tessel::cProductSettings settings;
  settings.ReportsDays = 1;
  core.Signals().OnSettingsApplied(settings);
  Start();
  Read("insert into TaskEvent values (NULL, 1, 2, 0)");
  const auto countOld = [] { return Read("select count(*) from TaskEvent where timestamp=0"); };
  // 253 events and the markers of two Flush() calls are 255 jobs, so the old row is still there.
  // The marker of the third is the 256th and brings the cleaning, long before any timer does.
  for (int i = 0; i < 253; ++i) Publish(Attack(u""));
  Flush();
  Flush();  // the writer is done with the first
  EXPECT_EQ(countOld(), "1");
  Flush();
  AwaitResult("select count(*) from TaskEvent where timestamp=0", "0");
}

// A number. A log that a kill leaves with nothing but its head keeps users out, until somebody
// opens the file who may write.
std::string ReadAsUser(const std::string& sql) {
  const std::string found = fake::QueryDatabaseAsUser(kPath, sql);
  // An error text or an empty answer doesn't begin with a digit, and then the query is repeated by
  // one who may write.
  return std::isdigit(found.c_str()[0]) ? found : Read(sql);
}

// Says the number of the last report each time that some were written.
[[noreturn]] void WriteUntilKilled(int told) {
  TestCore core;
  core.tracer->SetLevel(0);
  tessel::cProductSettings settings;
  settings.LimitReportsSize = 1;
  settings.ReportsMegabytes = 3;
  const auto writer = MakeLogic<ReportsWriter>(core.Environment(),
                                               MakeLogic<PersistentStorage>(core.Environment()));
  core.Signals().OnSettingsApplied(settings);
  const std::string readLast = "select max(id) from TaskEvent";
  const int before = std::atoi(ReadAsUser(readLast).c_str());
  std::atomic<int> last{before};
  std::optional<fake::DatabaseUser> window;
  const auto listener = qon::MakeObject<Listener>([&] {
    // Opened only at the first notification, when the file surely exists, and then kept open while
    // the writer goes on.
    if (!window) window.emplace(kPath);
    last = std::atoi(window->Query(readLast).c_str());
    // The parent reads each number as a plain int of 4 bytes, so the atomic must have just that
    // size and content.
    if (write(told, &last, sizeof last) < 0) _exit(1);
  });
  writer->Subscribe(listener.Get());
  core.Signals().OnStartup(false);
  for (int published = before;;) {
    // Stays at most 1500 events ahead of what was seen in the file, so the queue never fills. Both
    // numbers can be compared as the ids go on by one for each event, from the last one of the
    // round before.
    if (published - last < 1'500) published += writer->Publish({}, NetworkAttackEvent()) == 0;
  }
}

// What the writer has told of is there for the next start, whenever the process is killed and
// whoever reads along. Only the oldest reports make room.
TEST(ReportsWriterKilledThreadsTest, NoReportIsLostThatWasWritten) {
  const int rounds = std::getenv("SLOW_TESTS") ? 500 : 5;
  fake::Machine machine;
  fake::DriveRoot drives;
  const fake::DatabaseReader reader(kPath, "select count(*) from TaskEvent");
  for (int round = 0; round < rounds; ++round) {
    int told[2];
    ASSERT_EQ(pipe(told), 0);
    const pid_t product = fork();
    if (product == 0) WriteUntilKilled(told[1]);
    // With this end still open here, read() would wait forever if the child died early. Now it
    // returns 0, and the assertion fails.
    close(told[1]);
    int written = 0;
    // Waits for one to five notifications, depending on the round, so the kill hits the writer at
    // different stages.
    for (int i = 0; i <= round % 5; ++i) ASSERT_EQ(read(told[0], &written, sizeof written), 4);
    kill(product, SIGKILL);
    waitpid(product, nullptr, 0);
    close(told[0]);
    EXPECT_GT(written, 0);
    // The last one, how many are missing before it, and how many say nothing.
    const std::string found = ReadAsUser(
        "select max(id), max(id) - min(id) + 1 - count(*), "
        "sum(id not in (select TaskEvent_id from NetworkAttackEvent)) from TaskEvent");
    // More may have been written between the last number told and the kill, but never less.
    EXPECT_GE(std::stoi(found), written);
    EXPECT_TRUE(found.ends_with("|0|0")) << found;
  }
  EXPECT_EQ(Read("pragma integrity_check"), "ok");
}

}  // namespace
}  // namespace bl::reporting
