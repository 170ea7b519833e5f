/*
 * Checks which changes of content a tracker tells its subscribers about, and which it keeps quiet
 * about. A test edits the ids that a fake content service holds by locale, lets the tracker look
 * at them again, and reads from a fake subscriber what it was told. What is there at the time of
 * subscribing counts as known, so a check speaks up only about later changes. Taking the record
 * also empties it, so an expectation sees nothing of earlier checks.
 */
#include "content_tracker.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qon/exception.h"

namespace bl::ipm {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct Content final : qon::Object<IContentService> {
  qon::result_t GetContent(qon::SerialId, const ContentLocale* locale, qon::anyptr_t& content,
                           bool* isDefault) override {
    // A locale without an entry gets an empty one here, so it reads as "no content": sFalse, with
    // `content` and `isDefault` left as they were.
    const auto& items = texts[locale->Text()];
    if (items.empty()) return qon::sFalse;
    content = qon::anyptr_t(VerCheck{.contentId = items.front()});
    return *isDefault = true, qon::sOk;
  }
  qon::result_t GetContentArray(qon::SerialId, const ContentLocale* locale,
                                std::vector<qon::anyptr_t>& items) override {
    for (const std::string& id : texts[locale->Text()]) {
      items.push_back(qon::anyptr_t(VerCheck{.contentId = id}));
    }
    return qon::sOk;
  }
  std::map<std::string, std::vector<std::string>> texts;  // ids by locale
};

struct Subscriber final : qon::Object<IContentUpdatesSubscriber> {
  qon::result_t OnContentUpdated(const qon::anyptr_t& content, bool isDefault) override {
    heard.push_back(content ? content.As<VerCheck>()->contentId : "nothing");
    // The fake service sets the flag only along with an item, so a flag left over from an earlier
    // item would show here once the content is gone.
    EXPECT_EQ(isDefault, static_cast<bool>(content));
    // Runs after the entry is recorded, so a hook that throws doesn't lose what was heard.
    if (onHeard) onHeard();
    return qon::sOk;
  }
  qon::result_t OnContentArrayUpdated(const std::vector<qon::anyptr_t>& items) override {
    // One entry per call, with the ids joined in order: the items "2" and "1" give "21", an empty
    // list gives "".
    std::string ids;
    for (const qon::anyptr_t& item : items) ids += item.As<VerCheck>()->contentId;
    heard.push_back(ids);
    return qon::sOk;
  }
  std::vector<std::string> Take() { return std::exchange(heard, {}); }

  std::vector<std::string> heard;
  std::function<void()> onHeard;
};

class ContentTrackerTest : public ::testing::Test {
 protected:
  static ContentKey Key(std::string language) { return {VerCheck::serid, {language, ""}}; }
  std::vector<std::string> Check(ContentTracker& tracker) {
    tracker.CheckForUpdates(*content);
    return subscriber->Take();
  }

  const qon::objptr_t<Content> content = qon::MakeObject<Content>();
  const qon::objptr_t<Subscriber> subscriber = qon::MakeObject<Subscriber>();
  ContentTracker single{ContentTracker::Kind::kSingle};
  ContentTracker array{ContentTracker::Kind::kArray};
};

TEST_F(ContentTrackerTest, TellsWhenTheItemIsAnother) {
  single.CheckForUpdates(*content);
  EXPECT_EQ(single.Subscribe(Key("en"), subscriber.Get(), *content), qon::sOk);
  // A subscriber can have the same key only once; the second attempt throws instead of returning a
  // code.
  EXPECT_THROW(single.Subscribe(Key("en"), subscriber.Get(), *content), qon::ResultCodeException);
  EXPECT_THAT(Check(single), IsEmpty());
  content->texts["en"] = {"1", "2"};
  EXPECT_THAT(Check(single), ElementsAre("1"));
  // The first item is still "1", and a single tracker doesn't care what follows it.
  content->texts["en"] = {"1"};
  EXPECT_THAT(Check(single), IsEmpty());
  content->texts["en"] = {};
  EXPECT_THAT(Check(single), ElementsAre("nothing"));

  EXPECT_EQ(single.Unsubscribe(subscriber.Get()), qon::sOk);
  EXPECT_EQ(single.Unsubscribe(subscriber.Get()), qon::eNotFound);
  content->texts["en"] = {"3"};
  EXPECT_THAT(Check(single), IsEmpty());
}

TEST_F(ContentTrackerTest, TellsWhenTheListIsAnother) {
  content->texts["en"] = {"1", "2"};
  array.Subscribe(Key("en"), subscriber.Get(), *content);
  array.Subscribe(Key("de"), subscriber.Get(), *content);
  EXPECT_THAT(Check(array), IsEmpty());
  // The same ids in another order count as another list.
  content->texts["en"] = {"2", "1"};
  content->texts["de"] = {"3"};
  // "de" is told before "en", though it subscribed later.
  EXPECT_THAT(Check(array), ElementsAre("3", "21"));
  content->texts["en"] = {};
  EXPECT_THAT(Check(array), ElementsAre(""));
}

TEST_F(ContentTrackerTest, TellsOfItemsThatChangedUnderTheirIds) {
  // The id "12" contains "1" but is another id, so marking "1" must leave "fr" alone.
  content->texts = {{"de", {"1", "2"}}, {"en", {"1", "2"}}, {"fr", {"12"}}};
  for (const char* language : {"de", "en", "fr"}) {
    single.Subscribe(Key(language), subscriber.Get(), *content);
    array.Subscribe(Key(language), subscriber.Get(), *content);
  }
  single.MarkStale("1");
  array.MarkStale("1");
  EXPECT_THAT(Check(single), ElementsAre("1"));
  // Joined from "1" and "2", once for "de" and once for "en". A third "12" would mean that "fr"
  // was told as well.
  EXPECT_THAT(Check(array), ElementsAre("12", "12"));
  // One check uses the mark up.
  EXPECT_THAT(Check(array), IsEmpty());
}

TEST_F(ContentTrackerTest, LetsSubscribersComeAndGoWhileTheyAreTold) {
  const auto second = qon::MakeObject<Subscriber>();
  single.Subscribe(Key("en"), subscriber.Get(), *content);
  single.Subscribe(Key("en"), second.Get(), *content);
  // Changes the subscriptions, starts a check inside the running one, and then throws, all while
  // the tracker is still telling its subscribers.
  subscriber->onHeard = [&] {
    single.Unsubscribe(subscriber.Get());
    single.Subscribe(Key("de"), second.Get(), *content);
    single.CheckForUpdates(*content);
    throw std::runtime_error("the next one is told nevertheless");
  };
  content->texts["en"] = {"1"};
  EXPECT_THAT(Check(single), ElementsAre("1"));
  // Exactly once, although a check ran inside the other and the subscriber before it threw.
  EXPECT_THAT(second->Take(), ElementsAre("1"));
  content->texts["de"] = {"2"};
  // Without this the second subscriber would hear of "2", as it subscribed to "de" from within the
  // hook.
  single.ClearSubscribers();
  EXPECT_THAT(Check(single), IsEmpty());
  EXPECT_THAT(second->Take(), IsEmpty());
}

}  // namespace
}  // namespace bl::ipm
