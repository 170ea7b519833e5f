#include "wud_platform/src/orvik/anti_phishing_integration.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

struct Listener final : qon::Object<IAntiPhishingEvents> {
  result_t OnPhishingDetected(std::uint32_t process, const std::u16string& url,
                              const std::u16string& target, PhishingDetectType type) override {
    told.push_back(url + u" for " + target + u" " + char16_t(u'0' + process) + u" " +
                   char16_t(u'0' + static_cast<int>(type)));
    return qon::sOk;
  }
  result_t OnLatePhishingDetected(std::uint32_t value, const std::u16string& url) override {
    told.push_back(url + u" late " + char16_t(u'0' + value));
    return qon::sOk;
  }
  std::vector<std::u16string> told;
};

TEST(AntiPhishingIntegrationLogic, PassesOnWhatWasDetected) {
  TestEnvironment host;
  const auto logic = MakeLogic<AntiPhishingIntegrationLogic>(host.Environment());
  const auto listener = qon::MakeObject<Listener>();
  logic->Subscribe(listener.Get());
  for (const std::uint32_t type : {3u, 7u}) {
    tessel::cAPhishExPhishingDetect detection{
        .url = u"bad", .processId = 5, .detectType = type, .targetUrl = u"bank"};
    host.tessel.Send(tessel::kPhishingClass, type, qon::RecordRef(detection));
  }
  tessel::cAntiPhishingLateAskAction late;
  late.m_sUrl = u"bad";
  late.value796 = 4;
  EXPECT_EQ(host.tessel.Send(tessel::kLatePhishingClass, 0, qon::RecordRef(late)), 1);
  EXPECT_NE(host.tessel.Send(tessel::kLatePhishingClass, 1, qon::RecordRef(late)), 1);
  host.tessel.Send(tessel::kLatePhishingClass, 0);
  host.tessel.Send(tessel::kPhishingClass, 0);
  EXPECT_THAT(listener->told, ElementsAre(u"bad for bank 5 3", u"bad for bank 5 0", u"bad late 4"));
}

}  // namespace
}  // namespace bl
