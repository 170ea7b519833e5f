#include "nyq_info_provider.h"

#include <gmock/gmock.h>

#include "platform/product/nyq_client.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/event_log.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/testing/settings.h"
#include "platform/windows/last_error.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

struct Agreement final : qon::Object<IEula> {
  result_t IsAccepted(bool& out) override { return out = isAccepted, qon::sOk; }
  bool isAccepted = false;
};

struct Hotfix final : qon::Object<IProductHotfix> {
  std::u16string GetProductHotfix() override { return list; }
  std::u16string list = u"a";
};

struct Listener final : qon::Object<INyqParticipationEvents> {
  result_t OnParticipationChanged(bool isParticipant) override {
    return changes.push_back(isParticipant), qon::sOk;
  }
  std::vector<bool> changes;
};

class NyqInfoProviderTest : public ::testing::Test {
 protected:
  NyqInfoProviderTest() { Restart(); }

  void Restart() {
    provider = nullptr;
    storage = MakeLogic<PersistentStorage>(core.Environment());
    provider = MakeLogic<NyqInfoProvider>(core.Environment(), storage, agreement, hotfix);
    provider->Subscribe(listener.Get());
  }
  bool IsTurnedOn() {
    return static_cast<bool>(core.Get<fake::Settings>().Get(u"NyqPermissionSettings"));
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<Agreement> agreement = qon::MakeObject<Agreement>();
  const qon::objptr_t<Hotfix> hotfix = qon::MakeObject<Hotfix>();
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  qon::objptr_t<IPersistentStorage> storage;
  qon::objptr_t<NyqInfoProvider> provider;
};

TEST_F(NyqInfoProviderTest, KeepsTheUsersChoiceAndTellsOfEachOne) {
  EXPECT_EQ(provider->CheckMembership(), qon::sOk);
  EXPECT_EQ(provider->SetParticipant(true), qon::sOk);
  EXPECT_THAT(fake::EventTexts(), IsEmpty());
  core.Signals().OnStartup(true);
  EXPECT_EQ(provider->SetParticipant(false), qon::sOk);
  EXPECT_EQ(provider->SetParticipant(false), qon::sOk);
  EXPECT_THAT(listener->changes, ElementsAre(true, false, false));
  EXPECT_THAT(fake::EventTexts(),
              ElementsAre(u"Current NYQ agreement acceptance parameter: TRUE",
                          u"Change of NYQ agreement acceptance parameter in product: FALSE",
                          u"Change of NYQ agreement acceptance parameter in product: FALSE"));
  Restart();
  EXPECT_EQ(provider->CheckMembership(), qon::sFalse);
  EXPECT_EQ(provider->GetState(), qon::sFalse);
}

TEST_F(NyqInfoProviderTest, HearsARefusalThatCannotBeStored) {
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  Restart();
  EXPECT_LT(provider->SetParticipant(false), 0);
  EXPECT_EQ(provider->CheckMembership(), qon::sFalse);
  EXPECT_LT(provider->SetParticipant(true), 0);
  EXPECT_EQ(provider->CheckMembership(), qon::sFalse);
  EXPECT_THAT(listener->changes, ElementsAre(false));

  machine->registryErrors.clear();
  clock.Advance(1000);
  core.WaitForTasks();
  Restart();
  EXPECT_EQ(provider->CheckMembership(), qon::sFalse);
}

TEST_F(NyqInfoProviderTest, WhoIsToldThatHeCouldNotJoinHasNotJoined) {
  EXPECT_EQ(provider->SetParticipant(false), qon::sOk);
  {
    const fake::FullDisk disk;
    EXPECT_LT(provider->SetParticipant(true), 0);
  }
  clock.Advance(3'600'000);
  core.WaitForTasks();
  Restart();
  EXPECT_EQ(provider->CheckMembership(), qon::sFalse);
  EXPECT_EQ(provider->SetParticipant(true), qon::sOk);
  Restart();
  EXPECT_EQ(provider->CheckMembership(), qon::sOk);
}

TEST_F(NyqInfoProviderTest, HearsARefusalThatCouldNotBeReadBefore) {
  EXPECT_EQ(provider->SetParticipant(false), qon::sOk);
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  Restart();
  machine->registryErrors.clear();
  listener->changes.clear();
  core.Signals().OnStartup(true);
  EXPECT_EQ(provider->CheckMembership(), qon::sFalse);
  EXPECT_THAT(listener->changes, ElementsAre(false));
}

TEST_F(NyqInfoProviderTest, HearsARefusalAsSoonAsTheRegistryAnswers) {
  EXPECT_EQ(provider->SetParticipant(false), qon::sOk);
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  Restart();
  core.Signals().OnStartup(true);
  machine->registryErrors.clear();
  listener->changes.clear();
  EXPECT_EQ(provider->CheckMembership(), qon::sFalse);
  core.WaitForTasks();
  EXPECT_THAT(listener->changes, ElementsAre(false));
}

TEST_F(NyqInfoProviderTest, TurnsTheNetworkOnOnceTheAgreementIsAccepted) {
  core.Signals().OnPostInstall(PostInstallReason::kInstall);
  EXPECT_FALSE(IsTurnedOn());
  core.Signals().OnEulaAccepted();
  const auto settings = core.Get<fake::Settings>().Get(u"NyqPermissionSettings");
  ASSERT_TRUE(settings.As<product::NyqPermissionSettings>());
  EXPECT_THAT(settings.As<product::NyqPermissionSettings>()->permissions, ElementsAre(1, 2, 3));

  core.Get<fake::Settings>().Set(u"NyqPermissionSettings", {});
  agreement->isAccepted = true;
  core.Signals().OnPostMigrate();
  EXPECT_TRUE(IsTurnedOn());
  core.Get<fake::Settings>().Set(u"NyqPermissionSettings", {});
  core.Signals().OnStop();
  core.Signals().OnPostOsUpgrade();
  EXPECT_FALSE(IsTurnedOn());
}

TEST_F(NyqInfoProviderTest, TurnsTheNetworkOnAsSoonAsTheHostTakesItsPermissions) {
  auto& settings = core.Get<fake::Settings>();
  settings.Refuse(u"NyqPermissionSettings", qon::eAccessDenied);
  core.Signals().OnEulaAccepted();
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to turn on NYQ"));
  settings.Refuse(u"NyqPermissionSettings", qon::sOk);
  clock.Advance(1000);
  core.WaitForTasks();
  EXPECT_TRUE(IsTurnedOn());

  // The service ended too early, and the host is busy again as it starts.
  settings.Set(u"NyqPermissionSettings", {});
  Restart();
  core.Signals().OnStartup(true);
  EXPECT_FALSE(IsTurnedOn()) << "nobody has agreed";
  agreement->isAccepted = true;
  settings.Refuse(u"NyqPermissionSettings", qon::eAccessDenied);
  core.Signals().OnStartup(true);
  settings.Refuse(u"NyqPermissionSettings", qon::sOk);
  clock.Advance(1000);
  core.WaitForTasks();
  EXPECT_TRUE(IsTurnedOn());

  // What others have made of the permissions stays.
  settings.Set(u"NyqPermissionSettings",
               qon::anyptr_t(product::NyqPermissionSettings{.permissions = {1}}));
  core.Signals().OnStartup(true);
  EXPECT_THAT(
      settings.Get(u"NyqPermissionSettings").As<product::NyqPermissionSettings>()->permissions,
      ElementsAre(1));
}

TEST_F(NyqInfoProviderTest, CountsWhoHoldsTheClientBack) {
  provider->SuspendBackgroundActivity();
  provider->SuspendBackgroundActivity();
  provider->ResumeBackgroundActivity();
  EXPECT_TRUE(provider->IsSuspended());
  EXPECT_THAT(core.tracer->Text(), HasSubstr("(1 suspend requests total); NYQ background activity "
                                             "is currently suspended"));
  provider->ResumeBackgroundActivity();
  EXPECT_FALSE(provider->IsSuspended());
}

TEST_F(NyqInfoProviderTest, TellsTheClientOfTheProductsFixes) {
  const auto configure = [&](const std::string& service) {
    qon::anyptr_t settings{product::NyqClientSettings()};
    core.Signals().OnConfigureService(service, settings);
    return settings.As<product::NyqClientSettings>()->productHotfix;
  };
  EXPECT_EQ(configure("NYQ-client"), u"a");
  EXPECT_EQ(configure("nyq-client"), u"");
  hotfix->list = u"a.b";
  EXPECT_EQ(configure("NYQ-client"), u"a.b");
  qon::anyptr_t other{product::NyqPermissionSettings()};
  core.Signals().OnConfigureService("NYQ-client", other);
}

}  // namespace
}  // namespace bl
