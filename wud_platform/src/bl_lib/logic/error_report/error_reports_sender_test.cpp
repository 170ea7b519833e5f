/*
 * Runs the sender against a fake machine and compares the events it tells, and the files it
 * leaves, with what is expected. Events writes every call into one list, so the order across the
 * kinds of event is checked too. Every report is saved to a file the user chose, so nothing is
 * uploaded. Run works in the test's own thread, and the list is complete when it returns.
 */
#include "error_reports_sender.h"

#include <gmock/gmock.h>

#include "platform/testing/file_names.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/host.h"
#include "wud_platform/src/bl_lib/logic/error_report/testing/crashed_machine.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

struct Events final : qon::Object<IErrorReportsSenderEvents> {
  result_t OnStage(std::uint32_t stage) override { return Add("stage", stage); }
  result_t OnProgress(std::uint32_t percent) override {
    // Without a system description packing takes 40 percent from 5 on, so 45 means it is done: 5 +
    // 100 * 40 / 100. The hook runs inside Run, before the archive is copied to the user's file
    // and the sources are deleted.
    if (percent == 45 && onPacked) onPacked();
    return Add("percent", percent);
  }
  result_t OnFinished(std::uint32_t code) override { return Add("end", code); }
  result_t Add(const std::string& event, std::uint32_t number) {
    events.push_back(event + " " + std::to_string(number));
    return qon::sOk;
  }
  std::vector<std::string> events;
  std::function<void()> onPacked;
};

class SenderTest : public CrashedMachine, public ::testing::Test {
 protected:
  std::vector<std::string> Send(bool shouldSendSystemInfo) {
    // Written anew for each call, since a successful run deletes it.
    Write(Trace(u"a.dmp"), kNow);
    const auto events = qon::MakeObject<Events>();
    ErrorReportsSender sender(host.Locator(), *events,
                              {.files = {{.path = Trace(u"a.dmp"), .size = 4096}},
                               .reportsFileName = u"C:\\reports.zip",
                               .shouldSendSystemInfo = shouldSendSystemInfo});
    sender.Run();
    // Run has already set the event that Stop waits for, so this returns. A second Run is refused
    // even then.
    sender.Stop();
    EXPECT_THROW(sender.Run(), qon::CheckFailedException);
    return events->events;
  }
  fake::Host host;
};

TEST_F(SenderTest, TellsHowFarItIs) {
  host.Register<ISystemInfoSaver>(qon::MakeObject<InfoSaver>());
  EXPECT_THAT(Send(false), ElementsAre("stage 1", "percent 0", "stage 3", "percent 5", "percent 45",
                                       "stage 0", "percent 100", "end 6"));
  // The description ends at 5 + 50 = 55, where packing begins, so 55 is told once. Then 74 is 55 +
  // 95 * 20 / 100, rounded down.
  EXPECT_THAT(Send(true),
              ElementsAre("stage 1", "percent 0", "stage 2", "percent 5", "percent 55", "stage 3",
                          "percent 74", "percent 75", "stage 0", "percent 100", "end 6"));
}

TEST_F(SenderTest, TellsWhatHasFailed) {
  // No ISystemInfoSaver is registered here, so the end is a failed result code and not a
  // SendingEnd.
  EXPECT_THAT(Send(true), ElementsAre("stage 1", "percent 0", "stage 2", "percent 5", "stage 5",
                                      "percent 100", "end 2147483649"));
}

// Nor when its writer lets go of it right after.
TEST_F(SenderTest, NeverDeletesWhatItCouldNotPack) {
  const std::u16string log = Trace(u"b.log"), report = u"C:\\reports.zip";
  for (const bool hasOther : {true, false}) {
    Write(Trace(u"a.dmp"), kNow);
    Write(log, kNow);
    windows::DeleteFile(report);
    windows::File held;
    // Share mode 0 keeps everybody else from opening the log until the hook closes it; after that,
    // deleting it would succeed.
    ASSERT_TRUE(held.Open(log, windows::GENERIC_WRITE, 0, windows::OPEN_EXISTING));
    const auto events = qon::MakeObject<Events>();
    events->onPacked = [&] { held.Close(); };
    SendSettings settings{.files = {{.kind = ReportFileKind::kTrace, .path = log, .size = 4096}},
                          .reportsFileName = report};
    if (hasOther) settings.files.push_back({.path = Trace(u"a.dmp"), .size = 4096});
    ErrorReportsSender(host.Locator(), *events, settings).Run();
    EXPECT_EQ(events->events.back(), hasOther ? "end 6" : "end 3");
    EXPECT_EQ(IsThere(report) ? Unzip("-Z1", report) : "", hasOther ? "a.dmp\n" : "");
    // In the second round the dump is not among the settings, so it stays.
    EXPECT_EQ(IsThere(Trace(u"a.dmp")), !hasOther);
    EXPECT_TRUE(IsThere(log));
  }
}

// On the drive that he has chosen.
TEST_F(SenderTest, LeavesTheUserHisFormerReportWhereThereIsNoRoomForANewOne) {
  Write(Trace(u"a.dmp"), kNow);
  drives.Write(u"C:\\Saved\\reports.zip", "former");
  std::optional<fake::FullDisk> disk;
  const auto events = qon::MakeObject<Events>();
  // The disk fills up only after packing, so it is the copy beside the former report that fails.
  events->onPacked = [&] { disk.emplace(); };
  ErrorReportsSender(host.Locator(), *events,
                     {.files = {{.path = Trace(u"a.dmp"), .size = 4096}},
                      .reportsFileName = u"C:\\Saved\\reports.zip"})
      .Run();
  disk.reset();
  EXPECT_EQ(events->events.back(), "end 3");
  EXPECT_EQ(windows::ReadWholeFile(u"C:\\Saved\\reports.zip"), "former");
  // The temporary copy is made in this same folder and must be gone too.
  EXPECT_EQ(fake::FileNames(u"C:\\Saved\\*").size(), 1u);
  EXPECT_TRUE(IsThere(Trace(u"a.dmp")));
}

}  // namespace
}  // namespace bl
