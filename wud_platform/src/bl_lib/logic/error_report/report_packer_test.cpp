/*
 * Packs dumps, traces and a machine description from a made-up trace folder and reads the archives
 * back with unzip. The fixture's Add writes a file and lists it in the settings, which the packer
 * holds by reference, so a test can change them between two calls of Pack. Fakes stand in for the
 * services that describe the machine and name it, and their results are switched to provoke
 * failures. Archives vanish with the object that Pack returns, so a test that reads one has to
 * keep that object alive until then.
 */
#include "report_packer.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/host.h"
#include "qon/exception.h"
#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/src/bl_lib/logic/error_report/testing/crashed_machine.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::UnorderedElementsAre;
using enum ReportFileKind;

// Fills in the id even when the result is a failure, so a test can tell whether the packer heeds
// the result or just takes the text.
struct MachineId final : qon::Object<IMachineIdService> {
  result_t GetMachineId(std::u16string& id, bool) override {
    id = u"{1C2F90B4}";
    return result;
  }
  result_t result = qon::sOk;
};

class ReportPacking : public CrashedMachine, public ::testing::Test {
 protected:
  // The members, the packer among them, exist before this body runs, so the services are
  // registered only after the packer was made. The time zone is set because the archive names
  // carry the hour and minute, 09.05 for kNow in UTC.
  ReportPacking() {
    machine->timeZone = "UTC";
    host.Register<ISystemInfoSaver>(saver);
    host.Register<IMachineIdService>(machineId);
  }

  // The content is the file's own name, which lets a test recognise it inside an archive. The size
  // of 100 is only claimed; tests vary packedSize because it decides the order of packing.
  void Add(ReportFileKind kind, const std::u16string& name, std::uint64_t packedSize = 0) {
    WriteText(Trace(name), kNow, qon::ToUtf8(name));
    settings.files.push_back(
        {.kind = kind, .path = Trace(name), .size = 100, .packedSize = packedSize});
  }
  // The names of an archive's files.
  std::vector<std::string> Show(const std::u16string& archive) {
    std::vector<std::string> files;
    const std::string list = Unzip("-Z1", archive);
    // Takes the text up to each line break, so a last line without one would be dropped.
    for (std::size_t at = 0, end; (end = list.find('\n', at)) != list.npos; at = end + 1) {
      files.push_back(list.substr(at, end - at));
    }
    return files;
  }
  // kSent stands here for a Pack that did not throw. The archives are dropped at the end of the
  // statement, so the folder shows afterwards what an attempt leaves behind. Exceptions of other
  // types pass through.
  SendingEnd PackingEnd() {
    try {
      packer.Pack();
      return SendingEnd::kSent;
    } catch (const SendingReportException& e) {
      return e.Reason();
    }
  }
  // The directory is read in no fixed order; compare without regard to it when there is more than
  // one name.
  std::vector<std::string> TraceFolder() const {
    std::vector<std::string> names;
    for (const auto& entry :
         std::filesystem::directory_iterator(windows::NativePath(folders.traceFolder))) {
      names.push_back(entry.path().filename());
    }
    return names;
  }

  fake::StoppedClock clock{kNow};
  fake::Host host;
  const qon::objptr_t<InfoSaver> saver = qon::MakeObject<InfoSaver>();
  const qon::objptr_t<MachineId> machineId = qon::MakeObject<MachineId>();
  SendSettings settings;
  bool isStopped = false;
  std::vector<std::pair<SendingStage, std::uint64_t>> progress;
  // Declared after the host, the settings and the members its callbacks use, so that it is made
  // after them and destroyed before them.
  ReportPacker packer{
      host.Locator(), settings, [this] { return isStopped; },
      [this](SendingStage stage, std::uint64_t percent) { progress.emplace_back(stage, percent); }};
  // The product's version, then month and day, hour and minute of kNow, then the process id:
  // 2015-03-07 09:05 gives 03.07_09.05.
  const std::string prefix =
      "QIV.21.3.10.394_03.07_09.05_" + std::to_string(windows::GetCurrentProcessId());
};

TEST_F(ReportPacking, PutsTracesAndTheMachineBesideTheDumps) {
  // The packed sizes 3, 1 and 4 of a.dmp, b.dmp and sos.dll lead to the order b, a, sos: the
  // smallest comes first.
  Add(kDump, u"a.dmp", 3);
  Add(kDump, u"b.dmp", 1);
  Add(kBlueScreen, u"c.dmp", 2);
  Add(kTrace, u"d.log", 1);
  Add(kClrLibrary, u"sos.dll", 4);
  Add(kArchive, u"old.zip", 1);
  packer.AddSystemInformation();
  const ReportArchives archives = packer.Pack();
  EXPECT_THAT(Show(archives.dump.Path()),
              ElementsAre("b.dmp", "a.dmp", "sos.dll", prefix + ".sysinfo.txt"));
  EXPECT_THAT(Show(archives.blueScreen.Path()), ElementsAre("c.dmp", prefix + ".sysinfo.txt"));
  // Crash reports leave this one empty: the trace went into the description beside the dumps, and
  // old.zip into no archive.
  EXPECT_EQ(archives.log.Path(), u"");
  // The archives are still there because their owner lives, but the description that was packed
  // into both has already gone from the folder.
  EXPECT_THAT(TraceFolder(),
              UnorderedElementsAre("a.dmp", "b.dmp", "c.dmp", "d.log", "sos.dll", "old.zip",
                                   prefix + ".dump.zip", prefix + ".bsod.zip"));
  // The file of that name is an archive itself.
  drives.Write(u"C:\\inner.zip", Unzip("-p", archives.dump.Path(), "'*.txt'"));
  // With -p, unzip runs the contents together: "d.log" is what Add wrote into the trace, "machine
  // 1" is what InfoSaver writes for kind 1.
  EXPECT_EQ(Unzip("-p", u"C:\\inner.zip"), "d.logmachine 1");
}

TEST_F(ReportPacking, PutsTracesBesideTheDumpsWithoutTheMachine) {
  Add(kDump, u"a.dmp");
  Add(kTrace, u"d.log");
  // The traces alone are reason enough for the file, though nobody asked for a description of the
  // machine.
  EXPECT_THAT(Show(packer.Pack().dump.Path()), ElementsAre("a.dmp", prefix + ".sysinfo.txt"));
  EXPECT_EQ(progress.front(), std::pair(SendingStage::kPacking, std::uint64_t{0}));
  EXPECT_EQ(progress.back(), std::pair(SendingStage::kPacking, std::uint64_t{100}));
}

TEST_F(ReportPacking, PutsEverythingTogetherForTheSupport) {
  WriteText(u"C:\\repair.txt", kNow, "repair");
  // The file named by this variable is packed as well when everything goes together.
  host.environment->Set(u"OhvSysInfo", u"C:\\repair.txt");
  Add(kDump, u"a.dmp", 1);
  Add(kBlueScreen, u"c.dmp", 2);
  Add(kTrace, u"d.log", 4);
  packer.AddSystemInformation();
  settings.sendType = 1;
  const ReportArchives archives = packer.Pack();
  EXPECT_THAT(
      Show(archives.log.Path()),
      UnorderedElementsAre("a.dmp", "c.dmp", "d.log", "repair.txt", prefix + ".sysinfo.txt"));
  EXPECT_EQ(archives.dump.Path() + archives.blueScreen.Path(), u"");
  // Here the description is plain text and no inner archive, since the traces lie beside it. Its
  // kind is 2, where crash reports ask for 1.
  EXPECT_EQ(Unzip("-p", archives.log.Path(), "'*sysinfo.txt'"), "machine 2");

  settings.sendType = kSendCrashReports;
  settings.reportsFileName = Trace(u"a.dmp");  // which is replaced then
  // A file name of one's own also puts everything into one archive, even for crash reports. Of the
  // five files before, a.dmp is now the target itself, which leaves four.
  EXPECT_EQ(Show(packer.Pack().log.Path()).size(), 4u);
}

TEST_F(ReportPacking, LeavesNothingOfAnAttemptThatHasFailed) {
  Add(kDump, u"a.dmp");
  Add(kBlueScreen, u"b.dmp");
  windows::DeleteFile(Trace(u"b.dmp"));
  // A dump that is gone fails the whole attempt, and no archive for a.dmp stays behind either.
  EXPECT_EQ(PackingEnd(), SendingEnd::kNotPacked);
  EXPECT_THAT(TraceFolder(), ElementsAre("a.dmp"));
}

TEST_F(ReportPacking, DoesWithoutTracesThatAreGoneOrHeld) {
  // A user has named the folder, in which he may only read.
  settings.folders = ReportPlaces({}, folders, {machine->sessions[0].user});
  Add(kDump, u"a.dmp");
  Add(kTrace, u"c.log");
  Add(kTrace, u"d.log");
  Add(kTrace, u"e.log");
  windows::DeleteFile(Trace(u"c.log"));
  windows::File held;
  // Share mode 0 keeps others from opening the file for as long as this handle lives, so it has to
  // outlive Pack.
  ASSERT_TRUE(held.Open(Trace(u"e.log"), windows::GENERIC_WRITE, 0, windows::OPEN_EXISTING));
  const ReportArchives archives = packer.Pack();
  drives.Write(u"C:\\inner.zip", Unzip("-p", archives.dump.Path(), "'*.txt'"));
  // Unlike a missing dump, a trace that is gone or held is just left out.
  EXPECT_EQ(Unzip("-Z1", u"C:\\inner.zip"), "d.log\n");
}

TEST_F(ReportPacking, SaysWhyItFailedAndLeavesNoHalfArchive) {
  Add(kDump, u"a.dmp");
  Add(kDump, u"b.dmp", 1);
  packer.AddSystemInformation();
  // Set only after AddSystemInformation, and still it counts: the saver is run by Pack.
  saver->result = qon::eTimeout;
  EXPECT_EQ(PackingEnd(), SendingEnd::kNoSystemInformation);
  saver->result = qon::sOk;
  isStopped = true;
  EXPECT_EQ(PackingEnd(), SendingEnd::kCancelled);
  // Takes away the entry that AddSystemInformation has appended; b.dmp stays listed, as the
  // failure below shows. Before, the saver noticed the stop, now the packing itself has to.
  settings.files.pop_back();
  EXPECT_EQ(PackingEnd(), SendingEnd::kCancelled);
  isStopped = false;
  windows::DeleteFile(Trace(u"b.dmp"));
  EXPECT_EQ(PackingEnd(), SendingEnd::kNotPacked);
  // A link in place of a dump is not followed but fails the attempt, so the content of its target
  // gets into no archive.
  drives.Link(Trace(u"b.dmp"), u"C:\\Windows\\MEMORY.DMP");
  WriteText(u"C:\\Windows\\MEMORY.DMP", kNow, "secret");
  EXPECT_EQ(PackingEnd(), SendingEnd::kNotPacked);
  EXPECT_THAT(TraceFolder(), UnorderedElementsAre("a.dmp", "b.dmp"));

  host.Remove<ISystemInfoSaver>();
  packer.AddSystemInformation();
  // A missing service shows as an exception of another type, which PackingEnd would not catch.
  EXPECT_THROW(packer.Pack(), qon::GetInterfaceException);
}

TEST_F(ReportPacking, NamesArchivesByTheirSizeAndTheMachine) {
  const std::u16string archive = Trace(u"a.zip");
  EXPECT_EQ(packer.GetUploadName(archive), u"");
  Write(archive, kNow, 0);
  // A file that does not exist and one without content both get no name.
  EXPECT_EQ(packer.GetUploadName(archive), u"");
  Write(archive, kNow, 1234);
  // The size and the machine's id without its braces come between the prefix and the kind of
  // archive.
  EXPECT_EQ(qon::ToUtf8(packer.GetUploadName(archive)), prefix + ".1234.1C2F90B4.dump.zip");
  settings.sendType = 1;
  machineId->result = qon::eNotFound;
  Write(archive, kNow, 0xFFFFFFFF);
  // The size is written as a signed number of 32 bits, so 0xFFFFFFFF becomes -1. The id that could
  // not be had leaves nothing between its two dots, although the fake has filled it in.
  EXPECT_EQ(qon::ToUtf8(packer.GetUploadName(archive)), prefix + ".-1..log.zip");
}

}  // namespace
}  // namespace bl
