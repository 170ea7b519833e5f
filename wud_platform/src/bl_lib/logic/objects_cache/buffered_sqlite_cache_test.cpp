/*
 * Drives the buffered cache over an in-memory store with a stopped clock, so that the moment, the
 * number and the content of the write-outs can be checked. The tests write through the fixture,
 * move the clock and then look straight into the store. Time passes only when a test advances it,
 * and a write-out that is due is expected to be done when Advance returns.
 */
#include "buffered_sqlite_cache.h"

#include <gmock/gmock.h>

#include <map>
#include <thread>

#include "platform/testing/clock.h"
#include "platform/testing/host.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::Pair;

std::string Text(CacheBytes bytes) { return {bytes.begin(), bytes.end()}; }
CacheBytes Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Keeps values only and drops their times to live. The result field steers SetMany alone; the
// other calls answer from the map.
struct Store final : qon::Object<IObjectsCache> {
  qon::result_t SetMany(std::span<const ObjectsCacheEntry> entries) override {
    std::scoped_lock lock(mutex);
    // Counted before the result is looked at, so a failed write-out counts too.
    ++writes;
    if (result != qon::sOk) return result;
    for (const auto& entry : entries) values[Text(entry.key)] = Text(entry.value);
    return qon::sOk;
  }
  qon::result_t Get(CacheBytes key, qon::Blob& value, std::uint32_t& remaining) override {
    std::scoped_lock lock(mutex);
    const auto found = values.find(Text(key));
    if (found == values.end()) return qon::eNotFound;
    value.assign(found->second.begin(), found->second.end());
    // Differs from the 1000 that the fixture sets, so a test can tell an answer of the store from
    // one of the memory.
    remaining = 7;
    return qon::sOk;
  }
  qon::result_t Delete(CacheBytes key) override {
    std::scoped_lock lock(mutex);
    return values.erase(Text(key)) ? qon::sOk : qon::eNotFound;
  }
  qon::result_t Count(std::uint64_t& count) override {
    std::scoped_lock lock(mutex);
    count = values.size();
    return qon::sOk;
  }

  std::mutex mutex;
  std::map<std::string, std::string> values;
  int writes = 0;
  qon::result_t result = qon::sOk;
};

struct BufferedSqliteCacheTest : ::testing::Test {
  void Set(const std::string& key, std::string_view value = "v") {
    EXPECT_EQ(cache->Set(Bytes(key), Bytes(value), 1000), qon::sOk);
  }
  void SetNumbers(int first, int count) {
    for (int i = first; i < first + count; ++i) Set(std::to_string(i));
  }

  fake::StoppedClock clock;
  fake::Host host;
  const qon::objptr_t<Store> store = qon::MakeObject<Store>();
  // Must stay the last member: members are destroyed in reverse order, and the cache still writes
  // to the store when it goes.
  qon::objptr_t<BufferedSqliteCache> cache =
      qon::MakeObject<BufferedSqliteCache>(host.Locator(), store);
};

// The first write starts the five minutes and the second does not move them: 299'000 + 1'000 =
// 300'000 ms. Only the later value arrives, and the hour after that brings no write, as nothing is
// in memory.
TEST_F(BufferedSqliteCacheTest, WritesOutFiveMinutesAfterTheFirstWrite) {
  Set("a", "1");
  clock.Advance(299'000);
  Set("a", "2");
  EXPECT_EQ(store->writes, 0);
  clock.Advance(1'000);
  EXPECT_THAT(store->values, ElementsAre(Pair("a", "2")));
  clock.Advance(3'600'000);
  EXPECT_EQ(store->writes, 1);
}

// With 2000 objects the long delay still holds. The 2001st shortens it to 5 s, and the 2002nd, 3 s
// later, does not start it anew: 3'000 + 2'000 = 5'000 ms.
TEST_F(BufferedSqliteCacheTest, HurriesWhenMuchIsInMemory) {
  SetNumbers(0, 2000);
  clock.Advance(5'000);
  EXPECT_EQ(store->writes, 0);
  Set("one more");
  clock.Advance(3'000);
  Set("and this one does not put it off");
  clock.Advance(2'000);
  EXPECT_EQ(store->values.size(), 2002);
}

TEST_F(BufferedSqliteCacheTest, AnswersFromMemoryAndFromTheStore) {
  store->values = {{"stored", "s"}};
  Set("a", "1");
  qon::Blob value;
  std::uint32_t remaining = 0;
  EXPECT_EQ(cache->Get(Bytes("a"), value, remaining), qon::sOk);
  EXPECT_EQ(Text(value), "1");
  EXPECT_EQ(remaining, 1000);
  // With the clock set back before the entry was written, the remaining time stays at the full
  // 1000 and does not grow.
  clock.SetTime(fake::StoppedClock::kDefaultTime / 2);
  EXPECT_EQ(cache->Get(Bytes("a"), value, remaining), qon::sOk);
  EXPECT_EQ(remaining, 1000);
  clock.SetTime(fake::StoppedClock::kDefaultTime);
  // Now the entry is 1000 ms past its end. It is still found, with nothing remaining; judging that
  // is left to the caller.
  clock.Advance(2000);
  EXPECT_EQ(cache->Get(Bytes("a"), value, remaining), qon::sOk);
  EXPECT_EQ(remaining, 0);
  EXPECT_EQ(cache->Get(Bytes("stored"), value, remaining), qon::sOk);
  EXPECT_EQ(remaining, 7);

  std::uint64_t count = 0;
  EXPECT_EQ(cache->Count(count), qon::sOk);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(cache->Delete(Bytes("a")), qon::sOk);
  // The first Delete succeeded although the object was only in memory; now neither place has it.
  EXPECT_EQ(cache->Delete(Bytes("a")), qon::eNotFound);
  EXPECT_EQ(cache->Delete(Bytes("stored")), qon::sOk);
  EXPECT_TRUE(store->values.empty());
}

TEST_F(BufferedSqliteCacheTest, WritesOutOnDemandAndAtItsEnd) {
  EXPECT_EQ(cache->Flush(), qon::sOk);
  // An empty buffer does not reach the store at all.
  EXPECT_EQ(store->writes, 0);
  Set("a");
  EXPECT_EQ(cache->Flush(), qon::sOk);
  EXPECT_EQ(store->values.size(), 1);
  Set("lost");
  // A batch that the store refuses is dropped, not kept for another try: "lost" is missing at the
  // end, though the store works again by then.
  store->result = qon::eUnspecified;
  EXPECT_EQ(cache->Flush(), qon::eUnspecified);
  store->result = qon::sOk;
  Set("b");
  cache = nullptr;
  EXPECT_THAT(store->values, ElementsAre(Pair("a", "v"), Pair("b", "v")));
}

// The threads use separate ranges of keys, the second one 5000 to 9999. Each deletes its odd keys
// and leaves 2500, so 4 * 2500 = 10'000 = 2 * kKeys remain.
TEST_F(BufferedSqliteCacheTest, ThreadsLoseNothing) {
  constexpr int kKeys = 5000;
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([this, thread] {
      qon::Blob value;
      std::uint32_t remaining = 0;
      for (int i = thread * kKeys; i < (thread + 1) * kKeys; ++i) {
        const std::string key = std::to_string(i);
        Set(key);
        // Moves entries to the store while other threads write, so that Get and Delete meet keys
        // in memory, on their way out and in the store.
        if (i % 500 == 0) cache->Flush();
        EXPECT_EQ(cache->Get(Bytes(key), value, remaining), qon::sOk);
        if (i % 2) {
          EXPECT_EQ(cache->Delete(Bytes(key)), qon::sOk);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  cache = nullptr;
  EXPECT_EQ(store->values.size(), 2 * kKeys);
}

}  // namespace
}  // namespace bl
