/*
 * Writes files into a made-up machine, runs the collection and then the arrangement over them, and
 * compares the names that come out, with their order. The cases differ in whether a crash came
 * before, in what was shown already, and in what the machine has: a folder for traces, a .NET
 * runtime, large dumps. Within a case the same scanner and host serve all calls, so the trace text
 * gathers what earlier calls wrote.
 */
#include "report_collection.h"

#include <gmock/gmock.h>

#include "platform/testing/host.h"
#include "platform/windows/file.h"
#include "wud_platform/src/bl_lib/logic/error_report/testing/crashed_machine.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr std::uint64_t kMebibyte = 1 << 20;

// The headers of a library and its version, as far as anybody reads them.
std::string Library(std::uint32_t imageSize, std::uint32_t timeStamp) {
  // A PE file keeps the offset of its "PE" signature at 0x3C. Counted from the signature, the time
  // stamp lies at 8, and the image size at 4 + 20 + 56 = 80, behind the signature, the file header
  // and the first fields of the optional header.
  const std::uint32_t header = 0x40;
  std::string image(0x100, '\0');
  image.replace(0, 2, "MZ");
  std::memcpy(&image[0x3C], &header, sizeof header);
  image.replace(header, 4, std::string("PE\0\0", 4));
  std::memcpy(&image[header + 8], &timeStamp, sizeof timeStamp);
  std::memcpy(&image[header + 80], &imageSize, sizeof imageSize);
  const std::u16string key = u"VS_VERSION_INFO";
  // The signature of the fixed version block, its own version, and then the file version in two
  // words of two halves each: 4 and 7, 3324 and 0, which reads as 4.7.3324.0.
  const std::uint32_t version[] = {0xFEEF04BD, 0x10000, 4 << 16 | 7, 3324 << 16, 0, 0};
  return image + std::string(reinterpret_cast<const char*>(key.data()), key.size() * 2) +
         std::string(2, '\0') + std::string(reinterpret_cast<const char*>(version), sizeof version);
}

class ReportCollection : public CrashedMachine, public ::testing::Test {
 protected:
  // With since at 0 each file counts as new, and with nothing shown before, the order is the one
  // that the collection itself gives.
  std::vector<std::string> Collect(bool isAfterCrash, qon::FileTime since = 0) {
    ReportFiles files =
        CollectNewReportFiles(scanner, folders, since, isAfterCrash, host.tracer.Get());
    return NamesOf(ArrangeReportFiles(std::move(files), {}, host.tracer.Get()));
  }
  void WriteFramework() {
    for (const std::u16string name : {u"clr.dll", u"sos.dll", u"mscordacwks.dll"}) {
      drives.Write(u"C:\\Windows\\Microsoft.NET\\Framework\\v4.0.30319\\" + name,
                   Library(0x1000, 0xFF));
    }
  }

  fake::Host host;
  ReportFileScanner scanner{host.Locator(), host.tracer.Get()};
};

// setup.log belongs to no crash, so it stays out of both searches after a crash. The log of the
// service is taken as soon as a dump with the same beginning of its name lies beside it.
TEST_F(ReportCollection, TakesTracesOnlyWithTheCrashesThatTheyExplain) {
  Write(Trace(u"setup.log"), kNow);
  Write(Trace(u"QIV.16.0.1.596_05.03_14.07_7.SVC.log"), kNow);
  EXPECT_THAT(Collect(true), IsEmpty());
  Write(Trace(u"QIV.16.0.1.596_05.03_14.07_7.SVC.dmp"), kNow);
  Write(Trace(u"QIV.16.0.1.596_05.03_14.07_7.GUI.log.zip"), kNow);
  // A power cut has ended their sending. The user may have changed his mind since.
  for (const std::u16string name : {u"dump.zip", u"bsod.zip", u"log.zip"}) {
    Write(Trace(u"QIV.16.0.1.596_05.03_14.07_7." + name), kNow);
  }
  Write(u"C:\\Windows\\Minidump\\030715-01.dmp", kNow - kMinute);
  EXPECT_THAT(
      Collect(true),
      ElementsAre("030715-01.dmp", "QIV.16.0.1.596_05.03_14.07_7.GUI.log.zip",
                  "QIV.16.0.1.596_05.03_14.07_7.SVC.dmp", "QIV.16.0.1.596_05.03_14.07_7.SVC.log"));
  // Without a crash setup.log joins the other four, while the three finished archives still stay
  // out.
  EXPECT_EQ(Collect(false).size(), 5u);
  // A file written exactly at the last time is not new, and the minidump is a minute older still.
  EXPECT_THAT(Collect(false, kNow), IsEmpty());
}

TEST_F(ReportCollection, EndsBeforeOneGibibyteInTheArchive) {
  // A dump is expected to shrink to a quarter, so the factor 4 makes these 700, 400, 200, 124 and
  // 124 MiB in the archive. 700 + 400 is too much, but the search goes on: 700 + 200 = 900 fits,
  // 900 + 124 reaches 1024 exactly and is refused, and one byte less fits.
  Write(Trace(u"1.dmp"), kNow, 4 * 700 * kMebibyte);
  Write(Trace(u"2.dmp"), kNow, 4 * 400 * kMebibyte);
  Write(Trace(u"3.dmp"), kNow, 4 * 200 * kMebibyte);
  Write(Trace(u"4.dmp"), kNow, 4 * 124 * kMebibyte);
  Write(Trace(u"5.dmp"), kNow, 4 * 124 * kMebibyte - 4);
  EXPECT_THAT(Collect(true), ElementsAre("1.dmp", "3.dmp", "5.dmp"));
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("2.dmp skipped because already collected info exceeds limits"));
}

TEST_F(ReportCollection, PutsNewFilesBehindThoseThatAreShown) {
  const auto files = [](std::initializer_list<const char16_t*> names) {
    ReportFiles all;
    for (const char16_t* name : names) all.push_back({.path = name, .packedSize = 300 * kMebibyte});
    return all;
  };
  // "gone" is no longer among the files and is passed over. Three files of 300 MiB make 900, so
  // "b", which comes last, would bring 1200 and falls out.
  const ReportFiles shown = files({u"c", u"gone", u"a"});
  EXPECT_THAT(NamesOf(ArrangeReportFiles(files({u"new", u"a", u"b", u"c"}), shown, nullptr)),
              ElementsAre("c", "a", "new"));
}

TEST_F(ReportCollection, AddsTheRuntimeToAFullDumpOfTheUserInterface) {
  WriteFramework();
  Write(Trace(u"a.gui.dmp"), kNow);
  EXPECT_THAT(Collect(true), ElementsAre("a.gui.dmp"));
  Write(Trace(u"b.gui.full.dmp"), kNow);
  EXPECT_THAT(Collect(false), ElementsAre("a.gui.dmp", "b.gui.full.dmp"));
  // Both the word "full" in the name and the crash are needed. clr.dll is only described in
  // clr.ini and does not travel itself, unlike the other two libraries.
  EXPECT_THAT(Collect(true),
              ElementsAre("a.gui.dmp", "b.gui.full.dmp", "clr.ini", "sos.dll", "mscordacwks.dll"));
  // Size and time stamp are written as hexadecimal digits without a prefix: 0x1000 and 0xFF.
  EXPECT_EQ(windows::ReadWholeFile(Trace(u"clr.ini")),
            "[clr_info]\r\nimageSize=1000\r\ntimestamp=ff\r\nversionString=4.7.3324.0");
}

TEST_F(ReportCollection, LeavesOthersAloneWhereThereIsNoFolderForTraces) {
  // Now the folder with the traces is not the product's own, so a file counts only by a name that
  // the product forms. The dump b.gui.full.dmp, which is taken elsewhere, is left alone here like
  // the photos.
  SetProduct(u"TraceRoot", u"C:\\Missing");
  WriteFramework();
  const std::u16string dump = u"QIV.16.0.1.596_05.03_14.07_7.GUI.FULL.dmp";
  for (const std::u16string& name : {dump, std::u16string(u"b.gui.full.dmp"),
                                     std::u16string(u"photos.zip"), std::u16string(u"diary.log")}) {
    Write(Trace(name), kNow);
  }
  EXPECT_THAT(Collect(false), ElementsAre(qon::ToUtf8(dump)));
  EXPECT_THAT(Collect(true), ElementsAre(qon::ToUtf8(dump)));
  // The dump that is taken is a full one of the user interface, yet nothing is written into a
  // folder that may be somebody else's.
  EXPECT_FALSE(IsThere(Trace(u"clr.ini")));
}

TEST_F(ReportCollection, GoesOnWithoutARuntime) {
  Write(Trace(u"a.gui.full.dmp"), kNow);
  EXPECT_THAT(Collect(true), ElementsAre("a.gui.full.dmp"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("300 Failed to get file info, path C:\\Windows\\"));
  // With clr.dll alone its description can be made; the two libraries that are missing are left
  // out without harm to the rest.
  drives.Write(u"C:\\Windows\\Microsoft.NET\\Framework\\v4.0.30319\\clr.dll", Library(1, 1));
  EXPECT_THAT(Collect(true), ElementsAre("a.gui.full.dmp", "clr.ini"));
}

}  // namespace
}  // namespace bl
