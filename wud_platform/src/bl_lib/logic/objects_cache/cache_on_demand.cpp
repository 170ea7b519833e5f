/*
 * Passes each call on to a cache that Open creates when it is first needed. If that fails, the
 * caller gets the reason, and the next call tries again.
 */
#include "cache_on_demand.h"

#include "wud_platform/src/bl_lib/logic/objects_cache/time_to_live.h"

namespace bl {

using qon::result_t;

// The lock covers only the opening and the copy of the pointer. The caller then works with a
// reference of its own, outside the lock.
result_t CacheOnDemand::Open(qon::objptr_t<IObjectsCache>& cache) {
  std::scoped_lock lock(m_lock);
  const result_t opened = m_cache ? qon::sOk : m_factory->CreateCache(m_settings, m_cache.Ref());
  cache = m_cache;
  return opened;
}

result_t CacheOnDemand::Set(CacheBytes key, CacheBytes value, std::uint32_t seconds) {
  qon::objptr_t<IObjectsCache> cache;
  const result_t opened = Open(cache);
  return cache ? cache->Set(key, value, SecondsToTimeToLive(seconds)) : opened;
}

result_t CacheOnDemand::Get(CacheBytes key, qon::Blob& value, std::uint32_t& remaining) {
  qon::objptr_t<IObjectsCache> cache;
  const result_t opened = Open(cache);
  return cache ? cache->Get(key, value, remaining) : opened;
}

result_t CacheOnDemand::Delete(CacheBytes key) {
  qon::objptr_t<IObjectsCache> cache;
  const result_t opened = Open(cache);
  return cache ? cache->Delete(key) : opened;
}

}  // namespace bl
