/*
 * Drives the handler with a fake that is both content service and server, and a callback that
 * writes down its answers. The tests report the start and end of updates themselves, so they
 * decide when a waiting request is due. They cover immediate and delayed answers, updates that end
 * during the poke, failures, and requests that are withdrawn.
 */
#include "content_async_requests_handler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "content_updates.h"
#include "platform/testing/host.h"

namespace bl::ipm {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct FakeContent final : qon::Object<IContentService, IExternalServerRequest> {
  qon::result_t GetContent(qon::SerialId, const ContentLocale* locale, qon::anyptr_t& content,
                           bool* isDefault) override {
    ++questions;
    if (locale->language == "xx") return qon::sFalse;
    // The text shows which version was current when the handler asked: "old en" before an update,
    // "new en" after the id has changed.
    content = qon::anyptr_t(VerCheck{.contentId = id + locale->language});
    return *isDefault = true, qon::sOk;
  }
  qon::result_t PokeServerRequest(PokeReason reason) override {
    EXPECT_EQ(reason, PokeReason::kContentRequested);
    if (onPoke) onPoke();
    return pokeResult;
  }
  std::string id = "old ";
  int questions = 0;
  std::function<void()> onPoke;
  qon::result_t pokeResult = qon::sOk;
};

struct Callback final : qon::Object<IContentRequestCallback> {
  qon::result_t OnContentReady(const qon::anyptr_t& content, bool isDefault) override {
    EXPECT_TRUE(isDefault);
    heard.push_back(content.As<VerCheck>()->contentId);
    if (onHeard) onHeard();
    return qon::sOk;
  }
  qon::result_t OnContentIsNotAvailable(qon::result_t result) override {
    // The digit is 0 for sOk and 1 for another result.
    return heard.push_back("none " + std::to_string(result != qon::sOk)), qon::sOk;
  }
  std::vector<std::string> Take() { return std::exchange(heard, {}); }
  std::vector<std::string> heard;
  std::function<void()> onHeard;
};

class AsyncRequests : public ::testing::Test {
 protected:
  AsyncRequests() { host.Register<IExternalServerRequest>(content); }
  void Add(const char* language, bool onlyUpdated = false) {
    EXPECT_EQ(handler.Add({VerCheck::serid, {language, ""}}, callback.Get(), onlyUpdated),
              qon::sOk);
  }

  fake::Host host;
  const qon::objptr_t<FakeContent> content = qon::MakeObject<FakeContent>();
  const qon::objptr_t<Callback> callback = qon::MakeObject<Callback>();
  // Declared last, so it is destroyed first, while the host and content it refers to still exist.
  ContentAsyncRequestsHandler handler{host.Locator(), *content};
};

TEST_F(AsyncRequests, AreAnsweredAtOnceOrAfterTheUpdateThatRuns) {
  Add("en");
  Add("xx");
  // No update has run yet, so the missing language is reported with the initial sOk, as "none 0".
  EXPECT_THAT(callback->Take(), ElementsAre("old en", "none 0"));
  handler.OnContentUpdateStarted();
  for (const char* language : {"en", "de", "en"}) Add(language);
  EXPECT_THAT(callback->Take(), IsEmpty());
  content->id = "new ";
  content->questions = 0;
  // A request that an answer leads to is a new one.
  callback->onHeard = [&] {
    callback->onHeard = nullptr;
    Add("fr");
  };
  handler.OnContentSynchronized(qon::sOk);
  // The keys are answered in their order, "de" before "en". The first answer asks for "fr", which
  // is answered on the spot since the update is over by then, and so comes before "en".
  EXPECT_THAT(callback->Take(), ElementsAre("new de", "new fr", "new en", "new en"));
  // One question each for "de", "fr" and "en": the two requests for "en" share theirs.
  EXPECT_EQ(content->questions, 3);
}

TEST_F(AsyncRequests, ForUpdatedContentWaitForTheUpdateThatTheyStart) {
  Add("en", true);
  EXPECT_THAT(callback->Take(), IsEmpty());
  // This sFalse still counts as success, so the request for updated content gets what is there.
  handler.OnContentSynchronized(qon::sFalse);
  EXPECT_THAT(callback->Take(), ElementsAre("old en"));

  // That update may be over before the request is told of its start.
  content->onPoke = [&] {
    handler.OnContentUpdateStarted();
    handler.OnContentSynchronized(qon::sOk);
  };
  Add("en", true);
  // The update ended within the poke and raised the counter, so the answer comes without a further
  // call.
  EXPECT_THAT(callback->Take(), ElementsAre("old en"));
  content->onPoke = nullptr;

  content->pokeResult = qon::eAlreadyDone;
  Add("en", true);
  // Nothing is running, so eAlreadyDone gives no reason to wait.
  EXPECT_THAT(callback->Take(), ElementsAre("old en"));
  handler.OnContentUpdateStarted();
  Add("en", true);
  Add("en");
  EXPECT_THAT(callback->Take(), IsEmpty());
  handler.OnContentSynchronized(qon::eNotReady);
  // After the failed update the first request, which insisted on updated content, gets none, while
  // the plain one takes the old content.
  EXPECT_THAT(callback->Take(), ElementsAre("none 1", "old en"));
  content->pokeResult = qon::eCancelled;
  Add("en", true);
  // The poke is refused, so the request is judged at once by the last update, which is still the
  // failed one.
  EXPECT_THAT(callback->Take(), ElementsAre("none 1"));

  host.Remove<IExternalServerRequest>();
  EXPECT_EQ(handler.Add({}, callback.Get(), true), qon::sFalse);
  EXPECT_THAT(callback->Take(), IsEmpty());
}

TEST_F(AsyncRequests, CanBeTakenBack) {
  handler.OnContentUpdateStarted();
  Add("en");
  Add("de");
  EXPECT_EQ(handler.Remove(NewsItem::serid, callback.Get()), qon::eNotFound);
  // One call withdraws both "en" and "de", as the type is the same; the repeated call finds
  // nothing.
  EXPECT_EQ(handler.Remove(VerCheck::serid, callback.Get()), qon::sOk);
  EXPECT_EQ(handler.Remove(VerCheck::serid, callback.Get()), qon::eNotFound);
  Add("fr");
  handler.Shutdown();
  // Shutdown has dropped the request for "fr", so the end of the update has nobody to answer.
  handler.OnContentSynchronized(qon::sOk);
  EXPECT_THAT(callback->Take(), IsEmpty());
}

}  // namespace
}  // namespace bl::ipm
