#include "components_updater.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/system_info.h"
#include "platform/testing/update_events.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using tessel::cProfileTree;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using Ids = std::vector<std::u16string>;

constexpr char16_t kProductComponent[] = u"QIV16";

cProfileTree Task(const char16_t* name, const char16_t* components,
                  const char16_t* dependencies = u"", bool isEnabled = true) {
  cProfileTree task;
  task.name = name;
  task.components = components;
  task.dependencies = dependencies;
  task.m_cfg.enabled = isEnabled;
  return task;
}

// "PROFILE:ID,ID " of each entry.
std::u16string Describe(const std::vector<ProfileComponents>& list) {
  std::u16string text;
  for (const ProfileComponents& entry : list) {
    text += entry.profile + u":";
    for (const std::u16string& id : entry.ids) text += id + u",";
    text.back() = u' ';
  }
  return text;
}

TEST(ProfileComponents, FollowDependenciesOnce) {
  const struct {
    const char* name;
    std::vector<cProfileTree> tasks;
    const char16_t* enabled;
    const char16_t* all;
  } cases[] = {
      {"lists with holes", {Task(u"a", u";x;;Y;x")}, u"A:X,Y ", u"A:X,Y "},
      {"a dependency", {Task(u"a", u"", u"b"), Task(u"b", u"x")}, u"A:X ", u"A:X "},
      {"one that comes first", {Task(u"b", u"", u"a"), Task(u"a", u"x")}, u"A:X ", u"A:X "},
      {"a circle", {Task(u"a", u"x", u"b"), Task(u"b", u"y", u"a")}, u"A:X,Y ", u"A:X,Y "},
      {"an unknown one", {Task(u"a", u"x", u"nobody")}, u"A:X ", u"A:X "},
      {"of a disabled task", {Task(u"a", u"x", u"b", false), Task(u"b", u"y")}, u"B:Y ", u"A:X,Y "},
      {"on a disabled task",
       {Task(u"a", u"x", u"b"), Task(u"b", u"y", u"", false)},
       u"A:X,Y ",
       u"A:X,Y "},
      {"the group of the guards",
       {Task(u"Protection", u"x", u"", false)},
       u"PROTECTION:X ",
       u"PROTECTION:X "},
      {"no name", {Task(u"", u"x")}, u"", u""},
      {"a name twice", {Task(u"a", u"x"), Task(u"A", u"y")}, u"A:Y ", u"A:Y "},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    cProfileTree product;
    product.children = c.tasks;
    EXPECT_EQ(Describe(ListProfileComponents(product, kEnabledProfiles)), c.enabled);
    EXPECT_EQ(Describe(ListProfileComponents(product, kAllProfiles)), c.all);
  }
}

struct History final : qon::Object<IUpdateHistory> {
  result_t GetUpdateHistoryValue(UpdateHistoryValue& out) override { return out = value, qon::sOk; }
  UpdateHistoryValue value = UpdateHistoryValue::kNever;
};

class ComponentsUpdaterTest : public ::testing::Test {
 protected:
  ComponentsUpdaterTest() {
    core.tasks.AddProfile("Product", Task(u"Guard", u"guard;common"));
    core.tasks.AddProfile("Product", Task(u"Optional", u"optional", u"", false));
  }
  Ids GetIds(std::uint32_t whichProfiles) {
    Ids ids;
    EXPECT_EQ(updater->GetComponentIds(whichProfiles, ids), qon::sOk);
    return ids;
  }
  void SetState(std::string_view item, bool isPresent) {
    ProductStateWriterGuard writer(states.Get());
    isPresent ? writer->AddItem(item, NotifyNone) : writer->RemoveItem(item);
  }
  Ids Published() {
    return ProductSyncDataAccessor(core.Core(), false).GetData().updateComponentIds;
  }
  void Report(const char16_t* component) {
    product::UpdateReport report;
    report.component = component;
    core.Get<fake::UpdateEvents>().Fire(&product::IUpdateProcessEvents::OnUpdateReport, report);
  }
  void FinishTask(const char16_t* type) {
    tessel::cProfileBase task;
    task.type = type;
    core.Signals().OnTaskFinished(task);
    core.WaitForTasks();
  }

  fake::Machine machine;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<IProductStates> states = MakeLogic<ProductStatesProvider>(core.Environment());
  const qon::objptr_t<History> history = qon::MakeObject<History>();
  const qon::objptr_t<ComponentsUpdater> updater =
      MakeLogic<ComponentsUpdater>(core.Environment(), qon::objptr_t<IProductStatesReader>(states),
                                   qon::objptr_t<IUpdateHistory>(history));
};

TEST_F(ComponentsUpdaterTest, AsksForTheProductItselfOnceItHasBeenUpdated) {
  EXPECT_THAT(GetIds(kEnabledProfiles), ElementsAre(u"COMMON", u"GUARD"));
  EXPECT_THAT(GetIds(kAllProfiles), ElementsAre(u"COMMON", u"GUARD", u"OPTIONAL", u"QIV16"));
  history->value = IUpdateHistory::UpdateHistoryValue::kBeforeInstallation;
  EXPECT_THAT(GetIds(kEnabledProfiles), Contains(kProductComponent));
}

TEST_F(ComponentsUpdaterTest, AddsWhatOthersNeed) {
  std::uint32_t asked = 0;
  const Connection connection = updater->ConnectComponentIdProvider([&](std::uint32_t which) {
    asked = which;
    return Ids{u"guard", u"GUARD"};
  });
  updater->ConnectComponentIdProvider(
      [](std::uint32_t) -> Ids { throw std::runtime_error("broken"); });
  updater->ConnectComponentIdProvider([](std::uint32_t) { return Ids{u"last"}; });
  EXPECT_THAT(GetIds(2),
              ElementsAre(u"COMMON", u"GUARD", u"OPTIONAL", u"QIV16", u"guard", u"last"));
  EXPECT_EQ(asked, 2u);
  connection.disconnect();
  EXPECT_THAT(GetIds(2), Not(Contains(u"guard")));
}

TEST_F(ComponentsUpdaterTest, PublishesWhatTheNextUpdateBrings) {
  EXPECT_EQ(updater->ShouldUpdate(), qon::sOk);
  EXPECT_THAT(Published(), ElementsAre(u"COMMON", u"GUARD"));
  SetState(state_item::kBasesCorrupted, true);
  EXPECT_EQ(updater->ShouldUpdate(), qon::sOk);
  EXPECT_THAT(Published(), Contains(u"OPTIONAL"));
  core.tasks.SetResult("GetProfileInfo Product", qon::eUnexpected);
  EXPECT_EQ(updater->ShouldUpdate(), qon::sOk);
  EXPECT_THAT(Published(), ElementsAre(kProductComponent));
}

TEST_F(ComponentsUpdaterTest, RestartsWhatMalfunctionsAfterTheUpdate) {
  Report(u"guard");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("restarted later: guard: [empty]"));
  updater->ShouldUpdate();
  Report(u"guard");
  Report(u"common");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("restarted later: guard: [GUARD]"));
  core.tasks.Finish("Guard", tessel::kTaskFailed);
  core.calls->Take();
  FinishTask(u"ods");
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  core.lifeCycle->isStopping = true;  // the update ends with the product
  FinishTask(u"updater");
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  core.lifeCycle->isStopping = false;
  core.tasks.SetResult("GetProfileInfo GUARD", qon::eNotReady);
  FinishTask(u"updater");
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  core.tasks.SetResult("GetProfileInfo GUARD", 0);
  clock.Advance(1000);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), Contains(HasSubstr("Start ")));
  core.tasks.Finish("Guard", tessel::kTaskFailed);
  core.calls->Take();
  FinishTask(u"updater");
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

TEST_F(ComponentsUpdaterTest, KnowsWhetherTheProductIsFaulty) {
  EXPECT_EQ(updater->IsProductFaulty(), qon::sOk);
  for (const std::string_view item : {state_item::kBasesCorrupted, state_item::kTasksMalfunction}) {
    SetState(item, true);
    EXPECT_EQ(updater->IsProductFaulty(), qon::sFalse) << item;
    SetState(item, false);
    EXPECT_EQ(updater->IsProductFaulty(), qon::sOk) << item;
  }
}

TEST_F(ComponentsUpdaterTest, DescribesTheClient) {
  core.environment->Set(u"ProductType", u"oxr");
  core.environment->Set(u"ProductVersion", u"16.0.1.445");
  core.environment->Set(u"LocalizationList", u"en-US");
  core.environment->Set(u"AdditionalLocalizationsList", u"de-DE;fr-FR");
  auto& system = core.Get<fake::SystemInfo>();
  system.osVersionId = 14;
  std::u16string service, task;
  EXPECT_EQ(updater->GetServiceFilters(service), qon::sOk);
  EXPECT_EQ(service, u"App=oxr 16.0.1.445:Lang=en-US;de-DE;fr-FR:OS=Win-7:Arch=i386:SysArch=" +
                         std::u16string(windows::Is64BitMachine() ? u"x64" : u"i386"));
  EXPECT_EQ(updater->GetTaskFilters(kEnabledProfiles, task), qon::sOk);
  EXPECT_EQ(task, service + u":ComponentID=COMMON;GUARD");

  // Versions that have no name.
  system.osVersionId = 8;
  machine->version = {.major = 6, .minor = 3, .productType = 3};
  updater->GetServiceFilters(service);
  EXPECT_THAT(qon::ToUtf8(service), HasSubstr(":OS=Win-603-S-0:"));
  core.Remove<qon::ISystemInfo>();
  machine->version = {.major = 6, .minor = 1, .servicePackMajor = 1};
  updater->GetServiceFilters(service);
  EXPECT_THAT(qon::ToUtf8(service), HasSubstr(":OS=Win-601-W-1:Arch=i386:SysArch=i386"));
}

}  // namespace
}  // namespace bl
