// Keeps what is needed to undo the changes of malware.
#pragma once

#include "wud_platform/bl/logic_base.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/cache_on_demand.h"

namespace bl {

// The calls go to m_cache, which the constructor sets up from the factory and MakeSettings. Set
// and Delete hand its result on unchanged, while Get also tells a value in its time from an
// expired one.
class RollbackInfoCache final : public Logic<IObjectsCacheService> {
 public:
  RollbackInfoCache(LogicEnvironment& environment, qon::objptr_t<IObjectsCacheFactory> factory);

  result_t Set(CacheBytes key, CacheBytes value, std::uint32_t seconds) override {
    return m_cache.Set(key, value, seconds);
  }
  result_t Get(CacheBytes key, qon::Blob& value) override;
  result_t Delete(CacheBytes key) override { return m_cache.Delete(key); }

 private:
  ObjectsCacheSettings MakeSettings() const;

  CacheOnDemand m_cache;
};

}  // namespace bl
