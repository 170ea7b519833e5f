/*
 * Checks how the logic keeps, for each user, which news are read and whether news are wanted,
 * through restarts, changing content and failing storage. The fixture builds the logic over one
 * fake host, so Restart replaces the objects while what they wrote to the host stays. Read marks
 * are compared as the raw stored text; the wish for news lies in the fake settings under
 * kSettings. FakeContent decides which news exist, and Sink counts the change events since the
 * last Take.
 */
#include "ipm_user_preferences_persistent_storage_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/settings.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl::ipm {
namespace {

using ::testing::HasSubstr;

constexpr const char16_t* kSettings = u"bl.IpmUserPreferencesPersistentStorageLogic";

struct FakeContent final : qon::Object<IContentService> {
  result_t GetContentArray(qon::SerialId, const ContentLocale*,
                           std::vector<qon::anyptr_t>& items) override {
    for (const char* id : news) items.push_back(qon::anyptr_t(NewsItem{.contentId = id}));
    // Cleared before it is called, so a callback that marks news itself comes back here without
    // starting another round.
    if (const auto call = std::exchange(onQuestion, nullptr)) call();
    return result;
  }
  result_t IsContentUpToDate() override { return isUpToDate ? qon::sOk : qon::sFalse; }
  std::function<void()> onQuestion;
  std::vector<const char*> news;
  bool isUpToDate = true;
  result_t result = qon::sOk;
};

struct Sink final : qon::Object<IIpmPreferencesEvents> {
  result_t OnIpmPreferencesChanged() override { return ++changes, qon::sOk; }
  int Take() { return std::exchange(changes, 0); }
  int changes = 0;
};

class UserPreferencesTest : public ::testing::Test {
 protected:
  UserPreferencesTest() { Restart(); }
  ~UserPreferencesTest() override { logic->Unsubscribe(sink.Get()); }
  void Restart() {
    // Null on the call from the constructor. Later the old logic gives up the sink before the new
    // one takes it, and the sink keeps its count.
    if (logic) logic->Unsubscribe(sink.Get());
    const auto storage =
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(host.Environment()));
    stored = OpenPersistentValue<std::string>(storage, "IpmUserPreferencesPersistentStorage",
                                              "ReadIpmNews", "");
    logic =
        MakeLogic<IpmUserPreferencesPersistentStorageLogic>(host.Environment(), content, storage);
    logic->Subscribe(sink.Get());
  }
  qon::objptr_t<IIpmUserPreferences> Of(const std::string& user) {
    qon::objptr_t<IIpmUserPreferences> preferences;
    EXPECT_EQ(logic->GetUserPreferences(user, preferences.Ref()), qon::sOk);
    return preferences;
  }
  bool IsRead(const std::string& user, const std::string& id) {
    bool isRead = false;
    EXPECT_EQ(Of(user)->IsRead(id, isRead), qon::sOk);
    return isRead;
  }
  bool IsOn(const std::string& user) {
    bool isOn = false;
    EXPECT_EQ(Of(user)->GetUserSettings(isOn), qon::sOk);
    return isOn;
  }
  std::string Stored() { return GetPersistentValue<std::string>(stored); }

  fake::DriveRoot drives;
  TestEnvironment host;
  const qon::objptr_t<FakeContent> content = qon::MakeObject<FakeContent>();
  const qon::objptr_t<Sink> sink = qon::MakeObject<Sink>();
  qon::objptr_t<IPersistentValue> stored;
  qon::objptr_t<IpmUserPreferencesPersistentStorageLogic> logic;
};

TEST_F(UserPreferencesTest, RememberWhatEachUserHasRead) {
  // With no news known, the mark is kept as it is. Once c, b and a are known, the next mark drops
  // "gone", which is not among them.
  EXPECT_EQ(Of("u1")->MarkAsRead("gone"), qon::sOk);
  EXPECT_EQ(sink->Take(), 1);
  EXPECT_EQ(Stored(), "u1,gone");
  content->news = {"c", "b", "a"};
  for (const char* id : {"c", "a", "a"}) Of("u1")->MarkAsRead(id);
  EXPECT_EQ(sink->Take(), 2);
  Of("u2")->MarkAsRead("b");
  EXPECT_EQ(Stored(), "u1,a,c;u2,b");
  Of("u2")->MarkAsRead("unknown");
  EXPECT_EQ(Stored(), "u1,a,c;u2,b");

  // The product may be about to stop.
  const auto news = std::exchange(content->news, {});
  // With the list empty there is nothing to compare with: b goes behind the others and nothing is
  // dropped. The next mark against a full list brings back the order a, b, c and leaves out
  // "unknown".
  Of("u1")->MarkAsRead("b");
  EXPECT_EQ(Stored(), "u1,a,c,b;u2,b");
  content->news = news;
  Of("u1")->MarkAsRead("unknown");
  EXPECT_EQ(Stored(), "u1,a,b,c;u2,b");

  // Two may mark the same at once.
  sink->Take();
  // The inner mark of c is finished while the outer one still waits for the content. The outer one
  // must then find c already there, which gives one event and one c in the text.
  content->onQuestion = [this] { Of("u2")->MarkAsRead("c"); };
  Of("u2")->MarkAsRead("c");
  EXPECT_EQ(sink->Take(), 1);
  EXPECT_EQ(Stored(), "u1,a,b,c;u2,b,c");

  Restart();
  EXPECT_TRUE(IsRead("u1", "a") && IsRead("u1", "c") && IsRead("u2", "b"));
  EXPECT_FALSE(IsRead("u1", "d") || IsRead("u2", "a") || IsRead("u3", "a"));
}

// The news of another language may still have to come.
TEST_F(UserPreferencesTest, KeepTheMarksOfNewsThatMayComeBack) {
  content->news = {"a", "b"};
  Of("u1")->MarkAsRead("a");
  content->news = {"b", "c"};
  content->isUpToDate = false;
  Of("u1")->MarkAsRead("b");
  content->isUpToDate = true;
  // The content goes out of date while it is being listed. A check made only before the listing
  // would drop a and store "u1,b,c".
  content->onQuestion = [this] { content->isUpToDate = false; };
  Of("u1")->MarkAsRead("c");
  EXPECT_EQ(Stored(), "u1,a,b,c");
}

TEST_F(UserPreferencesTest, ReadWhatIsStoredAndLoseNothingOfIt) {
  // Empty parts are skipped: u1 has read a and b, u2 nothing. Comma and semicolon separate the
  // parts, which is why neither may appear in an id or a user below.
  SetPersistentValue<std::string>(stored, ";u1,a,,b;;u2;,;");
  EXPECT_TRUE(IsRead("u1", "b"));
  EXPECT_FALSE(IsRead("u2", "a"));
  for (const char* id : {"", "a;b", "a,b"}) {
    EXPECT_EQ(Of("u1")->MarkAsRead(id), qon::eInvalidArgument);
    EXPECT_EQ(Of(id)->MarkAsRead("a"), qon::eInvalidArgument);
  }
  content->result = qon::eNotReady;
  EXPECT_EQ(Of("u1")->MarkAsRead("c"), qon::eNotReady);
  EXPECT_FALSE(IsRead("u1", "c"));
  EXPECT_EQ(sink->Take(), 0);
  // Unlike u1, u3 has no stored marks, and the same failing content does not stop its first one.
  EXPECT_EQ(Of("u3")->MarkAsRead("c"), qon::sOk);
}

TEST_F(UserPreferencesTest, KeepEachUsersWishForNews) {
  EXPECT_TRUE(IsOn("u1"));
  EXPECT_EQ(Of("u1")->SetUserSettings(false), qon::sOk);
  // True is also the default, yet the choice is stored and counts as a change; u2 is the one user
  // left at the end.
  EXPECT_EQ(Of("u2")->SetUserSettings(true), qon::sOk);
  EXPECT_EQ(sink->Take(), 2);
  Restart();
  EXPECT_FALSE(IsOn("u1"));
  EXPECT_EQ(Of("u1")->ResetUserSettings(), qon::sOk);
  EXPECT_EQ(sink->Take(), 1);
  EXPECT_EQ(Of("u1")->ResetUserSettings(), qon::sOk);
  EXPECT_EQ(sink->Take(), 0);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("user has no preferences stored"));
  EXPECT_TRUE(IsOn("u1"));
  const qon::anyptr_t kept = host.Get<fake::Settings>().Get(kSettings);
  ASSERT_EQ(kept.As<IpmUserPreferencesSettings>()->users.size(), 1u);
  EXPECT_EQ(kept.As<IpmUserPreferencesSettings>()->users[0].userSid, "u2");
}

TEST_F(UserPreferencesTest, TakeTheSettingsThatTheHostGives) {
  EXPECT_EQ(logic->Construct(qon::anyptr_t(IpmUserPreferencesSettings{.defaultValue = false})),
            qon::sOk);
  EXPECT_EQ(sink->Take(), 0);
  EXPECT_FALSE(IsOn("u1"));
  EXPECT_EQ(logic->SetSettings(qon::anyptr_t(IpmUserPreferencesSettings{{{"u1", true}}, false})),
            qon::sOk);
  EXPECT_EQ(sink->Take(), 1);
  EXPECT_TRUE(IsOn("u1"));
  EXPECT_EQ(logic->SetSettings(qon::anyptr_t(NewsItem())), qon::eInvalidArgument);
  qon::anyptr_t settings;
  EXPECT_EQ(logic->GetSettings(settings), qon::sOk);
  EXPECT_EQ(settings.As<IpmUserPreferencesSettings>()->users.size(), 1u);
}

TEST_F(UserPreferencesTest, OverwriteNothingThatCannotBeRead) {
  Of("u1")->SetUserSettings(false);
  Restart();
  // After the restart, u2's call meets settings that cannot be read. If it started from an empty
  // list instead, the false of u1 would be lost and IsOn would answer the default, true.
  host.Get<fake::Settings>().Refuse(kSettings, qon::eNotReady);
  EXPECT_EQ(Of("u2")->SetUserSettings(false), qon::eNotReady);
  host.Get<fake::Settings>().Refuse(kSettings, qon::sOk);
  EXPECT_EQ(Of("u2")->SetUserSettings(false), qon::sOk);
  EXPECT_FALSE(IsOn("u1"));
}

TEST_F(UserPreferencesTest, StayAsTheyWereWhenTheyCannotBeStored) {
  Of("u1")->SetUserSettings(true);
  host.Get<fake::Settings>().Refuse(kSettings, qon::eNotReady);
  // The refused false must not stay in memory either: the next question still gets true.
  EXPECT_EQ(Of("u1")->SetUserSettings(false), qon::eNotReady);
  host.Get<fake::Settings>().Refuse(kSettings, qon::sOk);
  EXPECT_TRUE(IsOn("u1"));
}

}  // namespace
}  // namespace bl::ipm
