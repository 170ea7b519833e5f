#include "application_verifier_controller.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/packed_io.h"
#include "platform/windows/file_security.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr std::uint32_t kNow = 1425719102;  // the clock's

struct RebootCounters final : qon::Object<IRebootCounters> {
  std::uint32_t GetRebootsSinceInstall() override { return reboots; }
  std::uint32_t reboots = 3;
};

class ApplicationVerifierControllerTest : public ::testing::Test {
 protected:
  ApplicationVerifierControllerTest() {
    host.environment->Set(u"Data", u"C:\\Data");
    host.environment->Set(u"PCID", u"{00000005-0000-0000-0000-000000120100}");  // 79
  }
  void Write(const std::string& elements) {
    drives.Write(u"C:\\Data\\csprmz.xms", fake::Pack("<record>" + elements + "</record>"));
  }
  static std::string Params(std::uint32_t until, int percent) {
    return "<AppVerifierSpecialUpdatableParams type=\"node\"><UntilPeriod>" +
           std::to_string(until) +
           "</UntilPeriod><PageHeapRandomProbability>7</PageHeapRandomProbability>"
           "<ProbabilityPercent>" +
           std::to_string(percent) + "</ProbabilityPercent></AppVerifierSpecialUpdatableParams>";
  }
  std::vector<std::string> Start() {
    host.calls->Take();
    host.tracer->Clear();
    host.signals->OnStartup(true);
    return host.calls->Take();
  }

  fake::StoppedClock clock;
  fake::DriveRoot drives;
  TestEnvironment host;
  const qon::objptr_t<RebootCounters> counters = qon::MakeObject<RebootCounters>();
  const qon::objptr_t<ApplicationVerifierController> controller =
      MakeLogic<ApplicationVerifierController>(host.Environment(), counters);
};

TEST_F(ApplicationVerifierControllerTest, ChecksTheMachinesThatTheMakerChose) {
  const std::string on = "SetPageHeapMode " + std::to_string(kNow) + " 7";
  const struct {
    std::string elements;
    std::uint32_t reboots;
    std::string call;
    const char* trace;
  } cases[] = {
      {Params(kNow, 80), 3, on, "AppVerifier on with PageHeapRandomProbability 7"},
      {Params(0, 0) + Params(kNow, 80), 3, on, "AppVerifier on"},
      {Params(kNow - 1, 80), 3, "SetPageHeapMode 0 0", "off because untilPeriod is 1425719101"},
      {Params(kNow, 79), 3, "SetPageHeapMode 0 0", "off because of percent 79"},
      {Params(kNow, 80), 2, "SetPageHeapMode 0 0", "off because there was 2 reboots"},
      {"<AppVerifierSpecialUpdatableParams/>", 3, "SetPageHeapMode 0 0", "untilPeriod is 0"},
  };
  for (const auto& c : cases) {
    Write(c.elements);
    counters->reboots = c.reboots;
    EXPECT_THAT(Start(), ElementsAre(c.call)) << c.elements;
    EXPECT_THAT(host.tracer->Text(), HasSubstr(c.trace));
  }
}

TEST_F(ApplicationVerifierControllerTest, ChoosesMachinesWithoutAnIdLast) {
  host.environment->Set(u"PCID", u"");
  Write(Params(kNow, 99));
  EXPECT_THAT(Start(), ElementsAre("SetPageHeapMode 0 0"));
}

TEST_F(ApplicationVerifierControllerTest, LeavesAllAsItIsWithoutParameters) {
  EXPECT_THAT(Start(), IsEmpty());
  EXPECT_THAT(host.tracer->Text(), HasSubstr("Can't unsqueeze base file C:\\Data\\csprmz.xms"));
  Write("<Other>1</Other>");
  EXPECT_THAT(Start(), IsEmpty());
  drives.Write(u"C:\\Data\\csprmz.xms", fake::Pack("<record"));
  EXPECT_THAT(Start(), IsEmpty());
  EXPECT_THAT(host.tracer->Text(), HasSubstr("Failed to parse config"));
  drives.Write(u"C:\\Data\\csprmz.xms", "not packed");
  EXPECT_THAT(Start(), IsEmpty());
  Write(Params(kNow, 80));
  windows::SetFileOwner(u"C:\\Data\\csprmz.xms", *windows::ConvertStringSidToSid(u"S-1-5-21-7"));
  EXPECT_THAT(Start(), IsEmpty()) << "whoever is logged on may add a file there";
}

}  // namespace
}  // namespace bl
