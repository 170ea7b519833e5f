/*
 * Runs the history on a test host whose fakes record the calls made to them and keep what is
 * stored. Events are raised as signals of the host, and the outcome is checked in the value, the
 * notifications and the number of writes. Restart replaces the object but keeps the host, so
 * whatever survives it must have come from the storage.
 */
#include "update_history.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/profile.h"
#include "platform/testing/secure_storage.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using Value = IUpdateHistory::UpdateHistoryValue;

class UpdateHistoryTest : public ::testing::Test {
 protected:
  UpdateHistoryTest() { Restart(); }

  void Restart() {
    history = MakeLogic<UpdateHistory>(host.Environment());
    // The subscription belongs to the object, so each new one needs its own.
    history->SubscribeUpdateHistoryChanged([this](Value old, Value now) {
      // Those who are told may ask.
      EXPECT_EQ(Get(), now);
      changes.emplace_back(old, now);
    });
  }
  Value Get() {
    Value value{};
    EXPECT_EQ(history->GetUpdateHistoryValue(value), qon::sOk);
    return value;
  }
  void Finish(const char16_t* type, std::uint32_t state) {
    tessel::cProfileBase task;
    task.type = type;
    task.state = state;
    host.signals->OnTaskFinished(task);
  }

  TestEnvironment host;
  qon::objptr_t<UpdateHistory> history;
  std::vector<std::pair<Value, Value>> changes;
};

// The steps are one continuous story: each begins with the value the previous one left, so their
// order matters. For example, "installed" keeps kNever, while "installed over" turns kUpdated into
// kBeforeInstallation.
TEST_F(UpdateHistoryTest, FollowsUpdatesAndInstallations) {
  const auto complete = [this] { Finish(u"updater", tessel::kTaskCompleted); };
  const auto install = [this] { host.signals->OnPostInstall(PostInstallReason::kInstall); };
  const auto migrate = [this] { host.signals->OnPostMigrate(); };
  const struct {
    const char* name;
    std::function<void()> event;
    Value value;
    int writes;
  } steps[] = {
      {"installed", install, Value::kNever, 0},
      {"failed", [this] { Finish(u"updater", tessel::kTaskFailed); }, Value::kNever, 0},
      {"stopped", [this] { Finish(u"updater", tessel::kTaskStopped); }, Value::kNever, 0},
      {"rolled back", [this] { Finish(u"rollbackupdate", tessel::kTaskCompleted); }, Value::kNever,
       0},
      {"updated", complete, Value::kUpdated, 1},
      {"updated again", complete, Value::kUpdated, 0},
      {"installed over", install, Value::kBeforeInstallation, 1},
      {"installed once more", install, Value::kBeforeInstallation, 0},
      {"updated since", complete, Value::kUpdated, 1},
      {"migrated", migrate, Value::kBeforeInstallation, 1},
  };
  for (const auto& step : steps) {
    SCOPED_TRACE(step.name);
    const Value old = Get();
    // Drops the calls recorded so far, so that only those of the event are counted below.
    host.calls->Take();
    changes.clear();
    step.event();
    EXPECT_EQ(Get(), step.value);
    EXPECT_EQ(host.calls->Take().size(), step.writes);
    if (old == step.value) {
      EXPECT_THAT(changes, IsEmpty());
    } else {
      EXPECT_THAT(changes, ElementsAre(std::pair(old, step.value)));
    }
    bool isPerformed = false;
    history->IsUpdatePerformed(isPerformed);
    EXPECT_EQ(isPerformed, step.value == Value::kUpdated);
    // The value must be the same when read back, and the next step then starts from the stored
    // one.
    Restart();
    EXPECT_EQ(Get(), step.value);
  }
}

// A failed write doesn't undo the change: the value holds and subscribers are told, but a restart
// falls back to kNever.
TEST_F(UpdateHistoryTest, KeepsWhatCannotBeStoredUntilTheNextStart) {
  host.Get<fake::SecureStorage>().writeResult = qon::eUnexpected;
  Finish(u"updater", tessel::kTaskCompleted);
  EXPECT_EQ(Get(), Value::kUpdated);
  EXPECT_EQ(changes.size(), 1u);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("Can not save esiIsUpdatePerformed value 2, error "));
  Restart();
  EXPECT_EQ(Get(), Value::kNever);
}

// The object must come up without the storage and ignore the completed update altogether.
TEST_F(UpdateHistoryTest, LivesWithoutTheStorage) {
  host.Remove<qon::ISecureStorage>();
  Restart();
  Finish(u"updater", tessel::kTaskCompleted);
  EXPECT_EQ(Get(), Value::kNever);
  EXPECT_THAT(changes, IsEmpty());
}

}  // namespace
}  // namespace bl
