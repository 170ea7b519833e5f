/*
 * Both halves of the matching are tested: reading process and component out of a name, and
 * choosing traces for given dumps. The second half works on one fixed list of traces. Their times
 * are small numbers, so each expectation can be worked out by hand.
 */
#include "related_traces.h"

#include <gmock/gmock.h>

#include "wud_platform/src/bl_lib/logic/error_report/testing/crashed_machine.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(ReportFileOrigins, StandInTheNames) {
  const struct {
    std::u16string path;
    std::string origin;
  } cases[] = {
      {u"C:\\Traces\\QIV.16.0.1.596_05.03_14.07_1234.GUI.FULL.dmp", "1234 gui"},
      {u"C:\\Traces\\QIV.16.0.1.596c beta.2_05.03_14.07_088.Eng.log", "88 eng"},
      {u"C:\\Traces\\QIV.16.0.1.596_05.03_14.07_4294967295.svc", "4294967295 svc"},
      {u"C:\\Traces\\QIV.16.0.1.596_05.03_14.07_4294967296.svc", ""},
      {u"C:\\Traces\\QIV.16.0.1.596_05.03_14.07_1234.dm", ""},
      {u"C:\\Traces\\QIV.16.0.1_05.03_14.07_1234.GUI.dmp", ""},
      {u"C:\\Traces\\QIV.16.0.1.596_05.03_14.07_.GUI.dmp", ""},
      {u"C:\\Traces\\QIV.16.0.1.596_0503_14.07_1234.GUI.dmp", ""},
      {u"C:\\Logs.old\\QIV.16.0.1.596_05.03_14.07_1234.GUI.dmp", ""},
      {u".16.0.1.596_05.03_14.07_1234.GUI.dmp", ""},
      {u"C:\\Traces\\setup.log", ""},
      {u"", ""},
  };
  // An empty origin stands for a name that is refused, such as one with a process number beyond 32
  // bits, an ending of two characters, a version of three numbers instead of four, or a folder
  // with a dot.
  for (const auto& c : cases) {
    const auto origin = GetReportFileOrigin(c.path);
    EXPECT_EQ(
        origin ? std::to_string(origin->processId) + " " + qon::ToUtf8(origin->component) : "",
        c.origin)
        << qon::ToUtf8(c.path);
  }
}

ReportFileRecord File(ReportFileKind kind, const std::string& origin, qon::FileTime time) {
  return {.kind = kind,
          .path = qon::FromUtf8("C:\\QIV.16.0.1.596_05.03_14.07_" + origin),
          .creationTime = time};
}

class RelatedTraces : public ::testing::Test {
 protected:
  using Dumps = std::vector<std::pair<std::string, qon::FileTime>>;

  // What stands behind the common part of the names.
  std::vector<std::string> Select(const Dumps& dumps, ReportFileKind kind = ReportFileKind::kDump) {
    ReportFiles files;
    for (const auto& [origin, time] : dumps) files.push_back(File(kind, origin, time));
    std::vector<std::string> selected = NamesOf(SelectRelatedTraces(files, traces));
    for (std::string& name : selected) name = name.substr(name.rfind('_') + 1);
    return selected;
  }

  // The times are not in order, svc has two traces at 20, and process 7 occurs under both gui and
  // svc, so that time, component and position each matter.
  const ReportFiles traces = {File(ReportFileKind::kTrace, "7.gui.log", 50),
                              File(ReportFileKind::kTrace, "7.gui.2.log", 5),
                              File(ReportFileKind::kTrace, "8.gui.log", 10),
                              File(ReportFileKind::kTrace, "7.svc.log", 10),
                              File(ReportFileKind::kTrace, "9.svc.log", 20),
                              File(ReportFileKind::kTrace, "6.svc.log", 20),
                              File(ReportFileKind::kTrace, "9.svc.3.log", 30),
                              File(ReportFileKind::kTrace, "5.eng.log", 40)};
};

TEST_F(RelatedTraces, AreThoseOfTheProcessAndTheLastOnesOfOthersBefore) {
  EXPECT_THAT(Select({}), IsEmpty());
  // At 30 the gui trace of 50 counts because it is the process's own. The svc trace of 30 is not
  // before the crash, and of the two at 20 the first listed is taken.
  EXPECT_THAT(Select({{"7.GUI.dmp", 30}}), ElementsAre("7.gui.log", "7.gui.2.log", "9.svc.log"));
  EXPECT_THAT(Select({{"7.GUI.dmp", 41}}),
              ElementsAre("7.gui.log", "7.gui.2.log", "9.svc.3.log", "5.eng.log"));
  EXPECT_THAT(Select({{"7.GUI.dmp", 1}}), ElementsAre("7.gui.log", "7.gui.2.log"));
}

TEST_F(RelatedTraces, FollowTheFirstDumpsComponentAndTheLastOnesTime) {
  // Component gui comes from the first dump and time 21 from the second, so the svc trace of 20 is
  // the last one before; a time of 11 would give the one of 10.
  EXPECT_THAT(Select({{"7.GUI.dmp", 11}, {"7.SVC.dmp", 21}, {"7.GUI.dmp", 1}}),
              ElementsAre("7.gui.log", "7.gui.2.log", "9.svc.log"));
}

TEST_F(RelatedTraces, AreAllThatWereThereAtABlueScreen) {
  // The later of the two times counts, and traces from that very moment, 10, are included.
  EXPECT_THAT(Select({{"030715-01.dmp", 1}, {"030715-02.dmp", 10}}, ReportFileKind::kBlueScreen),
              ElementsAre("7.gui.2.log", "8.gui.log", "7.svc.log"));
}

}  // namespace
}  // namespace bl
