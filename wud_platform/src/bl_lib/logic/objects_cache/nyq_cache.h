// Keeps what the cloud reputation network has said of files and addresses.
#pragma once

#include "wud_platform/bl/logic_base.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/cache_on_demand.h"

namespace bl {

// Offers two interfaces over one cache, so an object written with Put is also found by the Get
// without a time, and by Delete.
class NyqCache final : public Logic<IObjectsCacheService, INyqObjectsCacheEx> {
 public:
  NyqCache(LogicEnvironment& environment, qon::objptr_t<IObjectsCacheFactory> factory);

  // Seconds become milliseconds in CacheOnDemand.
  result_t Set(CacheBytes key, CacheBytes value, std::uint32_t seconds) override {
    return m_cache.Set(key, value, seconds);
  }
  result_t Get(CacheBytes key, qon::Blob& value) override;
  result_t Delete(CacheBytes key) override { return m_cache.Delete(key); }

  result_t Put(CacheBytes key, CacheBytes value, std::uint32_t seconds) override {
    return m_cache.Set(key, value, seconds);
  }
  // Sets the seconds for an expired object too, to 0; they stay untouched when reading fails.
  result_t Get(CacheBytes key, qon::Blob& value, std::uint32_t& remainingSeconds) override;

 private:
  CacheOnDemand m_cache;
};

}  // namespace bl
