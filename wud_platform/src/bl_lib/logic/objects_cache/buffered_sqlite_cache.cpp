/*
 * Collects written entries in memory and passes them to the underlying store in batches. SetMany
 * fills m_current and asks a timer for a write-out, which swaps the entries into m_flushing,
 * stores them and then lets them go. Get looks in m_current, then in m_flushing and at last in the
 * store, so an entry stays readable while it is being written. The write lock covers write-outs,
 * Delete and Count, and the buffer lock covers the two maps. Where both are needed, the write lock
 * is taken first.
 */
#include "buffered_sqlite_cache.h"

#include "platform/qon/thread_pool.h"
#include "qon/exception.h"
#include "qon/trace.h"

namespace bl {

using qon::result_t;

namespace {

// The short delay applies above this number: 2000 entries still wait 300'000, and 2001 wait 5'000.
constexpr std::size_t kOverflow = 2000;
constexpr std::uint32_t kOverflowDelay = 5'000;
constexpr std::uint32_t kWriteOutDelay = 300'000;
constexpr std::uint32_t kCheckInterval = 600'000;

// A view of the same bytes without a copy, valid only as long as they are.
std::string_view AsText(CacheBytes bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
CacheBytes AsBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

struct HexBytes {
  CacheBytes bytes;
};
qon::TraceStream& operator<<(qon::TraceStream& stream, HexBytes hex) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  // High half first, so the byte 0x3F becomes "3F".
  for (const std::uint8_t byte : hex.bytes) stream << kDigits[byte >> 4] << kDigits[byte & 15];
  return stream;
}

}  // namespace

BufferedSqliteCache::BufferedSqliteCache(qon::IServiceLocator* locator,
                                         qon::objptr_t<IObjectsCache> store)
    : m_tracer(qon::CreatePrefixedTracer(locator, "BufferedSqliteCache")),
      m_store(std::move(store)),
      m_writeOut(locator, [this] { WriteOut(); }),
      m_check(locator, [this] { CheckPeriodically(); }) {
  // Without a timer nothing would leave the memory.
  qon::objptr_t<qon::ITimer> timer;
  qon::CheckResult(locator->GetService(qon::ITimer::iid, 0, timer.RefVoid()),
                   "logic\\buffered_sqlite_cache_impl", 0);
  m_check.Start(kCheckInterval);
}

BufferedSqliteCache::~BufferedSqliteCache() {
  // The check goes first, because its handler starts the write-out timer again. With both stopped,
  // the last entries are written here.
  m_check.Stop();
  m_writeOut.Stop();
  WriteOut();
}

result_t BufferedSqliteCache::SetMany(std::span<const ObjectsCacheEntry> entries) {
  return qon::Guard(m_tracer.Get(), [&] {
    // Values are copied before the lock is taken.
    std::vector<Entry> copies;
    copies.reserve(entries.size());
    for (const ObjectsCacheEntry& entry : entries) {
      copies.push_back({{entry.value.begin(), entry.value.end()}, BeginLife(entry.timeToLive)});
    }
    std::uint32_t delay = 0;
    {
      std::scoped_lock lock(m_bufferLock);
      for (std::size_t i = 0; i < entries.size(); ++i) {
        const std::string_view key = AsText(entries[i].key);
        const auto found = m_current.find(key);
        if (found != m_current.end()) {
          // The old value moves into the copies and is freed after the lock is released. When a
          // key occurs twice in one call, the later entry wins.
          std::swap(found->second, copies[i]);
        } else {
          m_current.emplace(key, std::move(copies[i]));
        }
      }
      delay = TakeSoonerDelay();
    }
    // Started outside the buffer lock; 0 means that an earlier request is soon enough.
    if (delay) m_writeOut.Start(delay);
  });
}

result_t BufferedSqliteCache::Set(CacheBytes key, CacheBytes value, std::uint32_t timeToLive) {
  const ObjectsCacheEntry entry{key, value, timeToLive};
  return SetMany({&entry, 1});
}

// How soon to write out, or 0 when that is asked for already.
std::uint32_t BufferedSqliteCache::TakeSoonerDelay() {
  QON_TRACE(m_tracer, 800) << "Entries in cache: " << m_current.size();
  // The first entry asks for 300'000, and further ones get 0 until the 2001st brings the delay
  // down to 5'000. The caller must hold m_bufferLock.
  const std::uint32_t delay = m_current.size() > kOverflow ? kOverflowDelay : kWriteOutDelay;
  if (delay >= m_requestedDelay) return 0;
  return m_requestedDelay = delay;
}

// Makes up for a request that the timer refused.
void BufferedSqliteCache::CheckPeriodically() {
  m_check.Start(kCheckInterval);
  std::uint32_t delay = 0;
  {
    std::scoped_lock lock(m_bufferLock);
    // Forgets the earlier request, so that the call below gives a real delay and not 0.
    m_requestedDelay = kNoDelay;
    delay = TakeSoonerDelay();
  }
  m_writeOut.Start(delay);
}

result_t BufferedSqliteCache::WriteOut() {
  std::scoped_lock lock(m_writeLock);
  {
    std::scoped_lock bufferLock(m_bufferLock);
    // Reset even when there is nothing to write, or the next Set would take the old request as
    // still pending and start no timer.
    m_requestedDelay = kNoDelay;
    if (m_current.empty()) return qon::sOk;
    // The batch is empty here, since each write-out empties it before releasing the write lock. So
    // m_current starts anew, and storing needs no buffer lock.
    std::swap(m_current, m_flushing);
  }
  // Only this function changes the batch, and Delete, which waits for the write lock.
  const result_t stored = Store(m_flushing);
  // Declared before the lock and so destroyed after it, which keeps the freeing of a large batch
  // out of the locked time.
  Buffer written;
  std::scoped_lock bufferLock(m_bufferLock);
  std::swap(written, m_flushing);
  return stored;
}

result_t BufferedSqliteCache::Store(const Buffer& batch) {
  try {
    QON_TRACE(m_tracer, 700) << "Sync to disk: " << batch.size() << " entries";
    std::vector<ObjectsCacheEntry> entries;
    entries.reserve(batch.size());
    for (const auto& [key, entry] : batch) {
      // Keys and values are views into the batch, which must stay unchanged until the store
      // returns. The store gets the time that is left, not the full time to live.
      entries.push_back({AsBytes(key), entry.value, RemainingTime(entry.life)});
    }
    return m_store->SetMany(entries);
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), 300, "Flush to db failed");
  }
}

result_t BufferedSqliteCache::Flush() {
  m_writeOut.Cancel();
  return WriteOut();
}

const BufferedSqliteCache::Entry* BufferedSqliteCache::Find(std::string_view key) const {
  // The newer buffer comes first, as a key set again during a write-out is in both. The caller
  // must hold m_bufferLock for as long as it uses the result.
  for (const Buffer* buffer : {&m_current, &m_flushing}) {
    const auto found = buffer->find(key);
    if (found != buffer->end()) return &found->second;
  }
  return nullptr;
}

bool BufferedSqliteCache::GetBuffered(CacheBytes key, qon::Blob& value, std::uint32_t& remaining) {
  std::scoped_lock lock(m_bufferLock);
  const Entry* const entry = Find(AsText(key));
  if (!entry) return false;
  value = entry->value;
  remaining = RemainingTime(entry->life);
  return true;
}

result_t BufferedSqliteCache::Get(CacheBytes key, qon::Blob& value, std::uint32_t& remaining) {
  try {
    // Entries leave the memory after the store has been given them, so a key that was just written
    // out is looked up there.
    if (!GetBuffered(key, value, remaining)) return m_store->Get(key, value, remaining);
    QON_TRACE(m_tracer, 700) << "Found key in memory cache: " << HexBytes{key}
                             << ", ttl: " << remaining << " ms";
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), 300, "Failed to Get records");
  }
}

result_t BufferedSqliteCache::Delete(CacheBytes key) {
  try {
    // Waits for a running write-out, which could otherwise put the key back after it was deleted
    // from the store.
    std::scoped_lock lock(m_writeLock);
    bool wasBuffered = false;
    {
      std::scoped_lock bufferLock(m_bufferLock);
      for (Buffer* buffer : {&m_current, &m_flushing}) {
        const auto found = buffer->find(AsText(key));
        if (found == buffer->end()) continue;
        buffer->erase(found);
        wasBuffered = true;
      }
    }
    const result_t deleted = m_store->Delete(key);
    // A key that was still buffered may never have reached the store, so the store's answer counts
    // only for keys that were not.
    return wasBuffered ? qon::sOk : deleted;
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), 300, "Failed to delete records");
  }
}

result_t BufferedSqliteCache::Count(std::uint64_t& count) {
  try {
    // Keeps a batch from moving between the two counts. With 10 entries stored and 5 in the batch,
    // the store could report 10 and the batch be gone before it is counted.
    std::scoped_lock lock(m_writeLock);
    count = 0;
    const result_t counted = m_store->Count(count);
    std::scoped_lock bufferLock(m_bufferLock);
    count += m_current.size() + m_flushing.size();
    return counted;
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), 300, "Failed to get count of records");
  }
}

}  // namespace bl
