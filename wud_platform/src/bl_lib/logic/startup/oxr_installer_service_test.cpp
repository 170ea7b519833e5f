#include "oxr_installer_service.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/task_names.h"
#include "platform/testing/self_defence.h"
#include "wud_platform/bl/interfaces/product_update.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/self_defence/self_protected_processes.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

struct ProductUpdate final : qon::Object<IProductUpdate> {
  result_t CanStartMigration(bool& out) override { return out = isAllowed, result; }
  bool isAllowed = true;
  result_t result = qon::sOk;
};

struct Services final : tessel::IProductServices {
  struct Service final : tessel::IProductService {
    explicit Service(Services& all) : services(all) {}
    ~Service() override { services.isGone = true; }
    result_t SetInitMode() override { return services.run(); }
    result_t GetTextList(std::uint32_t list, tessel::cTextList* items) override {
      items->texts = {u"item " + std::u16string(1, char16_t(u'0' + list))};
      return list == services.brokenList ? qon::eNotReady : qon::sOk;
    }
    result_t Close() override { return ++services.closed, qon::sOk; }
    Services& services;
  };
  result_t CreateSession(const char16_t* name,
                         std::unique_ptr<tessel::IProductService>* service) override {
    if (name == std::u16string(u"Cleaner")) *service = std::make_unique<Service>(*this);
    return name == std::u16string(u"Broken") ? qon::Code(0x800000C5) : qon::sOk;
  }
  std::function<result_t()> run = [] { return qon::sOk; };
  std::uint32_t brokenList = 9;
  int closed = 0;
  bool isGone = false;
};

class OxrInstallerServiceTest : public ::testing::Test {
 protected:
  OxrInstallerServiceTest() {
    core.tasks.AddService(tessel::task_service::kProductServices, &services);
    core.Register<IProductUpdate>(update);
    tessel::cProductSettings settings;
    core.Signals().OnSettingsApplied(qon::RecordRef(settings));
  }
  qon::objptr_t<IProductService> Find(const std::u16string& name) {
    qon::objptr_t<IProductService> service;
    result = installer->GetProductService(name, service.Ref());
    return service;
  }
  bool WasUnprotected() {
    const auto calls = core.calls->Take();
    return std::find(calls.begin(), calls.end(), "SetSelfDefenceEnabled 0") != calls.end();
  }

  Services services;
  TestCore core;
  const qon::objptr_t<ProductUpdate> update = qon::MakeObject<ProductUpdate>();
  const qon::objptr_t<IProductStates> states = MakeLogic<ProductStatesProvider>(core.Environment());
  qon::objptr_t<SelfProtectedProcesses> processes =
      MakeLogic<SelfProtectedProcesses>(core.Environment(), states);
  qon::objptr_t<OxrInstallerService> installer =
      MakeLogic<OxrInstallerService>(core.Environment(), processes);
  result_t result = qon::sOk;
};

TEST_F(OxrInstallerServiceTest, NeverLeavesTheProductUnprotected) {
  core.Signals().OnObjectInitDone();
  const fake::SelfDefence& driver = core.Get<fake::SelfDefence>();
  const auto service = Find(u"Cleaner");
  const auto runUnprotected = [&](result_t answer) {
    EXPECT_FALSE(driver.isEnabled);
    return answer;
  };
  const struct {
    const char* what;
    std::function<result_t()> run;
    result_t result;
    bool wasUnprotected = true;
    std::function<void()> prepare = [] {};
  } cases[] = {
      {"succeeds", [&] { return runUnprotected(2); }, qon::sOk},
      {"fails", [&] { return runUnprotected(qon::Code(0x800000C5)); }, qon::eNotFound},
      {"throws", []() -> result_t { throw std::runtime_error("service"); }, qon::Code(0x80000072)},
      {"may not run", {}, qon::eProhibited, false, [&] { update->isAllowed = false; }},
      {"nobody knows whether it may",
       {},
       qon::eNotReady,
       false,
       [&] { update->result = qon::eNotReady; }},
      {"the product stops meanwhile",
       [&] {
         core.lifeCycle->isStopping = true;
         core.Signals().OnStop();
         installer = nullptr;
         processes = nullptr;
         return runUnprotected(qon::sOk);
       },
       qon::sOk, true, [&] { update->isAllowed = true, update->result = qon::sOk; }},
  };
  for (const auto& c : cases) {
    c.prepare();
    services.run = c.run;
    WasUnprotected();
    EXPECT_EQ(service->Run(), c.result) << c.what;
    EXPECT_TRUE(driver.isEnabled) << c.what;
    EXPECT_EQ(WasUnprotected(), c.wasUnprotected) << c.what;
  }
}

TEST_F(OxrInstallerServiceTest, HandsOutServicesByName) {
  EXPECT_FALSE(Find(u"Cleaner"));
  EXPECT_EQ(result, qon::eInvalidState);
  core.Signals().OnObjectInitDone();
  EXPECT_FALSE(Find(u"Other"));
  EXPECT_EQ(result, qon::eUnexpected);
  EXPECT_FALSE(Find(u"Broken"));
  EXPECT_EQ(result, qon::eNotFound);
  EXPECT_EQ(installer->GetProductService(u"Cleaner", nullptr), qon::eInvalidArgument);

  const auto service = Find(u"Cleaner");
  ASSERT_TRUE(service);
  std::vector<std::u16string> items;
  EXPECT_EQ(service->GetItems(0, items), qon::sOk);
  EXPECT_THAT(items, ElementsAre(u"item 0", u"item 2"));
  EXPECT_EQ(service->GetItems(1, items), qon::sOk);
  EXPECT_THAT(items, ElementsAre(u"item 1"));
  EXPECT_EQ(service->GetItems(2, items), qon::eInvalidArgument);
  services.brokenList = 2;
  EXPECT_EQ(service->GetItems(0, items), qon::sOk);
  EXPECT_THAT(items, ElementsAre(u"item 0"));
  services.brokenList = 0;
  EXPECT_EQ(service->GetItems(0, items), qon::eNotReady);
  // It may be closed while it runs.
  services.run = [&] {
    EXPECT_EQ(service->Close(), qon::sOk);
    EXPECT_EQ(services.closed, 0);
    return qon::sOk;
  };
  EXPECT_EQ(service->Run(), qon::sOk);
  EXPECT_TRUE(services.isGone);
  EXPECT_EQ(service->Close(), qon::sOk);
  EXPECT_EQ(services.closed, 1);
  EXPECT_EQ(service->Run(), qon::eInvalidState);
  EXPECT_EQ(service->GetItems(0, items), qon::eInvalidState);
}

TEST_F(OxrInstallerServiceTest, HandsOutNothingOnceTheProductStops) {
  core.Signals().OnObjectInitDone();
  EXPECT_TRUE(Find(u"Cleaner"));
  core.Signals().OnStop();
  EXPECT_FALSE(Find(u"Cleaner"));
  EXPECT_EQ(result, qon::eInvalidState);
}

}  // namespace
}  // namespace bl
