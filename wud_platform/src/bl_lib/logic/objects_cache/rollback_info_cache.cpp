/*
 * Fixes where the rollback cache keeps its file and how much it may hold, and turns the remaining
 * time that the cache beneath reports into a result code: kExpired when a value was found but its
 * time is over.
 */
#include "rollback_info_cache.h"

#include "qon/filesystem.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<RollbackInfoCache, IObjectsCacheFactory>(0x9CF84DB1);

RollbackInfoCache::RollbackInfoCache(LogicEnvironment& environment,
                                     qon::objptr_t<IObjectsCacheFactory> factory)
    : Logic(environment, "RollbackInfoCache"), m_cache(std::move(factory), MakeSettings()) {}

// Runs while m_cache is still being constructed, so it may use the Logic base but not m_cache.
ObjectsCacheSettings RollbackInfoCache::MakeSettings() const {
  const std::u16string folder = ExpandEnvironmentString(u"%DataFolder%");
  return {.type = ObjectsCacheType::kSqliteFile,
          .path = qon::filesystem::Join(folder, u"rollback_info_cache.db"),
          .journal = true,
          .sizeLimit = 30,
          .ageLimit = 1095,
          .recordsLimit = 1'000'000};
}

result_t RollbackInfoCache::Get(CacheBytes key, qon::Blob& value) {
  std::uint32_t remaining = 0;
  const result_t got = m_cache.Get(key, value, remaining);
  // An absent key is an ordinary answer and is not traced as a failure.
  if (got == qon::eNotFound) return got;
  if (!qon::QON_SUCCEEDED(got)) {
    return qon::TraceFailedResult(Tracer(), "logic\\rollback_info_objects_cache", 0, "rc", got);
  }
  return remaining > 0 ? qon::sOk : kExpired;
}

}  // namespace bl
