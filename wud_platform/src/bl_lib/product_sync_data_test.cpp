#include "wud_platform/bl/product_sync_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "wud_platform/bl/interfaces/notification_reporter.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using Log = std::vector<std::string>;

std::string Join(const ProductStateItems& items) {
  std::string text;
  for (const std::string& item : items) text += (text.empty() ? "" : ",") + item;
  return text;
}

class Reporter final : public Logic<INotificationReporter> {
 public:
  Reporter(LogicEnvironment& environment, Log& log) : Logic(environment, "Reporter"), m_log(log) {}
  result_t ReportNotification(const std::string& item) override {
    m_log.push_back("report " + item);
    return qon::sOk;
  }

 private:
  Log& m_log;
};

// Writes down what is announced, in its order.
class Announcements {
 public:
  explicit Announcements(bool withReporter = true)
      : m_core(nullptr, [this, withReporter](LogicFactory& factory) {
          if (!withReporter) return;
          factory.RegisterLogic(
              0x80F2ED81, {INotificationReporter::iid}, {},
              [this](LogicFactory&) -> LogicFactory::Instance {
                const auto reporter = MakeLogic<Reporter>(m_core.Environment(), m_log);
                return LogicFactory::Instance(static_cast<logic_impl::LogicBase*>(reporter.Get()));
              },
              false);
        }) {
    Hear(0x2937151D, "PRODUCT_STATE_CHANGED");
    Hear(0x214EBCA6, "SETTINGS_CHANGED");
    Hear(0x3DDA8C63, "notifications");
    m_core.Signals().OnProductStateChanged.Connect([this](const ProductStateChange& change) {
      m_log.push_back(Join(change.previous) + " -> " + Join(change.current));
    });
  }

  TestCore& Core() { return m_core; }
  Log Take() { return std::exchange(m_log, {}); }

 private:
  void Hear(std::uint32_t messageClass, const char* name) {
    m_subscriptions.push_back(m_core.Environment().Dispatcher().Subscribe(
        tessel::ReceiverKind::kOrdinary, MessageTarget::kRoot, messageClass,
        [this, name](const tessel::Message&) {
          m_log.push_back(name);
          return 0;
        },
        std::nullopt));
  }

  Log m_log;
  TestCore m_core;
  std::vector<std::shared_ptr<ISubscriptionHolder>> m_subscriptions;
};

TEST(ProductSyncData, AnnouncesAllChangesOfAScopeInTheirOrder) {
  Announcements announcements;
  TestCore& core = announcements.Core();
  {
    ProductSyncDataAccessor outer(core.Core(), false);
    outer.GetData().GetStateData().Settings();
    {
      ProductSyncDataAccessor data(core.Core(), true);
      data.GetData().items.Add("TasksDisabled", NotifyIfNew);
      data.GetData().items.Add("BasesOld", NotifyIfNew);
      data.GetData().items.Add("Silent", NotifyNone);
      data.GetData().GetStateData().Set(&tessel::cBLBaseSettings::EnableAutostart, 0);
    }
    EXPECT_THAT(announcements.Take(), IsEmpty());
  }
  EXPECT_THAT(
      announcements.Take(),
      ElementsAre("PRODUCT_STATE_CHANGED", " -> BasesOld,Silent,TasksDisabled", "SETTINGS_CHANGED",
                  "notifications", "report BasesOld", "report TasksDisabled"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("700 blCore\tbl\t[States]\tBasesOld appeared"));
  EXPECT_THAT(core.tracer->Text(),
              HasSubstr("800 blCore\tbl\tProductSyncData: SETTINGS_CHANGED message was sent"));
}

// Each scope begins with the item "Old" alone.
TEST(ProductSyncData, AnnouncesOnlyWhatAScopeChanges) {
  using Change = void (*)(ProductSyncData&, ProductStates&);
  const struct {
    const char* name;
    Change change;
    Log announced;
  } cases[] = {
      {"nothing", [](auto&, auto&) {}, {}},
      {"an item that was there",
       [](auto&, auto& states) { states.items.Add("Old", NotifyIfNew); },
       {}},
      {"an item to report always",
       [](auto&, auto& states) { states.items.Add("Old", NotifyAlways); },
       {"notifications", "report Old"}},
      {"removed and added again",
       [](auto&, auto& states) {
         states.items.Remove("Old");
         states.items.Add("Old", NotifyIfNew);
       },
       {}},
      {"added and removed again",
       [](auto&, auto& states) {
         states.items.Add("New", NotifyAlways);
         EXPECT_EQ(states.items.GetChange("New"), ItemAppeared);
         EXPECT_TRUE(states.items.Remove("New"));
       },
       {}},
      {"all removed",
       [](auto&, auto& states) {
         states.items.Add("New", NotifyIfNew);
         states.items.RemoveAll();
         EXPECT_EQ(states.items.GetChange("Old"), ItemDisappeared);
         EXPECT_EQ(states.items.GetChange("New"), ItemUnchanged);
       },
       {"PRODUCT_STATE_CHANGED", "Old -> "}},
      {"marked",
       [](auto& data, auto&) { data.MarkProductStateChanged(); },
       {"PRODUCT_STATE_CHANGED", "Old -> Old"}},
      {"a setting that is set already",
       [](auto&, auto& states) {
         states.GetStateData().Set(&tessel::cBLBaseSettings::EnableAutostart, 1);
       },
       {}},
      {"all settings",
       [](auto&, auto& states) {
         tessel::cProductSettings settings;
         settings.ProxyPort = 3128;
         states.GetStateData().Assign(settings);
         EXPECT_EQ(states.GetStateData().Settings().ProxyPort, 3128u);
       },
       {"SETTINGS_CHANGED"}},
  };
  Announcements announcements;
  BlCore* core = announcements.Core().Core();
  for (const auto& [name, change, announced] : cases) {
    {
      ProductSyncDataAccessor data(core, true);
      data.GetData().items.RemoveAll();
      data.GetData().items.Add("Old", NotifyNone);
    }
    announcements.Take();
    {
      ProductSyncDataAccessor data(core, true);
      change(*core->SyncData(), data.GetData());
    }
    EXPECT_EQ(announcements.Take(), announced) << name;
  }
}

TEST(ProductSyncData, AnnouncesAChangeMadeByAListenerAfterTheOneThatItHeardOf) {
  Announcements announcements;
  BlCore* core = announcements.Core().Core();
  const auto add = [core](const char* name) {
    ProductSyncDataAccessor data(core, true);
    data.GetData().items.Add(name, NotifyIfNew);
  };
  core->Signals().OnProductStateChanged.Connect([&](const ProductStateChange& change) {
    if (!change.current.contains("Answer")) add("Answer");
  });
  add("Question");
  EXPECT_THAT(announcements.Take(),
              ElementsAre("PRODUCT_STATE_CHANGED", " -> Question", "notifications",
                          "report Question", "PRODUCT_STATE_CHANGED", "Question -> Answer,Question",
                          "notifications", "report Answer"));
}

TEST(ProductSyncData, GoesOnWithoutAReporter) {
  Announcements announcements(false);
  TestCore& core = announcements.Core();
  {
    ProductSyncDataAccessor data(core.Core(), true);
    data.GetData().items.Add("BasesOld", NotifyIfNew);
  }
  EXPECT_THAT(announcements.Take(),
              ElementsAre("PRODUCT_STATE_CHANGED", " -> BasesOld", "notifications"));
  EXPECT_THAT(core.tracer->Text(),
              HasSubstr("300 blCore\tbl\tFailed to send state notifications: "));
  EXPECT_THROW(ProductSyncDataAccessor(nullptr, false), qon::CheckFailedException);
}

// Whoever announces them, the changes follow one another without a gap.
TEST(ProductSyncDataThreads, AnnouncesInTheOrderOfTheChanges) {
  TestCore core;
  core.tracer->SetLevel(0);
  ProductStateItems last;
  int announced = 0;
  core.Signals().OnProductStateChanged.Connect([&](const ProductStateChange& change) {
    EXPECT_EQ(change.previous, last);
    last = change.current;
    ++announced;
  });
  constexpr int kThreads = 4, kScopes = 500;
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&core, name = std::to_string(thread)] {
        for (int i = 0; i < kScopes; ++i) {
          ProductSyncDataAccessor data(core.Core(), true);
          ProductSyncItems& items = data.GetData().items;
          items.Contains(name) ? void(items.Remove(name)) : items.Add(name, NotifyNone);
        }
      });
    }
  }
  EXPECT_EQ(announced, kThreads * kScopes);
  EXPECT_THAT(last, IsEmpty());
}

}  // namespace
}  // namespace bl
