/*
 * Runs ReportDb, and FlushReportdb in the last test, against a fake machine, store and core, and
 * checks the calls they make. Each Start stands for one run of the product: it offers a store in
 * the wanted condition, makes the component and sends OnObjectInitDone. Calls to the store gather
 * in a log that Take empties, so each check sees what came since the last one. An end of the
 * process is only recorded, so the code after it goes on.
 */
#include "reporting/old_store/report_db.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/report_database.h"
#include "platform/testing/system_info.h"
#include "platform/windows/last_error.h"
#include "platform/windows/process_end.h"
#include "qon/filesystem.h"
#include "reporting/old_store/flush_reportdb.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Not;

constexpr const char16_t* kFolder = u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Report\\";

class ReportDbTest : public ::testing::Test {
 protected:
  ReportDbTest() {
    machine->Part<windows::ProcessEnd>().instead = [this](std::uint32_t code) {
      ends.push_back(code);
    };
  }
  // One run of the product.
  qon::objptr_t<ReportDb> Start(fake::ReportDatabase::Condition condition = {}) {
    condition.calls = calls;
    fake::ReportDatabase::Offer(core.tessel, condition);
    // The storage is made anew as well, so word of damage reaches the next run only through what
    // was written to the fake machine.
    auto database = MakeLogic<ReportDb>(
        core.Environment(),
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(core.Environment())));
    core.Signals().OnObjectInitDone();
    return database;
  }
  static void Write(const std::u16string& name) {
    const std::u16string path = kFolder + name;
    qon::filesystem::CreateDirectories(qon::filesystem::GetParentPath(path));
    qon::File file;
    ASSERT_EQ(file.Open(path, qon::File::kWrite, qon::File::kCreateAlways), qon::sOk);
  }
  static bool Exists(const std::u16string& name) {
    return qon::filesystem::CheckExists(kFolder + name) == qon::sOk;
  }

  // The fakes stand before the core, so they are made before it and outlive it.
  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  const std::shared_ptr<fake::CallLog> calls = std::make_shared<fake::CallLog>();
  std::vector<std::uint32_t> ends;
};

TEST_F(ReportDbTest, OpensTheStoreOnceAndLimitsIt) {
  int created = 0;
  core.Signals().OnReportDbCreated.Connect([&] { ++created; });
  const auto database = Start();
  // 365 days are 31536000 seconds, 30 days 2592000. The age limit of part 6 is 0 because no
  // settings have been applied yet.
  EXPECT_THAT(
      calls->Take(),
      ElementsAre("InitReportDatabase 1", "OpenPart 5 100", "SetTableLimit 5 2 31536000",
                  "SetTableLimit 5 4 1048576", "SetTableLimit 5 5 2592000", "OpenPart 6 24",
                  "SetTableLimit 6 2 0", "SetTableLimit 6 4 1048576", "SetTableLimit 6 5 2592000"));
  EXPECT_EQ(created, 1);
  core.Signals().OnObjectInitDone();
  EXPECT_THAT(calls->Take(), IsEmpty());

  // Only now does the product have its settings.
  tessel::cProductSettings settings, changed;
  settings.ReportsDays = 10;
  settings.ReportsMegabytes = 50;
  core.Signals().OnSettingsApplied(settings);
  // 10 days are 864000 seconds and 50 megabytes 52428800 bytes; 255 is the id for all parts
  // together.
  EXPECT_THAT(calls->Take(),
              ElementsAre("SetTableLimit 6 2 864000", "SetTableLimit 255 7 52428800"));
  changed.LimitReportsSize = 0;
  core.Signals().OnSettingsChanged(settings, changed);
  // The age goes back to the default of 30 days. The size limit is off, so no second call follows.
  EXPECT_THAT(calls->Take(), ElementsAre("SetTableLimit 6 2 2592000"));
  core.Signals().OnSettingsChanged(changed, changed);
  EXPECT_THAT(calls->Take(), IsEmpty());

  // Not 0 at first, so that the 0 below must come from the call.
  std::uint32_t id = 7;
  EXPECT_EQ(database->GetPartId("GlobalObjects", id), qon::sOk);
  EXPECT_EQ(id, 0u);
  EXPECT_EQ(database->GetPartId("Own", id), qon::eNotFound);
  EXPECT_EQ(database->InitDB("Own", 1), qon::sOk);
  // The second call succeeds without reaching the store: the log shows one CreatePart, with the
  // first parameter.
  EXPECT_EQ(database->InitDB("Own", 2), qon::sOk);
  // Both values are the first to pass 32 bits. Cut to that width, 4096 megabytes would become 0
  // bytes, and 49711 days would become 63104 seconds.
  EXPECT_EQ(database->SetSizeLimit("Own", 4096), qon::sOk);
  EXPECT_EQ(database->SetAgeLimit("Own", 49711), qon::sOk);
  EXPECT_THAT(calls->Take(), ElementsAre("CreatePart Own 1", "SetTableLimit 1000 1 4294967296",
                                         "SetTableLimit 1000 2 4295030400"));

  void* object = nullptr;
  EXPECT_EQ(core.Signals().OnNamedObject("ReportDB", &object), qon::sOk);
  EXPECT_TRUE(object);
  EXPECT_EQ(core.Signals().OnNamedObject("Other", &object), eNotHandled);
}

TEST_F(ReportDbTest, TriesAgainWhenTheStoreCannotBeMade) {
  const auto database = Start({.initResult = qon::eUnspecified});
  std::uint32_t count = 0;
  // "Scan" has a fixed id, so it is the missing store that fails the call and not the name.
  EXPECT_EQ(database->GetObjectCount("Scan", count), qon::eNotReady);
  EXPECT_EQ(database->InitDB("Scan", 0), qon::eNotReady);
  fake::ReportDatabase::Offer(core.tessel, {});
  // The same component succeeds now: a store that couldn't be made is tried again, other than one
  // given up as damaged.
  EXPECT_EQ(database->InitDB("Scan", 0), qon::sOk);
}

// Damage ends the process once, and no more than once.
TEST_F(ReportDbTest, BeginsAnewAfterDamage) {
  for (const char16_t* file : {u"a.rpt", u"B.RPT", u"a.rpt.tmp", u"none", u"Scan\\a.dat",
                               u"Database\\reports.db", u"Scan\\DATABASE\\b"}) {
    Write(file);
  }
  // The first run only notes the damage and ends, so the files are still there. IsDataCorrupted
  // stays false until a run has cleaned up.
  EXPECT_FALSE(Start({.isCorrupted = true})->IsDataCorrupted());
  EXPECT_THAT(ends, ElementsAre(1));
  EXPECT_TRUE(Exists(u"none"));

  EXPECT_TRUE(Start()->IsDataCorrupted());
  for (const char16_t* kept : {u"a.rpt", u"B.RPT", u"Database\\reports.db", u"Scan\\DATABASE\\b"}) {
    EXPECT_TRUE(Exists(kept));
  }
  for (const char16_t* gone : {u"a.rpt.tmp", u"none", u"Scan\\a.dat"}) EXPECT_FALSE(Exists(gone));
  // The clean-up has cleared the note, so the third run starts as usual.
  EXPECT_FALSE(Start()->IsDataCorrupted());

  ends.clear();
  Start({.isCorrupted = true});
  // This run has cleaned up and meets damage again. It stays up, which leaves a single end for the
  // two runs.
  const auto damagedAgain = Start({.isCorrupted = true});
  EXPECT_THAT(ends, ElementsAre(1));
  calls->Take();
  // The damage is noted again by now, so another attempt to open the store would delete this file.
  Write(u"of another component");
  EXPECT_EQ(damagedAgain->InitDB("Scan", 0), qon::eNotReady);
  EXPECT_THAT(calls->Take(), IsEmpty());
  EXPECT_TRUE(Exists(u"of another component")) << "a clean-up that did not help is not repeated";
}

TEST_F(ReportDbTest, RemovesNothingThatALinkLeadsTo) {
  drives.Write(u"C:\\Users\\Owner\\letter.txt", "");
  // The link takes the place of the folder itself, so its path goes without the closing backslash.
  // The first run notes the damage; the second would delete "letter.txt", which has no "rpt"
  // extension, if it followed the link.
  drives.Link(std::u16string_view(kFolder, std::char_traits<char16_t>::length(kFolder) - 1),
              u"C:\\Users\\Owner");
  Start({.isCorrupted = true});
  Start();
  EXPECT_TRUE(Exists(u"letter.txt"));
}

TEST_F(ReportDbTest, StaysUpWhenTheDamageCannotBeNoted) {
  // Makes writing the note fail. An end would be useless then, as the next run could not know of
  // the damage.
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_DISK_FULL;
  Start({.isCorrupted = true});
  EXPECT_THAT(ends, IsEmpty());
}

TEST_F(ReportDbTest, IsFlushedAfterUpdatesAndBeforeTheEnd) {
  const auto flush = MakeLogic<FlushReportdb>(core.Environment());
  const auto countNow = [&] {
    const auto sent = core.tessel.Messages(tessel::kReportDbClass).size();
    core.tessel.Forget();
    return sent;
  };
  // Waits for the tasks first, since the flushes after an installation or an update may run in
  // one.
  const auto count = [&] {
    core.WaitForTasks();
    return countNow();
  };
  core.Signals().OnPostInstall(PostInstallReason::kInstall);
  EXPECT_EQ(count(), 1u);
  tessel::cProfileBase task;
  // Only the updater counts, and only when it has stopped or completed; a failed update or another
  // task sends nothing.
  for (const auto& [type, state, flushes] : {std::tuple(u"updater", tessel::kTaskStopped, 1u),
                                             {u"updater", tessel::kTaskCompleted, 1u},
                                             {u"updater", tessel::kTaskFailed, 0u},
                                             {u"ods", tessel::kTaskCompleted, 0u}}) {
    task.type = type;
    task.state = state;
    core.Signals().OnTaskStateChanged(task);
    EXPECT_EQ(count(), flushes) << state;
  }
  core.Signals().OnStop();
  // Counted without waiting: the flush has to be sent before OnStop returns.
  EXPECT_EQ(countNow(), 1u) << "the components go right after this";
  core.Get<fake::SystemInfo>().state = 0;
  core.Signals().OnStop();
  // Waits this time, so that a late message would be noticed too.
  EXPECT_EQ(count(), 0u);
}

}  // namespace
}  // namespace bl
