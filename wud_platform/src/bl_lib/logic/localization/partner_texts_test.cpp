// The components that give what the configurations of partners hold.
#include <gmock/gmock.h>

#include "agreements.h"
#include "platform/testing/secure_banking.h"
#include "resources_provider.h"
#include "user_interaction_link_info.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

class PartnerTexts : public ::testing::Test {
 protected:
  void SetPartners() {
    core.Get<fake::BankConfigurations>().Set({
        {.id = {1},
         .url = u"https://one.example/start",
         .localizationId = u"one",
         .link = u"link1",
         .agreementFile = u"C:\\one.txt"},
        {.url = u"https://two.example",
         .urls = {u"https://", u"https://pay.two.example/x"},
         .localizationId = u"two",
         .link = u"link2",
         .alternativeLink = u"other2",
         .resource4 = u"text"},
    });
  }

  TestCore core;
};

TEST_F(PartnerTexts, AgreementsAreAddedToTheList) {
  const auto files = MakeLogic<Agreements>(core.Environment());
  std::vector<AgreementInfo> list;
  EXPECT_EQ(files->GetAgreementFiles(list), qon::eNotFound);
  SetPartners();
  EXPECT_EQ(files->GetSecondAgreementFiles(list), qon::eNotFound);
  EXPECT_EQ(files->GetAgreementFiles(list), qon::sOk);
  EXPECT_EQ(files->GetSecondAgreementFiles(list), qon::sOk);
  ASSERT_EQ(list.size(), 1u);
  EXPECT_EQ(list[0].locale, u"one");
  EXPECT_EQ(list[0].path, u"C:\\one.txt");
}

TEST_F(PartnerTexts, ResourcesAreThoseOfTheSite) {
  const auto provider = MakeLogic<ResourcesProvider>(core.Environment());
  CustomizedResources resources;
  core.Get<fake::BankConfigurations>().Set({{.localizationId = u"without an address"}});
  EXPECT_EQ(provider->GetCustomizedResources("one.example", resources), qon::eNotFound);
  SetPartners();
  EXPECT_EQ(provider->GetCustomizedResources("", resources), qon::eInvalidArgument);
  EXPECT_EQ(provider->GetCustomizedResources("three.example", resources), qon::eNotFound);
  EXPECT_EQ(provider->GetCustomizedResources("pay.two.example", resources), qon::sOk);
  EXPECT_EQ(resources.name, u"two");
  EXPECT_EQ(resources.resource4, u"text");
}

TEST_F(PartnerTexts, LinksAreThoseOfTheSiteOrTheFirstOnes) {
  const auto links = MakeLogic<UserInteractionLinkInfo>(core.Environment());
  std::u16string link;
  std::string preferred;
  EXPECT_EQ(links->GetLink(u"two.example", link), qon::eNotFound);
  SetPartners();
  EXPECT_EQ(links->GetLink(u"", link), qon::eInvalidArgument);
  EXPECT_EQ(links->GetLink(u"two.example", link), qon::sOk);
  EXPECT_EQ(link, u"link2");
  EXPECT_EQ(links->GetLink(u"three.example", link), qon::sOk);
  EXPECT_EQ(link, u"link1");
  EXPECT_EQ(links->GetPreferredLink(u"three.example", preferred), qon::eNotFound);
  EXPECT_EQ(links->GetPreferredLink(u"two.example", preferred), qon::sOk);
  EXPECT_EQ(preferred, "other2");
  EXPECT_EQ(links->GetPreferredLink(u"one.example", preferred), qon::sOk);
  EXPECT_EQ(preferred, "link1");
  core.Register<product::IConfigurationInfoProvider>(
      qon::MakeObject<qon::Object<product::IConfigurationInfoProvider>>());
  EXPECT_EQ(links->GetPreferredLink(u"two.example", preferred), qon::eNotImplemented);
  EXPECT_EQ(preferred, "link1");
}

}  // namespace
}  // namespace bl
