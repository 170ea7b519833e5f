// The product's components that talk to the cloud. What they are told stands in the log of calls.
#pragma once

#include <atomic>
#include <memory>

#include "platform/product/cloud_services.h"
#include "platform/testing/call_log.h"

namespace fake {

class CloudServices final : public qon::Object<product::INyqKeysState, product::IWebConsoleEvents> {
 public:
  explicit CloudServices(std::shared_ptr<CallLog> calls);
  ~CloudServices() override;

  std::atomic<qon::result_t> keysState{qon::sFalse};

  qon::result_t AreKeysOverdue() override { return keysState; }
  qon::result_t PublishUpdateSucceeded() override;

 private:
  const std::shared_ptr<CallLog> m_calls;
};

}  // namespace fake
