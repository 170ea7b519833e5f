/*
 * Runs the two questions of sending, whether it is wanted and whether it worked, against a fake
 * host whose policy, transport and counter can be set up or taken away. Each test has a host of
 * its own, so consent given in one doesn't reach the next.
 */
#include "common/statistics_sending.h"

#include <gmock/gmock.h>

#include "platform/testing/host.h"
#include "platform/testing/statistics_send_policy.h"
#include "platform/testing/statistics_transport.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/nyq_info.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct PageViews {
  // Eight digits with a zero in front, so that the name "0xf2f0f07" shows the zero being dropped.
  static constexpr qon::SerialId serid = 0x0F2F0F07;
  std::uint32_t count = 0;
  QON_FIELDS(PageViews, count)
};
QON_RECORD(PageViews)

struct User final : qon::Object<INyqMembershipCheck, IEula> {
  // Both answers start as yes, so that a test can turn off one at a time.
  bool takesPart = true;
  bool hasAccepted = true;
  qon::result_t CheckMembership() override { return takesPart ? qon::sOk : qon::sFalse; }
  qon::result_t IsAccepted(bool& accepted) override {
    accepted = hasAccepted;
    return qon::sOk;
  }
};

TEST(StatisticsSending, NeedsTheConsentOfTheUser) {
  fake::Host host;
  EXPECT_FALSE(IsStatisticsSendNeeded(host.Locator(), u"0x1"));  // nobody has asked him

  const auto user = qon::MakeObject<User>();
  // User has two interfaces as bases; the cast says which of them is registered under the id.
  host.Register(INyqMembershipCheck::iid, static_cast<INyqMembershipCheck*>(user.Get()));
  host.Register(IEula::iid, static_cast<IEula*>(user.Get()));
  EXPECT_TRUE(IsStatisticsSendNeeded(host.Locator(), u"0x1"));
  user->takesPart = false;
  EXPECT_FALSE(IsStatisticsSendNeeded(host.Locator(), u"0x1"));
  // Set back to yes, so that the refusal below can only come from the agreement.
  user->takesPart = true;
  user->hasAccepted = false;
  EXPECT_FALSE(IsStatisticsSendNeeded(host.Locator(), u"0x1"));

  auto& policy = host.Get<fake::StatisticsSendPolicy>();
  policy.GiveConsent();
  policy.Refuse(u"ErrorWatch");
  EXPECT_TRUE(IsStatisticsSendNeeded(host.Locator(), u"0x1"));
  EXPECT_FALSE(IsStatisticsSendNeeded(host.Locator(), u"ErrorWatch"));
  // Consent was given above, but without a policy to ask, the answer is no.
  host.Remove<qon::IStatisticsSendPolicy>();
  EXPECT_FALSE(IsStatisticsSendNeeded(host.Locator(), u"0x1"));
}

TEST(StatisticsSending, HandsOverTheRecordAndItsName) {
  fake::Host host;
  host.Get<fake::StatisticsSendPolicy>().GiveConsent();
  auto& transport = host.Get<fake::StatisticsTransport>();
  const std::u16string name = GetStatisticsName(PageViews::serid);
  EXPECT_EQ(name, u"0xf2f0f07");

  EXPECT_TRUE(SendStatistics(host.Locator(), PageViews{7}, name));
  // Taking also empties the list, so later checks see only what came after.
  const auto sent = transport.Take();
  ASSERT_EQ(sent.size(), 1u);
  EXPECT_EQ(sent[0].name, name);
  EXPECT_EQ(sent[0].As<PageViews>().count, 7u);
  EXPECT_THAT(transport.TakeReportedNames(), ElementsAre(name));

  // A failing transport must not be counted: the list of reported names stays empty. The empty
  // record is turned away before the transport is asked at all.
  transport.result = qon::eNotReady;
  EXPECT_FALSE(SendStatistics(host.Locator(), PageViews{8}, name));
  EXPECT_FALSE(SendStatistics(host.Locator(), qon::RecordRef(), name));
  EXPECT_THAT(transport.TakeReportedNames(), IsEmpty());
}

TEST(StatisticsSending, KeepsTheRecordOfAUserWhoHasLeftMeanwhile) {
  fake::Host host;
  // This host never got consent, so the check inside SendStatistics itself stops the record.
  EXPECT_FALSE(SendStatistics(host.Locator(), PageViews{7}, u"views"));
  EXPECT_THAT(host.Get<fake::StatisticsTransport>().Take(), IsEmpty());
}

TEST(StatisticsSending, DoesWithoutNamesButNotWithoutTheCounter) {
  fake::Host host;
  host.Get<fake::StatisticsSendPolicy>().GiveConsent();
  auto& transport = host.Get<fake::StatisticsTransport>();
  // Now the record goes through plain Send, which carries no name; the counter still gets it.
  host.Remove<qon::INamedStatisticsTransport>();
  EXPECT_TRUE(SendStatistics(host.Locator(), PageViews{1}, u"views"));
  const auto sent = transport.Take();
  ASSERT_EQ(sent.size(), 1u);
  EXPECT_EQ(sent[0].name, u"");
  EXPECT_THAT(transport.TakeReportedNames(), ElementsAre(u"views"));

  // The missing counter must stop the record before the transport sees it.
  host.Remove<qon::IStatisticsSentSink>();
  EXPECT_FALSE(SendStatistics(host.Locator(), PageViews{2}, u"views"));
  EXPECT_THAT(transport.Take(), IsEmpty());
}

}  // namespace
}  // namespace bl
