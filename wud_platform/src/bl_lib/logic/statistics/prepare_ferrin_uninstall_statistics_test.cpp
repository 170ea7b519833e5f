#include "prepare_ferrin_uninstall_statistics.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/file_names.h"
#include "platform/testing/fraud_prevention.h"
#include "platform/testing/machine.h"
#include "platform/testing/secure_banking.h"
#include "platform/testing/system_info.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

struct MachineIds final : qon::Object<IMachineIdService> {
  result_t GetMachineId(std::u16string& id, bool) override { return id = u"{12AB-34}", qon::sOk; }
};
struct Agreement final : qon::Object<IEula> {
  result_t IsAccepted(bool& out) override { return out = accepted, qon::sOk; }
  bool accepted = true;
};
struct Network final : qon::Object<INyqMembershipCheck,
                                   EventsSubscriptionImpl<INyqParticipationEventsSubscription>> {
  bool takesPart = true;
  result_t CheckMembership() override { return takesPart ? qon::sOk : qon::sFalse; }
  void Decide(bool participates) {
    takesPart = participates;
    NotifySinks(&INyqParticipationEvents::OnParticipationChanged, participates);
  }
};
struct CustomBuild final : qon::Object<ICustomBuildInfo> {
  result_t GetApplicationId(std::uint32_t& id) override { return id = 77, qon::sOk; }
};

class UninstallStatisticsTest : public ::testing::Test {
 protected:
  UninstallStatisticsTest() {
    core.environment->Set(u"WodkID", u"12x");
    core.environment->Set(u"PcType", u"");
    core.environment->Set(u"ProductType", u"qiv");
    machine->version = {6, 1, 7601, 1, 0, 0x100, 3};
    core.Register<INyqMembershipCheck>(network);
    core.Register<INyqParticipationEventsSubscription>(network);
    SetBanks(false);
  }

  void SetBanks(bool hasFraudPrevention) {
    core.Get<fake::BankConfigurations>().Set({{.id = {1},
                                               .path = u"D:\\Data\\config.xml",
                                               .localizationId = u"en-US-bank",
                                               .hasFraudPrevention = hasFraudPrevention}});
  }
  void TellAllRecords() {
    core.Get<fake::ProviderRecordEvents>().Fire(&product::IProviderRecordEvents::OnAllRecords);
  }
  static std::vector<std::u16string> Files() { return fake::FileNames(u"D:\\Data\\*"); }

  fake::DriveRoot drive;
  fake::Machine machine;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<Network> network = qon::MakeObject<Network>();
  const qon::objptr_t<Agreement> eula = qon::MakeObject<Agreement>();
  const qon::objptr_t<PrepareFerrinUninstallStatistics> logic =
      MakeLogic<PrepareFerrinUninstallStatistics>(core.Environment(), qon::MakeObject<MachineIds>(),
                                                  eula, qon::MakeObject<CustomBuild>());
};

TEST_F(UninstallStatisticsTest, AreMadeOnlyWhenTheyMayBe) {
  drive.MakeFolder(u"D:\\Data");
  auto& events = core.Get<fake::ProviderRecordEvents>();
  const auto changeRecord = [&events] {
    events.Fire(&product::IProviderRecordEvents::OnRecordChanged, product::ConfigurationInfo::Id{1},
                0u, product::ProviderRecord());
  };
  changeRecord();
  EXPECT_THAT(Files(), IsEmpty());
  eula->accepted = false;
  TellAllRecords();
  EXPECT_THAT(Files(), IsEmpty());
  eula->accepted = true;
  changeRecord();
  EXPECT_THAT(Files(), ElementsAre(u"CancelUninstallStat.nyq", u"FailUninstallStat.nyq",
                                   u"SuccessUninstallStat.nyq"));

  SetBanks(true);
  core.Get<fake::FraudPrevention>().wantsRecords = false;
  TellAllRecords();
  EXPECT_EQ(Files().size(), 3u);
  core.Get<fake::FraudPrevention>().wantsRecords = true;
  TellAllRecords();
  EXPECT_EQ(Files().size(), 6u);
}

TEST_F(UninstallStatisticsTest, AreThereForTheNetworkOnlyWhileTheUserTakesPart) {
  drive.MakeFolder(u"D:\\Data");
  SetBanks(true);
  core.Signals().OnStartup(true);
  TellAllRecords();
  EXPECT_EQ(Files().size(), 6u);
  network->Decide(false);
  const auto others = ElementsAre(u"CancelUninstallStat.pyl", u"FailUninstallStat.pyl",
                                  u"SuccessUninstallStat.pyl");
  EXPECT_THAT(Files(), others);
  TellAllRecords();
  EXPECT_THAT(Files(), others);
  network->Decide(true);
  EXPECT_EQ(Files().size(), 6u);

  // The setup program reads one just now.
  machine->fileErrors[u"D:\\Data\\FailUninstallStat.nyq"] = windows::ERROR_SHARING_VIOLATION;
  network->Decide(false);
  EXPECT_EQ(Files().size(), 4u);
  machine->fileErrors.clear();
  clock.Advance(1000);
  core.WaitForTasks();
  EXPECT_THAT(Files(), others);
  network->Decide(true);

  // The service ended before they were deleted.
  network->takesPart = false;
  core.Signals().OnStartup(true);
  EXPECT_THAT(Files(), others);
}

TEST_F(UninstallStatisticsTest, NeedNoBanksAtTheStartWhileTheUserTakesPart) {
  struct BusyBanks final : qon::Object<product::IConfigurationInfoProvider> {
    result_t GetInfoForAll(std::vector<product::ConfigurationInfo>&) override {
      return ++asked, qon::eNotReady;
    }
    int asked = 0;
  };
  const auto banks = qon::MakeObject<BusyBanks>();
  core.Register<product::IConfigurationInfoProvider>(banks);
  core.Signals().OnStartup(true);
  clock.Advance(60'000);
  core.WaitForTasks();
  EXPECT_EQ(banks->asked, 0);
}

TEST_F(UninstallStatisticsTest, AreWholeOrNotThere) {
  drive.Write(u"D:\\Data\\SuccessUninstallStat.nyq", "old");
  machine->fileErrors[u"D:\\Data\\SuccessUninstallStat.nyq"] = windows::ERROR_ACCESS_DENIED;
  TellAllRecords();
  EXPECT_THAT(
      core.tracer->Text(),
      HasSubstr("Failed to open file D:\\Data\\SuccessUninstallStat.nyq, error 0x80000045"));
  EXPECT_THAT(Files(), ElementsAre(u"CancelUninstallStat.nyq", u"FailUninstallStat.nyq",
                                   u"SuccessUninstallStat.nyq"));
  machine->fileErrors.clear();
  EXPECT_EQ(windows::ReadWholeFile(u"D:\\Data\\SuccessUninstallStat.nyq"), "old");

  core.environment->Set(u"WodkID", u"");
  core.tracer->Clear();
  TellAllRecords();
  EXPECT_THAT(core.tracer->Text(), HasSubstr("invalid stoi argument"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to prepare statistics for id {01000000-"));
}

// Takes the records as they come.
struct Recorder final : IUninstallPacketGenerator {
  std::string Generate(const UninstallEvent& event) override {
    events.push_back(event);
    return "packet";
  }
  std::vector<UninstallEvent> events;
};

TEST_F(UninstallStatisticsTest, TellWhatIsKnownOfTheProduct) {
  core.Get<fake::SystemInfo>().edition = 4;
  core.Get<fake::SystemInfo>().extendedEdition = 5;
  const UninstallStatisticsPreparer preparer(core.Locator(), core.tracer.Get(),
                                             qon::MakeObject<MachineIds>(), eula,
                                             qon::MakeObject<CustomBuild>());
  UninstallStatisticsPreparer::Subject subject{"en-US-bank", "{a}{b}", {2, u"{id}", 1, 2, 3, "p"}};
  Recorder recorder;
  std::vector<std::string> names;
  const auto prepare = [&] {
    recorder.events.clear();
    preparer.PreparePackets(subject, recorder, [&names](const std::string&, const char* name) {
      names.emplace_back(name);
    });
    return recorder.events.at(0);
  };

  const UninstallEvent event = prepare();
  EXPECT_THAT(names,
              ElementsAre("SuccessUninstallStat", "FailUninstallStat", "CancelUninstallStat"));
  EXPECT_EQ(recorder.events.at(1).errorCategory, 9u);
  EXPECT_EQ(recorder.events.at(1).errorCode, 1603u);
  EXPECT_EQ(recorder.events.at(2).errorCategory, 1u);
  EXPECT_EQ(recorder.events.at(2).errorCode, 1602u);
  EXPECT_EQ(event.machineId, "12AB-34");
  EXPECT_EQ(event.applicationId, 77u);
  EXPECT_EQ(event.wodkId, 12u);
  EXPECT_EQ(event.localization, "en-US");
  EXPECT_EQ(event.localizationCustomization, "bank");
  EXPECT_EQ(event.recordId, "id");
  EXPECT_EQ(event.recordValue3, 3u);
  EXPECT_EQ(event.partnerName, u"p");
  EXPECT_EQ(event.osServicePackNumber, 1u);
  EXPECT_EQ(event.osEdition, 4u);
  EXPECT_EQ(event.osEditionEx, 5u);
  EXPECT_EQ(event.osProductType, 3u);
  EXPECT_EQ(event.osBits, 32u);
  EXPECT_EQ(event.pcType, 0u);
  EXPECT_EQ(event.bringAFriendId, "ab");

  core.environment->Set(u"ProductType", u"vop");
  core.environment->Set(u"PcType", u"3");
  core.Remove<qon::ISystemInfo>();
  subject.providerRecord.kind = 1;
  const UninstallEvent other = prepare();
  EXPECT_EQ(other.localizationCustomization, "en-US-bank");
  EXPECT_EQ(other.pcType, 3u);
  EXPECT_EQ(other.osEdition, 0x100u);
  EXPECT_EQ(other.recordId, "");
  EXPECT_EQ(other.recordValue1, 1u);
  subject.providerRecord.kind = 0;
  EXPECT_EQ(prepare().recordValue1, 0u);
}

}  // namespace
}  // namespace bl
