/*
 * Drives the error reporting logic through two fixtures: one on a faked machine, where files,
 * registry, clock and scheduler are set by hand, and one that adds a local HTTP server and the
 * real client, so that sendings run from end to end. Tests mostly write a dump, have files
 * collected, start a sending, wait for its end with the listener and then look at what the server
 * received and which files are left. The host talks to the logic directly, while other users get
 * it through `Connect` with a process number and an SID. Listener and server are called from other
 * threads, so what they gather is kept under locks.
 */
#include "error_reporting_logic.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <future>
#include <latch>

#include "platform/qon/curl_client.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/clock.h"
#include "platform/testing/file_names.h"
#include "platform/testing/http_server.h"
#include "platform/windows/file_security.h"
#include "wud_platform/src/bl_lib/logic/error_report/testing/crashed_machine.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using fake::HttpServer;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Raised by hand to have the logic look for new dumps, in place of waiting for a schedule.
constexpr std::uint32_t kCheck = 0x6C39F479;
// What `SendReports` returns while an earlier sending has not ended.
constexpr result_t kInProgress = qon::Code(0xA1910002);
// Users are told apart by these and not by the numbers of their processes, which the tests swap
// between the two.
constexpr std::u16string_view kAnn = u"S-1-5-21-1", kBob = u"S-1-5-21-2";
// The dump and the trace of one crash differ in the extension alone. The beginning has to fit the
// product and version in the configuration that the fake server gives.
constexpr const char16_t* kDump = u"QIV.21.3.10.394_03.07_09.05_7.SVC.dmp";
constexpr const char16_t* kTrace = u"QIV.21.3.10.394_03.07_09.05_7.SVC.log";

// The user interface: hears of crashes and of what becomes of their reports.
class Listener final : public qon::Object<IErrorReportingEvents> {
 public:
  // Both hooks run in the thread that tells, without the listener's lock, so they may block or
  // call the logic again. They are read unguarded: set them before a sending starts.
  std::function<void(std::uint32_t stage)> onStage = [](std::uint32_t) {};
  std::function<void()> onFinished = [] {};

  result_t OnSendingStage(std::uint32_t stage) override { return onStage(stage), qon::sOk; }
  result_t OnSendingProgress(std::uint32_t percent) override {
    std::scoped_lock lock(m_lock);
    m_progress.push_back(percent);
    return qon::sOk;
  }
  result_t OnSendingFinished(std::uint32_t code) override {
    // Called before the end is recorded. Once `WaitForEnd` returns, the hook for that end has
    // therefore run to its finish, and a test may read what it has set.
    onFinished();
    std::scoped_lock lock(m_lock);
    m_ends.push_back(code);
    m_changed.notify_all();
    return qon::sOk;
  }
  result_t OnNewReport(const std::u16string& process, const std::u16string& module,
                       bool isBlueScreen, qon::datetime_t) override {
    std::scoped_lock lock(m_lock);
    // For a blue screen the process and module are not looked at; other crashes become for
    // instance "oxr.exe engine.dll".
    m_crashes.push_back(isBlueScreen ? "blue screen" : qon::ToUtf8(process + u" " + module));
    return qon::sOk;
  }

  // Takes the oldest end, one for each call, and waits without a limit. With ends 1 and 6
  // recorded, the first call gives 1 and the next one 6, so an end that a test does not fetch
  // would be mistaken for that of its next sending.
  std::uint32_t WaitForEnd() {
    std::unique_lock lock(m_lock);
    m_changed.wait(lock, [this] { return !m_ends.empty(); });
    const std::uint32_t end = m_ends.front();
    m_ends.erase(m_ends.begin());
    return end;
  }
  std::size_t CountEnds() {
    std::scoped_lock lock(m_lock);
    return m_ends.size();
  }
  std::vector<std::string> TakeCrashes() {
    std::scoped_lock lock(m_lock);
    // Leaves the list empty, so the next call shows just what has been told since.
    return std::exchange(m_crashes, {});
  }
  std::vector<std::uint32_t> TakeProgress() {
    std::scoped_lock lock(m_lock);
    return std::exchange(m_progress, {});
  }

 private:
  std::mutex m_lock;
  std::condition_variable m_changed;
  std::vector<std::uint32_t> m_ends, m_progress;
  std::vector<std::string> m_crashes;
};

struct SilentMode final : qon::Object<IBalloonSilentMode> {
  bool IsSilent() override { return isOn; }
  bool isOn = false;
};

// The faked machine is a base class, hence ready before `logic` is made and still there when it
// goes.
class ErrorReporting : public CrashedMachine, public ::testing::Test {
 protected:
  ErrorReporting() {
    MakeLogicAnew();
    // Chosen as the host, so users who name no folders of their own get these too.
    logic->SetReportFolders(folders);
  }

  // As the next start of the product does.
  void MakeLogicAnew() {
    // The storage is built on the same core, so the time up to which files were shown lives on,
    // while choices and collections held in memory are lost. A test that needs the folders has to
    // set them again afterwards.
    logic = MakeLogic<ErrorReportingLogic>(core.Environment(), silentMode,
                                           MakeLogic<PersistentStorage>(core.Environment()));
    logic->Subscribe(listener.Get());
  }
  std::vector<std::string> Collected() {
    ReportFiles files;
    logic->GetReportFiles(files);
    return NamesOf(files);
  }

  // The reporting as a user interface gets it.
  qon::objptr_t<IErrorReporting> Connect(std::uint32_t process, std::u16string_view sid) {
    // A process that had the number before is dropped, as happens when a number is given again.
    // After `Connect(70, kAnn)` and `Connect(70, kBob)` the number means Bob, but the interface
    // Ann got earlier stays hers.
    std::erase_if(machine->processes, [&](const auto& p) { return p.id == process; });
    machine->processes.push_back({.id = process, .user = *windows::ConvertStringSidToSid(sid)});
    qon::objptr_t<IErrorReporting> reporting;
    EXPECT_EQ(logic->GetForCaller(process, IErrorReporting::iid, reporting.RefVoid()), qon::sOk);
    return reporting;
  }
  // Files left out remain in the collection with `isSelected` off, so `Collected` shows them and
  // this does not.
  static std::vector<std::string> Selected(IErrorReporting& reporting) {
    ReportFiles files;
    reporting.GetReportFiles(files);
    std::erase_if(files, [](const auto& file) { return !file.isSelected; });
    return NamesOf(files);
  }

  TestCore core;
  const qon::objptr_t<SilentMode> silentMode = qon::MakeObject<SilentMode>();
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  // Declared last and so released first, while the core, the silent mode and the listener that it
  // uses still exist.
  qon::objptr_t<ErrorReportingLogic> logic;
};

TEST_F(ErrorReporting, TellsOfNewCrashesOnceThereIsAnInternet) {
  fake::StoppedClock clock(kNow);
  // Takes the place of the scheduler, so that moving the stopped clock is what sets off the
  // scheduled events.
  core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
  core.lifeCycle->isInstallMode = true;
  EXPECT_EQ(logic->ScheduleNewDumpsCheck(), qon::sFalse);
  core.lifeCycle->isInstallMode = false;
  silentMode->isOn = true;
  EXPECT_EQ(logic->ScheduleNewDumpsCheck(), qon::sFalse);
  // Neither refusal may leave a schedule behind.
  EXPECT_THAT(core.calls->Take(), IsEmpty());

  silentMode->isOn = false;
  int questions = 0;
  // Events come in the thread that moves the clock. A question waits for a person, so asking it
  // there would hold up whatever else is scheduled.
  core.tasks.SetAnswer(tessel::kAskSystemInfo, [&, clockThread = std::this_thread::get_id()](auto) {
    EXPECT_NE(std::this_thread::get_id(), clockThread);  // else no schedule runs meanwhile
    return ++questions;
  });
  Write(Trace(kDump), kNow - kMinute);
  // Process and module of the crash stand in this file beside the dump, one on a line. The dump
  // written next has no such file, and no crash is told for it.
  WriteText(Trace(kDump) + u".stat", kNow, "oxr.exe\r\nengine.dll");
  Write(Trace(u"silent.dmp"), kNow - kMinute);
  Write(u"C:\\Windows\\Minidump\\a.dmp", kNow - kMinute);
  EXPECT_EQ(logic->ScheduleNewDumpsCheck(), qon::sOk);
  clock.Advance(60'000);
  core.WaitForTasks();
  EXPECT_THAT(listener->TakeCrashes(), ElementsAre("oxr.exe engine.dll", "blue screen"));
  // Two crashes were found in one check, yet the user is asked once.
  EXPECT_EQ(questions, 1);
}

TEST_F(ErrorReporting, RemovesOldFilesEachDay) {
  fake::StoppedClock clock(kNow);
  core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
  core.Signals().OnStartupDelayed();
  // The schedule repeats after 86400 seconds, which are 24 * 60 * 60, or one day.
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetSimpleSchedule 0x938f52bc 86400 60"));
  // Exactly seven days old, which is not yet older than a week.
  Write(Trace(kTrace), kNow - 7 * 24 * 60 * kMinute);
  EXPECT_EQ(logic->HasReportFiles(), qon::sOk);
  // An event of somebody else must not start the cleaning.
  core.Signals().OnScheduledEvent(1);
  EXPECT_EQ(logic->HasReportFiles(), qon::sOk);
  // Now the scheduled event comes, and the file has passed the seven days.
  clock.Advance(60'000);
  core.WaitForTasks();
  EXPECT_EQ(logic->HasReportFiles(), qon::sFalse);
  // Removing everything on request does not look at the age: this file is brand new.
  Write(Trace(kTrace), kNow);
  EXPECT_EQ(logic->RemoveAllReportFiles(), qon::sOk);
  EXPECT_EQ(logic->HasReportFiles(), qon::sFalse);
}

TEST_F(ErrorReporting, FindsItsFoldersInTheRegistry) {
  windows::RegistryKey key;
  key.Create(windows::HKEY_LOCAL_MACHINE, u"SYSTEM\\CurrentControlSet\\Control\\CrashControl");
  // The variable has to be expanded, or the full dump written below would not be found.
  key.SetValue(u"DumpFile",
               windows::RegistryValue::Text(u"%SystemRoot%\\MEMORY.DMP", windows::REG_EXPAND_SZ));
  // Four bytes, "C:" in UTF-16 without the closing null that registry strings usually have. The
  // reader has to go by the size of the value. That `C:\a.dmp` is not collected shows that no
  // folder is made of it.
  key.SetValue(u"MinidumpDir", {windows::REG_SZ, {'C', 0, ':', 0}});  // has no end
  // A new logic has no folders chosen, which makes it look them up.
  MakeLogicAnew();
  Write(Trace(kDump), kNow);
  Write(folders.fullDumpFile, kNow);
  Write(u"C:\\a.dmp", kNow);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sOk);
  EXPECT_THAT(Collected(), ElementsAre("MEMORY.DMP", qon::ToUtf8(kDump)));
}

TEST_F(ErrorReporting, KeepsWhatTheUserHasChosen) {
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sFalse);
  // Places count from 0, and an empty collection has no valid one.
  EXPECT_EQ(logic->SetReportFileSkipped(0, true), qon::eInvalidArgument);
  Write(Trace(kDump), kNow);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sOk);
  EXPECT_EQ(logic->SetReportFileSkipped(0, true), qon::sOk);
  ReportFiles files;
  logic->GetReportFiles(files);
  EXPECT_FALSE(files.at(0).isSelected);
  // Both are on until somebody turns them off.
  EXPECT_FALSE(logic->IsSystemInfoOff() || logic->IsSecondFlagOff());
  logic->SetSendSystemInfo(false);
  logic->SetSecondFlag(false);
  EXPECT_TRUE(logic->IsSystemInfoOff() && logic->IsSecondFlagOff());

  // A failure leaves no files of an earlier time.
  machine->libraries.clear();
  // With no library left to load, collecting fails once there is a dump of Windows to look at. The
  // dump collected before must then vanish from the list, or the user would send files that he
  // believes were looked up anew.
  Write(u"C:\\Windows\\Minidump\\a.dmp", kNow);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::eModuleNotFound);
  EXPECT_THAT(Collected(), IsEmpty());
}

// Each session hears of a crash, and has its files collected.
TEST_F(ErrorReporting, KeepsWhatOneUserHasLeftOutWhenAnotherOneCollects) {
  Write(Trace(u"b.dmp"), kNow);
  Write(Trace(u"c.dmp"), kNow);
  logic->CollectReportFiles(2);
  logic->SetReportFileSkipped(0, true);
  // First by name, but it has to go behind the two known files. Files are addressed by place, so a
  // place that the user has already seen keeps its file.
  Write(Trace(u"a.dmp"), kNow);
  logic->CollectReportFiles(2);
  EXPECT_THAT(Collected(), ElementsAre("b.dmp", "c.dmp", "a.dmp"));
  EXPECT_THAT(Selected(*logic), ElementsAre("c.dmp", "a.dmp"));
  logic->SetReportFileSkipped(0, false);
  // Place 0 is b.dmp and place 1 is c.dmp. Taking in the one and leaving out the other must
  // outlast the next collection, just as the first choice did.
  logic->SetReportFileSkipped(1, true);
  logic->CollectReportFiles(2);
  EXPECT_THAT(Selected(*logic), ElementsAre("b.dmp", "a.dmp"));
}

TEST_F(ErrorReporting, WhatOneUserLeavesOutStaysOutForWhoHasNotTakenItIn) {
  const auto ann = Connect(70, kAnn), bob = Connect(71, kBob);
  Write(Trace(u"a.dmp"), kNow);
  Write(Trace(u"b.dmp"), kNow);
  for (const auto& user : {ann, bob}) EXPECT_EQ(user->CollectReportFiles(2), qon::sOk);
  // The file was not left out at all, but saying so records a decision of Bob's own. When Ann then
  // leaves out both files, a.dmp stays in for him by that decision, and b.dmp, on which he has
  // said nothing, follows hers.
  EXPECT_EQ(bob->SetReportFileSkipped(0, false), qon::sOk);
  for (const std::uint32_t index : {0, 1}) ann->SetReportFileSkipped(index, true);
  EXPECT_THAT(Selected(*ann), IsEmpty());
  EXPECT_THAT(Selected(*bob), ElementsAre("a.dmp"));
}

// The numbers of processes are given again.
TEST_F(ErrorReporting, AUsersChoicesOutliveHisUserInterface) {
  const auto ann = Connect(70, kAnn);
  ann->SetSendSystemInfo(false);
  // Ann's second program finds what she chose in the first.
  EXPECT_TRUE(Connect(71, kAnn)->IsSystemInfoOff());
  // Number 70 was Ann's a moment ago. Had the choice been kept by process, Bob would inherit it.
  EXPECT_FALSE(Connect(70, kBob)->IsSystemInfoOff());
}

TEST_F(ErrorReporting, ReadsTheFoldersThatAUserNamesAsHim) {
  // The inheritance flags carry the entry over to the files in the folder, so the dump in it is
  // Ann's alone as well.
  const auto anns =
      windows::AccessList{{*windows::ConvertStringSidToSid(kAnn), windows::GENERIC_ALL,
                           windows::OBJECT_INHERIT_ACE | windows::CONTAINER_INHERIT_ACE}};
  Write(u"D:\\Anns\\" + std::u16string(kDump), kNow);
  ASSERT_TRUE(windows::SetFileAccessList(u"D:\\Anns", anns, /*isProtected=*/true));
  Write(folders.minidumpFolder + u"\\windows.dmp", kNow);
  // An empty access list grants nothing to anybody. Both users still get windows.dmp from there,
  // so reading this folder does not depend on the rights of the user, unlike the folder of Ann's
  // that Bob names.
  ASSERT_TRUE(windows::SetFileAccessList(folders.minidumpFolder, {}, /*isProtected=*/true));
  const auto ann = Connect(70, kAnn), bob = Connect(71, kBob);
  for (const auto& user : {ann, bob}) {
    user->SetReportFolders({u"D:\\Anns", folders.minidumpFolder, u""});
    EXPECT_EQ(user->CollectReportFiles(2), qon::sOk);
  }
  EXPECT_THAT(Selected(*ann), ElementsAre("windows.dmp", qon::ToUtf8(kDump)));
  EXPECT_THAT(Selected(*bob), ElementsAre("windows.dmp"));
  // Succeeds although Ann's dump stays: Bob cannot reach it, so for him it is not among the files
  // to remove.
  EXPECT_EQ(bob->RemoveAllReportFiles(), qon::sOk);
  EXPECT_TRUE(IsThere(u"D:\\Anns\\" + std::u16string(kDump)));
  EXPECT_EQ(ann->RemoveAllReportFiles(), qon::sOk);
  EXPECT_FALSE(IsThere(u"D:\\Anns\\" + std::u16string(kDump)));
}

TEST_F(ErrorReporting, RemovesOldDumpsOfWindowsOnlyWhereWindowsWritesThem) {
  fake::StoppedClock clock(kNow);
  windows::RegistryKey key;
  key.Create(windows::HKEY_LOCAL_MACHINE, u"SYSTEM\\CurrentControlSet\\Control\\CrashControl");
  key.SetValue(u"MinidumpDir", windows::RegistryValue::Text(folders.minidumpFolder));
  // The folder in the registry and the chosen ones differ on purpose. All three dumps are eight
  // days old, and just the one where Windows is set to write may go; a folder that somebody has
  // picked may hold dumps he wants to keep.
  logic->SetReportFolders({folders.traceFolder, u"D:\\Collection", u"D:\\Collection\\b.dmp"});
  const std::u16string dump = folders.minidumpFolder + u"\\a.dmp";
  for (const std::u16string& path :
       {dump, std::u16string(u"D:\\Collection\\a.dmp"), std::u16string(u"D:\\Collection\\b.dmp")}) {
    Write(path, kNow - 8 * 24 * 60 * kMinute);
  }
  // Static, because the lambda below has to become a plain function pointer, and one that captures
  // cannot.
  static std::thread::id cleaner;
  const auto isOfProduct = [](const char16_t*) {
    cleaner = std::this_thread::get_id();
    return true;
  };
  // The unary plus turns the lambda into a function pointer, which `reinterpret_cast` needs. It
  // answers true for whatever file it is asked about.
  machine->libraries[u"DumpWriter.dll"]["IsMorvathDump"] = reinterpret_cast<void*>(+isOfProduct);
  core.Signals().OnScheduledEvent(0x938F52BC);
  core.WaitForTasks();
  EXPECT_NE(cleaner, std::this_thread::get_id()) << "no schedule runs meanwhile";
  EXPECT_FALSE(IsThere(dump));
  EXPECT_THAT(fake::FileNames(u"D:\\Collection\\*"), ElementsAre(u"a.dmp", u"b.dmp"));
}

TEST_F(ErrorReporting, FindsCrashesAfterTheClockWasAhead) {
  fake::StoppedClock clock(kNow + 1000 * kMinute);
  // Marks the files as shown at a time that is 1000 minutes ahead, so the dump written next looks
  // older than the mark.
  logic->MarkReportFilesShown();
  Write(Trace(kDump), kNow);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sFalse);
  // The mark now lies in the future and may not hide the dump, or crashes would go unnoticed for
  // 1000 minutes.
  clock.SetTime(kNow);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sOk);
}

TEST_F(ErrorReporting, WhatWasSeenIsNotNewAgainWhereTheClockIsLostAtEachStart) {
  const qon::FileTime year2000 = kNow - 15 * 365 * 24 * 60 * kMinute;
  fake::StoppedClock clock(kNow);
  Write(Trace(u"seen.dmp"), kNow - kMinute);
  logic->MarkReportFilesShown();
  // The opposite case: the clock falls back 15 years, so the mark and seen.dmp both lie in the
  // future. Here the file was really shown and must not come up again.
  clock.SetTime(year2000);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sFalse);
  // Older than the mark by years, but not later than the present clock, hence new.
  Write(Trace(u"meanwhile.dmp"), year2000);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sOk);
  EXPECT_THAT(Collected(), ElementsAre("meanwhile.dmp"));
  // Marking in the year 2000 must not simply set the mark to that time. When the clock is right
  // again, seen.dmp would be later than the mark and so be new once more.
  logic->MarkReportFilesShown();
  clock.SetTime(kNow + kMinute);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sFalse);
}

TEST_F(ErrorReporting, AnswersForTheUserInterfaceOnlyItsOwnQuestion) {
  tessel::cGuiQuestion question;
  EXPECT_FALSE(core.Signals().AutomaticAnswer(tessel::kAskAboutProduct, question));
  // A question that is not ours has to come back untouched.
  EXPECT_EQ(question.answer, 0u);
  EXPECT_TRUE(core.Signals().AutomaticAnswer(tessel::kAskSystemInfo, question));
  EXPECT_EQ(question.answer, 0x400u);
}

// With a real server, over the real client.
class ErrorReportingThreads : public ErrorReporting {
 protected:
  ErrorReportingThreads() {
    core.Register<qon::IHttpClientFactory>(qon::CreateHttpClientFactory(core.Locator()));
    // Members are built before this body runs, so the server already has its port. The
    // configuration is fetched from it with a GET.
    core.environment->Set(u"DumpServerConfigUrl", qon::FromUtf8(Address() + "/config"));
    // Nothing that describes the machine is registered here, and with this on a sending would end
    // for lack of it.
    logic->SetSendSystemInfo(false);
    Crash();
    WriteText(Trace(kTrace), Now(), "trace");
    Write(Trace(u"earlier.zip"), Now());
  }
  ~ErrorReportingThreads() {
    core.Signals().OnStop();  // waits for a sending that has just told its end
    // `logic` belongs to the base class and would outlive the server, the hooks and the lock
    // declared here. It is let go by hand while they and the client factory are still there.
    logic = nullptr;
    core.Remove<qon::IHttpClientFactory>();
  }

  static qon::FileTime Now() { return qon::GetCurrentUtcTime(); }
  std::string Address() const { return "http://127.0.0.1:" + std::to_string(server.Port()); }

  void Crash(const std::u16string& dump = kDump) {
    // Written before the dump, so whoever finds the dump also finds what crashed. Some tests crash
    // in the server's thread while a sending runs.
    WriteText(Trace(dump) + u".stat", Now(), "oxr.exe\r\nengine.dll");
    Write(Trace(dump), Now());
  }
  // Runs in the server's threads. A GET asks for the configuration, and other requests are
  // uploads.
  std::string Serve(const HttpServer::Request& request) {
    if (request.method == "GET") return onConfig();
    // The hook is called without the lock, as it may take long. The request is stored before the
    // answer goes out, so after the end of a successful sending `TakeUploads` has all of its
    // uploads.
    std::string answer = onUpload();
    std::scoped_lock lock(uploadsLock);
    uploads.push_back(request);
    return answer;
  }
  std::vector<HttpServer::Request> TakeUploads() {
    std::scoped_lock lock(uploadsLock);
    return std::exchange(uploads, {});
  }
  void CheckForCrashes() {
    core.Signals().OnScheduledEvent(kCheck);
    // Telling of crashes and asking the user go on in tasks after the event has returned.
    core.WaitForTasks();
  }
  // What `SendingEnd` or a result code says.
  std::uint32_t Send() {
    logic->CollectReportFiles(2);
    EXPECT_EQ(logic->SendReports(2, ""), qon::sOk);
    // In these tests 6 means that the reports got through, 1 that the sending was stopped, 4 that
    // an upload failed or nothing could be read, and 3 that a file was missing or could not be
    // written.
    return listener->WaitForEnd();
  }

  std::function<std::string()> onConfig = [this] {
    // `config` is read at the time of the request, so a test may set it up to the start of a
    // sending.
    return HttpServer::Answer(200,
                              "<C><Product name='QIV' version='21'>" + config + "</Product></C>");
  };
  std::function<std::string()> onUpload = [] { return HttpServer::Answer(200, ""); };
  std::string config;  // the reports of the product
  std::mutex uploadsLock;
  std::vector<HttpServer::Request> uploads;
  // Comes after the hooks, the lock and the list, so its threads find them ready and have ended
  // before they are destroyed.
  HttpServer server{[this](const HttpServer::Request& request) { return Serve(request); }};
  // Needs the port and therefore has to follow the server.
  const std::string kServers =
      "<Report type='product'><S chance='1' url='" + Address() + "/crashes/'/></Report>";
};

TEST_F(ErrorReportingThreads, ACrashReachesTheServer) {
  config = kServers;
  CheckForCrashes();
  EXPECT_THAT(listener->TakeCrashes(), ElementsAre("oxr.exe engine.dll"));
  EXPECT_EQ(Send(), 6u);
  const auto received = TakeUploads();
  ASSERT_EQ(received.size(), 2u);
  EXPECT_THAT(received[0].target, HasSubstr("/crashes/QIV.21.3.10.394_"));
  // An archive left from before goes first and unchanged, ahead of the one made for this crash.
  EXPECT_EQ(received[0].body.size(), 4096u);  // the archive from earlier
  drives.Write(u"C:\\received.zip", received[1].body);
  EXPECT_THAT(Unzip("-Z1", u"C:\\received.zip"), HasSubstr(qon::ToUtf8(kDump) + "\n"));
  // The entry is an archive itself, so it is unpacked twice before the text of the trace appears.
  drives.Write(u"C:\\traces.zip", Unzip("-p", u"C:\\received.zip", "'*.sysinfo.txt'"));
  EXPECT_EQ(Unzip("-p", u"C:\\traces.zip"), "trace");

  EXPECT_FALSE(IsThere(Trace(kDump)));
  EXPECT_TRUE(IsThere(Trace(kTrace)));
  EXPECT_EQ(fake::FileNames(Trace(u"*.zip")).size(), 1u);
  const std::vector<std::uint32_t> progress = listener->TakeProgress();
  // The percentages run over both uploads together and may not start again with the second.
  EXPECT_TRUE(std::is_sorted(progress.begin(), progress.end()));
  EXPECT_EQ(progress.back(), 100u);
  // What was sent counts as shown, so the trace that is still there is not new.
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sFalse);
}

TEST_F(ErrorReportingThreads, FilesThatSomebodyHoldsKeepNoCrashBack) {
  config = kServers;
  windows::File held[2];
  const std::u16string names[] = {u"earlier.zip", kTrace};
  for (int i = 0; i < 2; ++i) {
    // A sharing mode of 0 keeps others from opening the files for as long as `held` lives.
    ASSERT_TRUE(held[i].Open(Trace(names[i]), windows::GENERIC_WRITE, 0, windows::OPEN_EXISTING));
  }
  EXPECT_EQ(Send(), 6u);
  // Two without the locks, as in the test before; the archive from earlier falls away, and the
  // crash goes without its trace.
  EXPECT_EQ(TakeUploads().size(), 1u);
  for (const std::u16string& name : names) {
    EXPECT_THAT(core.tracer->Text(), HasSubstr("Report goes without " + qon::ToUtf8(Trace(name))));
  }
}

// He can send it later on.
TEST_F(ErrorReportingThreads, AReportOfWhichNothingCanBeReadIsNotSent) {
  config = kServers;
  for (const std::u16string name : {kDump, kTrace}) windows::DeleteFile(Trace(name));
  windows::File held;
  ASSERT_TRUE(held.Open(Trace(u"earlier.zip"), windows::GENERIC_WRITE, 0, windows::OPEN_EXISTING));
  // With this the description of the machine could be made, but it alone is no report: the end is
  // 4 either way.
  core.Register<ISystemInfoSaver>(qon::MakeObject<InfoSaver>());
  for (const bool describesMachine : {true, false}) {
    logic->SetSendSystemInfo(describesMachine);
    EXPECT_EQ(Send(), 4u) << describesMachine;
  }
  held.Close();
  EXPECT_EQ(Send(), 6u);
  EXPECT_EQ(TakeUploads().size(), 1u);
}

TEST_F(ErrorReportingThreads, NothingElseLeavesInThePlaceOfAnArchive) {
  config = kServers;
  const std::u16string secret = u"C:\\Users\\Ann\\taxes.zip", archive = Trace(u"earlier.zip");
  // As large as the archives that the tests write, so the size does not give it away.
  drives.Write(secret, std::string(4096, 's'));
  const auto lead = [=, this](bool isSecondName) {
    windows::DeleteFile(archive);
    // Two ways to have the archive's path lead elsewhere: a second name for the same file, or a
    // link to it.
    isSecondName ? drives.AddName(archive, secret) : drives.Link(archive, secret);
  };
  // A copy of the first hook. `onConfig` is replaced in the loop, and a hook that called it by
  // name would call itself.
  const auto answer = onConfig;
  for (const bool isSecondName : {false, true}) {
    for (const bool isLate : {false, true}) {
      windows::DeleteFile(archive);
      Write(archive, Now());
      logic->CollectReportFiles(2);
      // The sending asks for its configuration when it is already under way, which makes this the
      // moment for a late exchange.
      onConfig = [=] { return isLate ? lead(isSecondName) : void(), answer(); };
      if (!isLate) lead(isSecondName);
      EXPECT_EQ(logic->SendReports(2, ""), qon::sOk);
      // An archive exchanged before the start is left out and the rest goes, with 6 at the end.
      // Exchanged later, it makes the sending end otherwise. The private text may leave in neither
      // case.
      EXPECT_EQ(listener->WaitForEnd() == 6u, !isLate);
      for (const auto& upload : TakeUploads()) EXPECT_THAT(upload.body, Not(HasSubstr("ssss")));
      // A successful sending removes the dump, and the next round needs one.
      Crash();
    }
  }
}

// Who leaves with the question open keeps nobody else from being asked.
TEST_F(ErrorReportingThreads, EachUserAtTheMachineIsAskedOnce) {
  std::promise<void> answer;
  const std::shared_future<void> answered = answer.get_future().share();
  std::atomic<int> questions{0};
  core.tasks.SetAnswer(tessel::kAskSystemInfo, [&, answered](auto) {
    ++questions;
    core.Hang(answered);
    return 1;
  });
  for (const int session : {1, 2}) {
    // Two crashes in each session. The first asks, the second does not, and the question still
    // open in session 1 does not keep session 2 from its own: the count is 1 and then 2.
    machine->consoleSession = session;
    for (int crash = 0; crash < 2; ++crash) {
      Crash();
      CheckForCrashes();
    }
    EXPECT_EQ(questions, session);
  }
  // Lets the open questions end while the counter that they refer to still exists.
  answer.set_value();
  core.WaitForTasks();
}

TEST_F(ErrorReportingThreads, NothingLeavesWhenTheUserDeclines) {
  CheckForCrashes();
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sOk);
  // Declining means that the files count as shown. This is stored, so the new logic made next does
  // not offer them either.
  logic->MarkReportFilesShown();
  MakeLogicAnew();
  logic->SetReportFolders(folders);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sFalse);
  EXPECT_TRUE(IsThere(Trace(kDump)));
  EXPECT_THAT(TakeUploads(), IsEmpty());
}

TEST_F(ErrorReportingThreads, WhatIsStoppedStays) {
  config = kServers;
  std::promise<void> arrived;
  // An empty string sends no answer, which leaves the upload open until it is stopped.
  onUpload = [&] { return arrived.set_value(), ""; };
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sOk);
  EXPECT_EQ(logic->SendReports(2, ""), qon::sOk);
  arrived.get_future().wait();
  EXPECT_FALSE(logic->IsSendingIdle());
  EXPECT_EQ(logic->SendReports(2, ""), kInProgress);
  // While a sending runs, a check tells of nothing, even though the dump is there.
  core.Signals().OnScheduledEvent(kCheck);
  EXPECT_THAT(listener->TakeCrashes(), IsEmpty());
  EXPECT_EQ(logic->StopSending(), qon::sOk);
  // Idle as soon as the stop returns; the listener may hear of the end a little later.
  EXPECT_TRUE(logic->IsSendingIdle());
  EXPECT_EQ(listener->WaitForEnd(), 1u);
  EXPECT_TRUE(IsThere(Trace(kDump)));
  // The archive made for the sending is gone again, and the one from before is kept.
  EXPECT_THAT(fake::FileNames(Trace(u"*.zip")), ElementsAre(u"earlier.zip"));

  // The promise in the former hook can be fulfilled just once, so the hook has to be replaced
  // before anything is sent again.
  onUpload = [] { return HttpServer::Answer(200, ""); };
  EXPECT_EQ(Send(), 6u);
  EXPECT_FALSE(IsThere(Trace(kDump)));
}

TEST_F(ErrorReportingThreads, AStopDoesNotWaitForTheConfiguration) {
  std::promise<void> arrived;
  // The sending hangs in its very first request here, before there is anything to upload.
  onConfig = [&] { return arrived.set_value(), ""; };
  logic->CollectReportFiles(2);
  EXPECT_EQ(logic->SendReports(2, ""), qon::sOk);
  arrived.get_future().wait();
  EXPECT_EQ(logic->StopSending(), qon::sOk);
  EXPECT_EQ(listener->WaitForEnd(), 1u);
}

TEST_F(ErrorReportingThreads, ACrashMeanwhileIsFoundLater) {
  config = kServers;
  onUpload = [this] {
    // Written after the collection. The end of the sending may mark files as shown only up to the
    // time of collecting, or this crash would be lost. The hook runs for both uploads and writes
    // the same dump, hence one crash is told.
    Crash(u"QIV.21.3.10.394_03.07_09.05_8.GUI.dmp");
    return HttpServer::Answer(200, "");
  };
  EXPECT_EQ(Send(), 6u);
  CheckForCrashes();
  EXPECT_THAT(listener->TakeCrashes(), ElementsAre("oxr.exe engine.dll"));
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sOk);
}

TEST_F(ErrorReportingThreads, ACrashThatIsDeclinedMeanwhileStaysSo) {
  config = kServers;
  onUpload = [this] {
    Crash(u"QIV.21.3.10.394_03.07_09.05_8.GUI.dmp");
    // This mark is later than the time of collecting, and the end of the sending must not set it
    // back.
    logic->MarkReportFilesShown();
    return HttpServer::Answer(200, "");
  };
  EXPECT_EQ(Send(), 6u);
  EXPECT_EQ(logic->CollectReportFiles(2), qon::sFalse);
}

TEST_F(ErrorReportingThreads, FilesStayUntilTheServerHasThem) {
  const struct {
    std::string config, answer;
    std::uint32_t end;
  } cases[] = {
      {kServers, HttpServer::Answer(500, "full"), 4},
      {kServers, "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 9\r\n\r\nhalf", 4},
      {"", "", 0x8000004C}};
  for (const auto& c : cases) {
    config = c.config;
    onUpload = [&] { return c.answer; };
    EXPECT_EQ(Send(), c.end);
    EXPECT_TRUE(IsThere(Trace(kDump)));
    EXPECT_THAT(fake::FileNames(Trace(u"*.zip")), ElementsAre(u"earlier.zip"));
    // The files are still new, so the user can try again.
    EXPECT_EQ(logic->CollectReportFiles(2), qon::sOk);
  }
  // Whoever publishes the configuration may want none.
  config = "<Report type='product'><S chance='1'/></Report>";
  EXPECT_EQ(Send(), 6u);
  EXPECT_FALSE(IsThere(Trace(kDump)));
}

TEST_F(ErrorReportingThreads, TheSupportAndTheUserGetEverything) {
  logic->SetSrfNumber(u"INC7");
  logic->CollectReportFiles(1);
  EXPECT_EQ(logic->SendReports(1, Address()), qon::sOk);
  EXPECT_EQ(listener->WaitForEnd(), 6u);
  const auto received = TakeUploads();
  ASSERT_EQ(received.size(), 2u);
  EXPECT_THAT(received[1].target, HasSubstr("/INC7/QIV."));
  EXPECT_THAT(received[1].target, EndsWith(".log.zip"));
  EXPECT_FALSE(IsThere(Trace(kTrace)));
  EXPECT_TRUE(IsThere(Trace(kDump)));

  // The first sending has removed the trace.
  WriteText(Trace(kTrace), Now(), "trace");
  logic->CollectReportFiles(1);
  // With a file name chosen the reports are saved there, and nothing is uploaded although an
  // address is given.
  logic->SetReportsFileName(u"C:\\reports.zip");
  EXPECT_EQ(logic->SendReports(1, Address()), qon::sOk);
  EXPECT_EQ(listener->WaitForEnd(), 6u);
  EXPECT_THAT(TakeUploads(), IsEmpty());
  EXPECT_EQ(Unzip("-Z1", u"C:\\reports.zip"), qon::ToUtf8(kTrace) + "\n");
  EXPECT_FALSE(IsThere(Trace(kTrace)));
}

TEST_F(ErrorReportingThreads, ARequestGetsItsFilesHoweverItsNumberWasPasted) {
  for (const auto& [number, folder] :
       {std::pair(u" INC7\u00A0\r\n", "/INC7/QIV."), std::pair(u"INC#7 b", "/INC%237%20b/QIV.")}) {
    Crash();
    logic->SetSrfNumber(number);
    logic->CollectReportFiles(1);
    EXPECT_EQ(logic->SendReports(1, Address()), qon::sOk);
    EXPECT_EQ(listener->WaitForEnd(), 6u);
    const auto received = TakeUploads();
    ASSERT_FALSE(received.empty());
    EXPECT_THAT(received.back().target, HasSubstr(folder));
  }
}

// His number is kept as long as the service runs.
TEST_F(ErrorReportingThreads, ACrashReachesTheMakerAlsoWhenTheUserHasHadARequestToTheSupport) {
  config = kServers;
  const auto ann = Connect(70, kAnn);
  ann->SetSrfNumber(u"INC7");
  ann->CollectReportFiles(2);
  EXPECT_EQ(ann->SendReports(2, ""), qon::sOk);
  EXPECT_EQ(listener->WaitForEnd(), 6u);
  // Reports of type 2 go where the configuration says, so the number for the support does not
  // appear in the address.
  EXPECT_THAT(TakeUploads().at(0).target, HasSubstr("/crashes/"));
}

TEST_F(ErrorReportingThreads, AUserGetsNoFileReplacedThatIsNotHis) {
  constexpr std::uint32_t kUserInterface = 70;
  const std::u16string hosts = u"C:\\Windows\\System32\\drivers\\etc\\hosts";
  drives.Write(hosts, "127.0.0.1 localhost");
  drives.MakeFolder(u"C:\\Users\\User");
  machine->processes.push_back({.id = kUserInterface, .user = machine->sessions[0].user});
  qon::objptr_t<IErrorReporting> reporting;
  ASSERT_EQ(logic->GetForCaller(kUserInterface, IErrorReporting::iid, reporting.RefVoid()),
            qon::sOk);
  const auto save = [this](IErrorReporting& asked, const std::u16string& path) {
    EXPECT_EQ(asked.CollectReportFiles(1), qon::sOk);
    EXPECT_EQ(asked.SetReportsFileName(path), qon::sOk);
    // Another process may have the number by then.
    std::erase_if(machine->processes, [](const auto& p) { return p.id == kUserInterface; });
    // The process has gone, so the user must have been found out when he got the interface.
    // Looking him up now would find nobody, or somebody else.
    EXPECT_EQ(asked.SendReports(1, ""), qon::sOk);
    return listener->WaitForEnd();
  };
  // Ann or whoever it is may not write there, so saving fails, and the dump is kept because it has
  // reached nobody.
  EXPECT_EQ(save(*reporting, hosts), 3u);
  EXPECT_EQ(windows::ReadWholeFile(hosts), "127.0.0.1 localhost");
  EXPECT_TRUE(IsThere(Trace(kDump)));

  EXPECT_EQ(save(*reporting, u"C:\\Users\\User\\reports.zip"), 6u);
  EXPECT_FALSE(IsThere(Trace(kDump)));
  Crash();
  // The host itself is not held to the rights of a user, so the same path is replaced.
  EXPECT_EQ(save(*logic, hosts), 6u);  // a component asks
  EXPECT_NE(windows::ReadWholeFile(hosts), "127.0.0.1 localhost");
}

// All hear of a crash at the same time.
TEST_F(ErrorReportingThreads, EachUserSaysForHimselfWhereTheReportsGo) {
  // Gives the paths of the uploads in one string, which is empty where the reports went into a
  // file.
  const auto upload = [this](IErrorReporting& user) {
    Crash();
    user.CollectReportFiles(1);
    EXPECT_EQ(user.SendReports(1, Address()), qon::sOk);
    EXPECT_EQ(listener->WaitForEnd(), 6u);
    std::string targets;
    for (const HttpServer::Request& request : TakeUploads()) targets += request.target;
    return targets;
  };
  const auto one = Connect(70, kAnn), other = Connect(71, kBob);
  drives.MakeFolder(u"C:\\One");
  windows::SetFileOwner(u"C:\\One", *windows::ConvertStringSidToSid(kAnn));
  // Set for the host. Bob chooses no number and gets this one, while the number Ann picks later
  // stays hers.
  logic->SetSrfNumber(u"INC7");
  one->SetSendSystemInfo(false);
  other->SetSendSystemInfo(true);  // which ends each sending here: nobody describes the machine
  EXPECT_EQ(one->SetReportsFileName(u"C:\\One\\reports.zip"), qon::sOk);
  EXPECT_EQ(other->SetReportsFileName(u""), qon::sOk);
  EXPECT_EQ(upload(*one), "");
  // Cleared away so that the last line can show that no sending of Bob's has written to Ann's
  // file.
  EXPECT_TRUE(windows::DeleteFile(u"C:\\One\\reports.zip"));
  other->SetSendSystemInfo(false);
  one->SetSrfNumber(u"INC8");
  EXPECT_THAT(upload(*other), HasSubstr("/INC7/"));
  EXPECT_NE(upload(*Connect(70, kBob)), "") << "the number was given again";
  EXPECT_FALSE(IsThere(u"C:\\One\\reports.zip"));
}

// Users name files by their places.
TEST_F(ErrorReportingThreads, EachUserLeavesOutWhatHeSees) {
  const auto one = Connect(70, kAnn), other = Connect(71, kBob);
  one->CollectReportFiles(1);
  std::vector<ReportFileRecord> files;
  EXPECT_EQ(one->GetReportFiles(files), qon::sOk);
  ASSERT_GE(files.size(), 3u);
  const std::u16string leftOut = files[1].path;
  // Shifts the places: the file at place 1 in Ann's list comes to place 0 in the list that Bob
  // collects next.
  EXPECT_TRUE(windows::DeleteFile(files[0].path));
  other->CollectReportFiles(1);
  // Place 1 is looked up in what Ann has collected, not in the newer list of Bob's. The file then
  // is out for him as well, since he has not decided on it.
  EXPECT_EQ(one->SetReportFileSkipped(1, true), qon::sOk);
  EXPECT_EQ(other->GetReportFiles(files), qon::sOk);
  for (const ReportFileRecord& file : files) EXPECT_EQ(file.isSelected, file.path != leftOut);
}

TEST_F(ErrorReportingThreads, ACrashWhoseDumpIsGoneDoesNotCountAsSent) {
  config = kServers;
  logic->CollectReportFiles(2);
  ASSERT_TRUE(windows::DeleteFile(Trace(kDump)));
  EXPECT_EQ(logic->SendReports(2, ""), qon::sOk);
  // The trace is still there, but without the dump there is no crash to report, and a 6 would
  // claim otherwise.
  EXPECT_EQ(listener->WaitForEnd(), 3u);
}

TEST_F(ErrorReportingThreads, EachUserSendsOnlyWhatHeHasSeen) {
  config = kServers;
  const std::u16string later = u"QIV.21.3.10.394_03.07_09.05_8.GUI.dmp";
  const auto one = Connect(70, kAnn), other = Connect(71, kBob);
  one->CollectReportFiles(2);
  Crash(later);
  other->CollectReportFiles(2);
  // The later dump exists when Ann sends, but she collected before it and so leaves it in place.
  // Bob collected after it, and his sending takes it along and removes it.
  for (const auto& [user, isThere] : {std::pair(one, true), std::pair(other, false)}) {
    EXPECT_EQ(user->SendReports(2, ""), qon::sOk);
    listener->WaitForEnd();
    EXPECT_EQ(IsThere(Trace(later)), isThere);
  }
}

TEST_F(ErrorReportingThreads, StartsAndStopsFromEverywhereHangNowhere) {
  config = kServers;
  onUpload = [] { return ""; };
  logic->CollectReportFiles(2);
  std::atomic<std::size_t> started = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < 20; ++n) {
        // Another thread's sending may be under way, in which case the call is refused and adds 0.
        started += logic->SendReports(2, "") == qon::sOk;
        logic->StopSending();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  logic->StopSending();
  // Each sending that started has to tell its end exactly once: as many ends as starts, and none
  // left over.
  for (std::size_t n = 0; n < started; ++n) EXPECT_EQ(listener->WaitForEnd(), 1u);
  EXPECT_EQ(listener->CountEnds(), 0u);
  EXPECT_TRUE(IsThere(Trace(kDump)));
}

TEST_F(ErrorReportingThreads, SubscribersMayCallBack) {
  config = kServers;
  onUpload = [] { return ""; };  // it lasts until it is stopped
  std::atomic<result_t> again = qon::eUnexpected;
  listener->onStage = [this](std::uint32_t stage) {
    // Called while the logic is telling, so telling must not hold a lock that `StopSending` needs.
    if (stage == 4) logic->StopSending();
  };
  listener->onFinished = [&] {
    // The first value serves as a sign that no second sending was begun. Without the check each
    // end would start another sending, without end.
    if (again == qon::eUnexpected) again = logic->SendReports(2, "");
  };
  EXPECT_EQ(Send(), 1u);
  EXPECT_EQ(again, qon::sOk);
  EXPECT_EQ(listener->WaitForEnd(), 1u);
}

TEST_F(ErrorReportingThreads, TheProductStopsDuringAnUpload) {
  config = kServers;
  std::promise<void> arrived;
  onUpload = [&] { return arrived.set_value(), ""; };
  logic->CollectReportFiles(2);
  EXPECT_EQ(logic->SendReports(2, ""), qon::sOk);
  arrived.get_future().wait();
  // The server never answers, so the destructor has to break off the upload by itself. The dump
  // stays for the next start.
  logic = nullptr;
  EXPECT_TRUE(IsThere(Trace(kDump)));
}

TEST_F(ErrorReportingThreads, TheProductStopsWhileASendingStarts) {
  config = kServers;
  onUpload = [] { return ""; };
  std::atomic<bool> isStarting;
  listener->onStage = [&](std::uint32_t) { isStarting = true; };
  logic->CollectReportFiles(2);
  for (int i = 0; i < 20; ++i) {
    isStarting = false;
    std::thread start([this] { EXPECT_EQ(logic->SendReports(2, ""), qon::sOk); });
    while (!isStarting) std::this_thread::yield();
    // Meets `SendReports` at a changing point of its start, which is why this is tried 20 times.
    core.Signals().OnStop();
    start.join();
    // Whether or not the stop of the product caught the sending, it is over after this, and one
    // end of 1 is due in either case.
    logic->StopSending();
    EXPECT_EQ(listener->WaitForEnd(), 1u);
  }
}

// Says when the sender that uses it has gone.
struct Client final : qon::Object<qon::IHttpClient> {
  explicit Client(std::shared_ptr<std::atomic<bool>> end) : m_end(std::move(end)) {}
  ~Client() override {
    *m_end = true;
    // Wakes the test that waits on the flag. The flag is shared, so it does not matter whether
    // client or factory goes first.
    m_end->notify_all();
  }
  const std::shared_ptr<std::atomic<bool>> m_end;
};
struct Clients final : qon::Object<qon::IHttpClientFactory> {
  result_t CreateClient(qon::InterfaceId, qon::IHttpClient** client) override {
    *client = qon::MakeObject<Client>(end).Detach();
    return qon::sOk;
  }
  const std::shared_ptr<std::atomic<bool>> end = std::make_shared<std::atomic<bool>>(false);
};

TEST_F(ErrorReportingThreads, TheLastReferenceMayGoDuringASending) {
  const auto clients = qon::MakeObject<Clients>();
  // Stands in for the real client, so that its destruction can be observed.
  core.Register<qon::IHttpClientFactory>(clients);
  std::promise<void> isHeldOnlyHere;
  std::shared_future<void> released = isHeldOnlyHere.get_future().share();
  std::latch isGone(1);
  listener->onStage = [this, released, &isGone](std::uint32_t stage) {
    if (stage != 3) return;
    // Waits until the test has left `SendReports`, which still uses `logic` there. The reference
    // is then dropped in the thread that tells the listener.
    released.wait();
    logic = nullptr;
    isGone.count_down();
  };
  logic->CollectReportFiles(2);
  EXPECT_EQ(logic->SendReports(2, ""), qon::sOk);
  isHeldOnlyHere.set_value();
  isGone.wait();
  // The logic is gone by now, and this waits for the sender to let go of its client as well. A
  // sender that was left behind would hang the test here.
  clients->end->wait(false);
}

}  // namespace
}  // namespace bl
