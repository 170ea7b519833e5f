// Memory in front of an object cache: what is written stays there for a while, and reaches the
// store in one piece. What was not written out when the process is killed is lost.
#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/interfaces/objects_cache.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/time_to_live.h"

namespace bl {

class BufferedSqliteCache final : public qon::Object<IBufferedObjectsCache> {
 public:
  BufferedSqliteCache(qon::IServiceLocator* locator, qon::objptr_t<IObjectsCache> store);
  ~BufferedSqliteCache() override;

  qon::result_t SetMany(std::span<const ObjectsCacheEntry> entries) override;
  qon::result_t Set(CacheBytes key, CacheBytes value, std::uint32_t timeToLive) override;
  qon::result_t Get(CacheBytes key, qon::Blob& value, std::uint32_t& remaining) override;
  qon::result_t Delete(CacheBytes key) override;
  // An object that is in memory and in the store counts twice.
  qon::result_t Count(std::uint64_t& count) override;
  qon::result_t Flush() override;

 private:
  struct Entry {
    qon::Blob value;
    Lifetime life;
  };
  // Finds a key by the caller's bytes.
  struct HashKey : std::hash<std::string_view> {
    using is_transparent = void;
  };
  using Buffer = std::unordered_map<std::string, Entry, HashKey, std::equal_to<>>;

  static constexpr std::uint32_t kNoDelay = ~std::uint32_t{0};

  const Entry* Find(std::string_view key) const;
  bool GetBuffered(CacheBytes key, qon::Blob& value, std::uint32_t& remaining);
  std::uint32_t TakeSoonerDelay();
  void CheckPeriodically();
  qon::result_t WriteOut();
  qon::result_t Store(const Buffer& batch);

  const qon::objptr_t<qon::ITracer> m_tracer;
  const qon::objptr_t<IObjectsCache> m_store;

  std::mutex m_writeLock;  // one call that changes the store at a time; taken before the next lock

  // Guards the members below; never held while the store is called. Readers hold it so shortly that
  // letting them in side by side would take longer.
  std::mutex m_bufferLock;
  Buffer m_current;
  Buffer m_flushing;                          // what is being written out
  std::uint32_t m_requestedDelay = kNoDelay;  // of the next write-out

  DelayedCall m_writeOut;
  DelayedCall m_check;
};

}  // namespace bl
