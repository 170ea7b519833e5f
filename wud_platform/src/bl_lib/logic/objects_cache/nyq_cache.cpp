/*
 * Sets up a part of the store of reports and turns the remaining milliseconds of an object into
 * success or kExpired. The two Get methods differ in whether they also report the time.
 */
#include "nyq_cache.h"

#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<NyqCache, IObjectsCacheFactory>(0x93F2F96B);

namespace {

constexpr const char* kSource = "logic\\nyq_objects_cache";

ObjectsCacheSettings MakeSettings() {
  return {.type = ObjectsCacheType::kReportDb,
          .path = u"NyqCache",
          .sizeLimit = 30,
          .ageLimit = 30,
          .recordsLimit = 1'000'000};
}

}  // namespace

NyqCache::NyqCache(LogicEnvironment& environment, qon::objptr_t<IObjectsCacheFactory> factory)
    : Logic(environment, "NyqCache"), m_cache(std::move(factory), MakeSettings()) {}

result_t NyqCache::Get(CacheBytes key, qon::Blob& value) {
  std::uint32_t remaining = 0;
  const result_t got =
      qon::TraceFailedResult(Tracer(), kSource, 84, "m_cache->Get(key, value, remainingTimeToLive)",
                             m_cache.Get(key, value, remaining));
  if (!qon::QON_SUCCEEDED(got)) return got;
  // The value is filled in for an expired object as well.
  return remaining > 0 ? qon::sOk : kExpired;
}

result_t NyqCache::Get(CacheBytes key, qon::Blob& value, std::uint32_t& remainingSeconds) {
  std::uint32_t remaining = 0;
  const result_t got = m_cache.Get(key, value, remaining);
  // A missing key is an ordinary answer and leaves no trace; other failures do.
  if (got == qon::eNotFound) return got;
  if (!qon::QON_SUCCEEDED(got)) return qon::TraceFailedResult(Tracer(), kSource, 108, "rc", got);
  // Rounded down: 1'999 ms give 1 s, while 999 ms give 0 and count as expired.
  remainingSeconds = remaining / 1000;
  return remainingSeconds > 0 ? qon::sOk : kExpired;
}

}  // namespace bl
