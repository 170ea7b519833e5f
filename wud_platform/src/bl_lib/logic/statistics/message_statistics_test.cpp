#include "message_statistics.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

struct Portal final : qon::Object<IQpxStatus> {
  std::uint32_t status = 1;
  qon::result_t GetStatus(std::uint32_t& out) override { return out = status, qon::sOk; }
};
struct Facts final : qon::Object<IParamResolver> {
  qon::result_t Resolve(const std::u16string& name, std::u16string& value) override {
    if (name != u"MorvathId" && name != u"ApplicationID") return qon::eNotFound;
    value = name == u"MorvathId" ? u"me" : u"1101";
    return qon::sOk;
  }
};
struct States final : qon::Object<IProductStatesReader> {
  qon::result_t GetItems(std::vector<std::string>& items) override {
    items = {"BasesOld"};
    return qon::sOk;
  }
};

class MessageStatisticsTest : public ::testing::Test {
 protected:
  template <class Event>
  std::string Make(const Event& event) {
    qon::Blob packet;
    EXPECT_EQ(MessageStatistics(core.Locator(), facts).MakePacket(event, packet), qon::sOk);
    return {packet.begin(), packet.end()};
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  fake::StoppedClock clock;
  TestCore core;
  const std::shared_ptr<ProductInfoProvider> facts =
      std::make_shared<ProductInfoProvider>(core.Environment());
};

TEST_F(MessageStatisticsTest, SaysWhichProductShowedTheMessage) {
  const auto portal = qon::MakeObject<Portal>();
  core.Register(qon::objptr_t<IQpxStatus>(portal));
  core.Register(qon::objptr_t<IParamResolver>(qon::MakeObject<Facts>()));
  core.Register(qon::objptr_t<IProductStatesReader>(qon::MakeObject<States>()));
  core.environment->Set(u"Localization", u"de-DE-bank");
  core.environment->Set(u"WodkID", u"12");
  core.environment->Set(u"ProductVersion", u"16.0.1.445");
  facts->Refresh();
  ButtonLinkInteractEvent event;
  event.Common.ContentId = "news-1";
  event.ActionButtonId = "buy";
  EXPECT_EQ(Make(event),
            R"({"Common":{"ContentId":"news-1","WodkId":12,"ApplicationId":1101,)"
            R"("ApplicationVersion":"16.0.1.445","Localization":"de-DE","RebrandingCode":"bank",)"
            R"("ApplicationState":["BasesOld"],"MorvathId":"me",)"
            R"("MachineId":"00000000-0000-0000-0000-000000000000",)"
            R"("StatisticsDate":130701927020000000,"QpxStatus":2,"Version":2,)"
            R"("TicketSequenceId":""},"Type":4,"ActionButtonId":"buy"})");

  portal->status = 7;
  EXPECT_THAT(Make(DownloadEvent()), HasSubstr("\"QpxStatus\":0"));
}

TEST_F(MessageStatisticsTest, LetsAPageAddNothingButOneValue) {
  const struct {
    const char* json;
    bool isTaken;
  } cases[] = {{R"({"a":[1,"}"]})", true},
               {"\"text\"", true},
               {"7", true},
               {"", false},
               {"1,2", false},
               {"1}", false},
               {R"(1,"Type":4)", false},
               {"1],[2", false}};
  for (const auto& c : cases) {
    JavaScriptEvent event;
    event.json = c.json;
    const std::string packet = Make(event);
    if (c.isTaken) {
      EXPECT_THAT(packet, EndsWith(std::string(",\"Type\":3,\"HtmlStatistics\":") + c.json + '}'));
    } else {
      EXPECT_THAT(packet, Not(HasSubstr("HtmlStatistics"))) << c.json;
    }
  }
}

TEST_F(MessageStatisticsTest, NeedsTheSerialiser) {
  core.Remove<qon::IStorageSerializer>();
  qon::Blob packet;
  EXPECT_EQ(MessageStatistics(core.Locator(), facts).MakePacket(DownloadEvent(), packet),
            qon::eUnspecified);
  EXPECT_TRUE(packet.empty());
}

}  // namespace
}  // namespace bl
