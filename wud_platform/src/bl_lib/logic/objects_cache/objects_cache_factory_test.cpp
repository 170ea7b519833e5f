#include "objects_cache_factory.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <map>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/nyq_cache.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/rollback_info_cache.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

CacheBytes Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// One part, in memory, with the codes of the older framework.
struct Reports final : qon::Object<IReportDb> {
  // The cache has to turn this into qon::eNotFound; the tests compare with that.
  static constexpr qon::result_t kNotFound = qon::Code(0x800000C5);

  qon::result_t InitDB(const char* part, std::uint32_t parameter) override {
    calls.Add("InitDB", std::string(part), parameter);
    return initResult;
  }
  qon::result_t SetSizeLimit(const char*, std::uint32_t value) override {
    // Logs the call first and then returns success; the name of the part is left out of the log.
    return calls.Add("SetSizeLimit", value), qon::sOk;
  }
  qon::result_t SetAgeLimit(const char*, std::uint32_t value) override {
    return calls.Add("SetAgeLimit", value), qon::sOk;
  }
  qon::result_t SetRecordsLimit(const char*, std::uint64_t value) override {
    return calls.Add("SetRecordsLimit", value), qon::sOk;
  }
  qon::result_t FindObject(const char*, Bytes key, bool create, std::uint64_t& id) override {
    const std::string name(key.begin(), key.end());
    // Lets a test fail one entry in the middle of a batch.
    if (name == "bad") return qon::eUnspecified;
    if (!create && !ids.contains(name)) return kNotFound;
    // A known name keeps its id, and a new one gets the next number, the first 1. Names are not
    // removed, so no id is given twice.
    id = ids.emplace(name, ids.size() + 1).first->second;
    return qon::sOk;
  }
  qon::result_t PutObjectData(std::uint64_t id, Bytes bytes, DataKind kind) override {
    data[{id, kind}].assign(bytes.begin(), bytes.end());
    return qon::sOk;
  }
  qon::result_t GetObjectData(std::uint64_t id, std::span<std::uint8_t> buffer, std::uint32_t& size,
                              DataKind kind) override {
    const qon::Blob& bytes = data[{id, kind}];
    // Tells the full size even when the buffer is smaller, and copies only what fits. So a caller
    // can ask with an empty buffer first; data that was never put has size 0.
    size = bytes.size();
    std::copy_n(bytes.begin(), std::min(buffer.size(), bytes.size()), buffer.begin());
    return qon::sOk;
  }
  qon::result_t GetObjectCount(const char*, std::uint32_t& count) override {
    count = ids.size();
    return qon::sOk;
  }

  fake::CallLog calls;
  qon::result_t initResult = qon::sOk;
  std::map<std::string, std::uint64_t> ids;
  std::map<std::pair<std::uint64_t, DataKind>, qon::Blob> data;
};

struct ObjectsCachesTest : ::testing::Test {
  const fake::DriveRoot drives;
  fake::StoppedClock clock;
  TestCore core;
  // Declared before the factory, whose initializer uses it.
  const qon::objptr_t<Reports> reports = qon::MakeObject<Reports>();
  const qon::objptr_t<ObjectsCacheFactory> factory =
      MakeLogic<ObjectsCacheFactory>(core.Environment(), reports);
  qon::Blob value;
};

TEST_F(ObjectsCachesTest, KeepsObjectsInTheStoreOfReports) {
  qon::objptr_t<IObjectsCache> cache;
  // A type of 7 has no name and still leads to the store of reports. No age limit is given, so
  // SetAgeLimit must be missing from the calls.
  const ObjectsCacheSettings settings{
      .type = ObjectsCacheType{7}, .path = u"Part", .sizeLimit = 3, .recordsLimit = 9};
  ASSERT_EQ(factory->CreateCache(settings, cache.Ref()), qon::sOk);
  EXPECT_THAT(reports->calls.Take(),
              ElementsAre("InitDB Part 1", "SetSizeLimit 3", "SetRecordsLimit 9"));

  const ObjectsCacheEntry entries[] = {
      {Bytes("a"), Bytes("1"), 60'000}, {Bytes("bad"), Bytes("2"), 0}, {Bytes("b"), Bytes("3"), 0}};
  // SetMany stops at "bad": "a" before it stays stored, and "b" after it is never reached.
  EXPECT_EQ(cache->SetMany(entries), qon::eUnspecified);
  std::uint32_t remaining = 0;
  EXPECT_EQ(cache->Get(Bytes("a"), value, remaining), qon::sOk);
  EXPECT_EQ(value, qon::Blob{'1'});
  EXPECT_EQ(remaining, 60'000);
  clock.Advance(61'000);
  EXPECT_EQ(cache->Get(Bytes("a"), value, remaining), qon::sOk);
  // One second past its end the object is still read, with no time left.
  EXPECT_EQ(remaining, 0);

  core.tracer->Clear();
  EXPECT_EQ(cache->Get(Bytes("b"), value, remaining), qon::eNotFound);
  EXPECT_EQ(cache->Delete(Bytes("a")), qon::sOk);
  EXPECT_EQ(cache->Get(Bytes("a"), value, remaining), qon::eNotFound);
  // Neither a missing nor a deleted key may leave a line of level 300, the level of failures.
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr("300 ")));
  std::uint64_t count = 0;
  EXPECT_EQ(cache->Count(count), qon::sOk);
  // The deleted "a" still counts, and looking for "b" did not create it.
  EXPECT_EQ(count, 1);
  EXPECT_EQ(cache->Set(Bytes("a"), {}, 1000), qon::sOk);
  EXPECT_NE(cache->Get(Bytes("a"), value, remaining), qon::sOk);  // nothing cannot be read back
}

// Both kinds of cache refuse an empty path, and the buffered one passes on the same reason.
TEST_F(ObjectsCachesTest, TellsWhyThereIsNoCache) {
  qon::objptr_t<IObjectsCache> cache;
  qon::objptr_t<IBufferedObjectsCache> buffered;
  for (const auto type : {ObjectsCacheType::kReportDb, ObjectsCacheType::kSqliteFile}) {
    EXPECT_EQ(factory->CreateCache({.type = type}, cache.Ref()), qon::eInvalidArgument);
    EXPECT_EQ(factory->CreateBufferedCache({.type = type}, buffered.Ref()), qon::eInvalidArgument);
  }
  reports->initResult = qon::eNotImplemented;
  EXPECT_EQ(factory->CreateCache({.path = u"Part"}, cache.Ref()), qon::eNotInitialized);
  // A failed creation leaves the caller's pointer empty.
  EXPECT_EQ(cache, nullptr);

  const ObjectsCacheSettings file{.type = ObjectsCacheType::kSqliteFile, .path = u"C:\\a.db"};
  ASSERT_EQ(factory->CreateBufferedCache(file, buffered.Ref()), qon::sOk);
  EXPECT_EQ(buffered->Set(Bytes("a"), Bytes("1"), 1000), qon::sOk);
  EXPECT_EQ(buffered->Flush(), qon::sOk);
}

TEST_F(ObjectsCachesTest, RollbackInformationOutlivesAFullDisk) {
  core.environment->Set(u"DataFolder", u"C:\\data");
  const auto cache = MakeLogic<RollbackInfoCache>(core.Environment(), factory);
  {
    // The disk is full only within this block. The same cache object must work afterwards without
    // being made again.
    const fake::FullDisk full;
    EXPECT_NE(cache->Set(Bytes("a"), Bytes("1"), 1), qon::sOk);
  }
  EXPECT_EQ(cache->Set(Bytes("a"), Bytes("1"), 1), qon::sOk);
  // One second more than 32 bits of milliseconds can hold: 4'294'968'000 against at most
  // 4'294'967'295. Such an object must not wrap round to a short life; below it is still valid
  // when the clock has doubled.
  EXPECT_EQ(cache->Set(Bytes("b"), Bytes("2"), 4'294'968), qon::sOk);
  EXPECT_EQ(cache->Get(Bytes("a"), value), qon::sOk);
  clock.Advance(1000);
  // Cleared so that the check below proves that an expired object still hands out its value.
  value.clear();
  EXPECT_EQ(cache->Get(Bytes("a"), value), IObjectsCacheService::kExpired);
  EXPECT_EQ(value, qon::Blob{'1'});
  clock.SetTime(fake::StoppedClock::kDefaultTime * 2);
  EXPECT_EQ(cache->Get(Bytes("b"), value), qon::sOk);
  EXPECT_EQ(cache->Delete(Bytes("b")), qon::sOk);
  core.tracer->Clear();
  EXPECT_EQ(cache->Get(Bytes("b"), value), qon::eNotFound);
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr("300 ")));
}

// The cache can be made while its store is not ready: the first Put reports the failure, and the
// second opens the store and succeeds.
TEST_F(ObjectsCachesTest, TheReputationCacheWaitsForItsStore) {
  reports->initResult = qon::eNotInitialized;
  const auto cache = MakeLogic<NyqCache>(core.Environment(), factory);
  EXPECT_EQ(cache->Put(Bytes("a"), Bytes("1"), 2), qon::eNotInitialized);
  reports->initResult = qon::sOk;
  // Drops the failed attempt, so that the next look at the log shows the second one only.
  reports->calls.Take();
  EXPECT_EQ(cache->Put(Bytes("a"), Bytes("1"), 2), qon::sOk);
  EXPECT_THAT(reports->calls.Take(), ElementsAre("InitDB NyqCache 1", "SetSizeLimit 30",
                                                 "SetAgeLimit 30", "SetRecordsLimit 1000000"));
  std::uint32_t seconds = 0;
  EXPECT_EQ(cache->Get(Bytes("a"), value, seconds), qon::sOk);
  EXPECT_EQ(seconds, 2);
  clock.Advance(2000);
  EXPECT_EQ(cache->Get(Bytes("a"), value, seconds), IObjectsCacheService::kExpired);
  EXPECT_EQ(cache->Get(Bytes("a"), value), IObjectsCacheService::kExpired);
  EXPECT_EQ(cache->Delete(Bytes("a")), qon::sOk);
  EXPECT_EQ(cache->Get(Bytes("a"), value), qon::eNotFound);
  EXPECT_EQ(cache->Put(Bytes("b"), Bytes("2"), 4'294'968), qon::sOk);
  // A day has 864'000'000'000 steps of 100 ns, so this is 1000 days on, far beyond the 49.7 days
  // that 4'294'968 s make.
  clock.SetTime(fake::StoppedClock::kDefaultTime + 1'000ull * 864'000'000'000);
  EXPECT_EQ(cache->Get(Bytes("b"), value), qon::sOk);
}

}  // namespace
}  // namespace bl
