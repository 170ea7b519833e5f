/*
 * The tests change items and settings within accessor scopes and compare the log that
 * ListeningCore keeps of the messages, signals and reports that follow. Take() hands over the log
 * and starts it anew, so each check sees only what came since the last one. The final test uses
 * several threads and checks that every announced change starts from the state where the one
 * before it ended.
 */
#include "wud_platform/bl/product_sync_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "wud_platform/src/bl_lib/testing/listening_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using Log = std::vector<std::string>;

TEST(ProductSyncData, AnnouncesAllChangesOfAScopeInTheirOrder) {
  ListeningCore core;
  {
    ProductSyncDataAccessor outer(core.Core(), false);
    outer.GetData().GetStateData().Settings();
    {
      ProductSyncDataAccessor data(core.Core(), true);
      // The names are added out of order to show that the announcement sorts them. "Silent" takes
      // part in the change of state but is never reported to the user.
      data.GetData().items.Add("TasksDisabled", NotifyIfNew);
      data.GetData().items.Add("BasesOld", NotifyIfNew);
      data.GetData().items.Add("Silent", NotifyNone);
      data.GetData().GetStateData().Set(&tessel::cBLBaseSettings::EnableAutostart, 0);
    }
    // The scope for changes has ended, but the outer one is still open, so nothing may be
    // announced yet.
    EXPECT_THAT(core.Take(), IsEmpty());
  }
  // The items before the change stand left of the arrow, those after it on the right.
  EXPECT_THAT(core.Take(), ElementsAre("PRODUCT_STATE_CHANGED", " -> BasesOld,Silent,TasksDisabled",
                                       "SETTINGS_CHANGED", "notifications", "report BasesOld",
                                       "report TasksDisabled"));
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
    // What must be logged after the scope; an empty list means that nothing at all may be
    // announced.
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
         // The item is absent only in between. At the end it is present as before, and as it is
         // not new, no notification waits either.
         states.items.Remove("Old");
         states.items.Add("Old", NotifyIfNew);
       },
       {}},
      {"added and removed again",
       [](auto&, auto& states) {
         states.items.Add("New", NotifyAlways);
         EXPECT_EQ(states.items.GetChange("New"), ItemAppeared);
         // True because NotifyAlways had left a notification waiting. Removing the item withdraws
         // it, and the item ends as absent as it began.
         EXPECT_TRUE(states.items.Remove("New"));
       },
       {}},
      {"all removed",
       [](auto&, auto& states) {
         states.items.Add("New", NotifyIfNew);
         states.items.RemoveAll();
         EXPECT_EQ(states.items.GetChange("Old"), ItemDisappeared);
         // "New" came and went within the scope, so only "Old" appears in the announcement, and
         // "New" is not reported.
         EXPECT_EQ(states.items.GetChange("New"), ItemUnchanged);
       },
       {"PRODUCT_STATE_CHANGED", "Old -> "}},
      {"marked",
       [](auto& data, auto&) { data.MarkProductStateChanged(); },
       {"PRODUCT_STATE_CHANGED", "Old -> Old"}},
      {"a setting that is set already",
       [](auto&, auto& states) {
         // The value equals the stored one, so Set leaves the settings unmarked. The cases share
         // one core, so no case before this one may change the setting.
         states.GetStateData().Set(&tessel::cBLBaseSettings::EnableAutostart, 1);
       },
       {}},
      {"all settings",
       [](auto&, auto& states) {
         tessel::cProductSettings settings;
         settings.ProxySettings.ProxyPort = 3128;
         states.GetStateData().Assign(settings);
         EXPECT_EQ(states.GetStateData().Settings().ProxySettings.ProxyPort, 3128u);
       },
       {"SETTINGS_CHANGED"}},
  };
  ListeningCore core;
  for (const auto& [name, change, announced] : cases) {
    {
      ProductSyncDataAccessor data(core.Core(), true);
      // Brings back the common start whatever the case before has left: after "all removed", for
      // example, "Old" is missing here. NotifyNone keeps it from waiting for a report.
      data.GetData().items.RemoveAll();
      data.GetData().items.Add("Old", NotifyNone);
    }
    // Drops what the preparation itself has announced.
    core.Take();
    {
      ProductSyncDataAccessor data(core.Core(), true);
      change(*core.Core()->SyncData(), data.GetData());
    }
    EXPECT_EQ(core.Take(), announced) << name;
  }
}

TEST(ProductSyncData, AnnouncesAChangeMadeByAListenerAfterTheOneThatItHeardOf) {
  ListeningCore core;
  const auto add = [&core](const char* name) {
    ProductSyncDataAccessor data(core.Core(), true);
    data.GetData().items.Add(name, NotifyIfNew);
  };
  // This runs while the first change is being announced, before its notifications are sent. The
  // new record must wait until the first is delivered in full. The check for "Answer" ends the
  // chain, as the second announcement calls this listener again.
  core.Signals().OnProductStateChanged.Connect([&](const ProductStateChange& change) {
    if (!change.current.contains("Answer")) add("Answer");
  });
  add("Question");
  EXPECT_THAT(core.Take(),
              ElementsAre("PRODUCT_STATE_CHANGED", " -> Question", "notifications",
                          "report Question", "PRODUCT_STATE_CHANGED", "Question -> Answer,Question",
                          "notifications", "report Answer"));
}

TEST(ProductSyncData, GoesOnWithoutAReporter) {
  ListeningCore core(/*withReporter=*/false);
  {
    ProductSyncDataAccessor data(core.Core(), true);
    data.GetData().items.Add("BasesOld", NotifyIfNew);
  }
  // The messages still go out; only the report to the user is missing, and the failure is traced.
  EXPECT_THAT(core.Take(), ElementsAre("PRODUCT_STATE_CHANGED", " -> BasesOld", "notifications"));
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
  // Needs no lock for its variables, because only one thread announces at a time. A lost, doubled
  // or swapped announcement would break the chain from "last" to "previous".
  core.Signals().OnProductStateChanged.Connect([&](const ProductStateChange& change) {
    EXPECT_EQ(change.previous, last);
    last = change.current;
    ++announced;
  });
  constexpr int kThreads = 4, kScopes = 500;
  {
    // The threads are joined at the end of this block, before the results are checked.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&core, name = std::to_string(thread)] {
        for (int i = 0; i < kScopes; ++i) {
          ProductSyncDataAccessor data(core.Core(), true);
          ProductSyncItems& items = data.GetData().items;
          // Each scope adds or removes the thread's own name, so each one is a change: 4 * 500 =
          // 2000 announcements. As 500 is even, every name is gone at the end.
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
