// The cache that a component offers to others, with times to live in seconds. It is opened when it
// is first used, and again while that fails: neither a full disk nor a missing store keeps the
// product from starting. Nothing is thrown here, as the caches throw nothing.
#pragma once

#include <mutex>

#include "wud_platform/bl/interfaces/objects_cache.h"

namespace bl {

class CacheOnDemand {
 public:
  CacheOnDemand(qon::objptr_t<IObjectsCacheFactory> factory, ObjectsCacheSettings settings)
      : m_factory(std::move(factory)), m_settings(std::move(settings)) {}

  qon::result_t Set(CacheBytes key, CacheBytes value, std::uint32_t seconds);
  // The remaining time is in milliseconds.
  qon::result_t Get(CacheBytes key, qon::Blob& value, std::uint32_t& remaining);
  qon::result_t Delete(CacheBytes key);

 private:
  qon::result_t Open(qon::objptr_t<IObjectsCache>& cache);

  const qon::objptr_t<IObjectsCacheFactory> m_factory;
  const ObjectsCacheSettings m_settings;

  std::mutex m_lock;  // held while the cache is opened: its file takes one user only
  qon::objptr_t<IObjectsCache> m_cache;
};

}  // namespace bl
