// The small items that nobody but the product may change.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/qon/service_hooks.h"
#include "platform/qon/thread_pool.h"
#include "platform/testing/call_log.h"

namespace fake {

using qon::result_t;

class SecureStorage final
    : public qon::Object<qon::ISecureStorage, qon::ISecureStorageSession, qon::IStoppable> {
 public:
  explicit SecureStorage(std::shared_ptr<CallLog> calls);
  ~SecureStorage() override;

  // Empty for an item that isn't there.
  std::vector<std::uint8_t> GetItem(std::uint32_t id) const;
  std::map<std::uint32_t, std::vector<std::uint8_t>> All() const;
  // Writing fails with this, until it is 0.
  std::atomic<result_t> writeResult{qon::sOk};

  result_t ReadItem(std::uint32_t id, std::span<std::uint8_t> buffer) override;
  result_t WriteItem(std::uint32_t id, std::span<const std::uint8_t> data) override;
  result_t OnProductStop() override;
  result_t Stop() override;

 private:
  const std::shared_ptr<CallLog> m_calls;
  mutable std::mutex m_lock;
  std::map<std::uint32_t, std::vector<std::uint8_t>> m_items;
};

}  // namespace fake
