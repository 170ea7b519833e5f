// The host's part in schedules. It logs its calls, and a test can keep it from starting.
#pragma once

#include <atomic>
#include <memory>

#include "platform/qon/service_hooks.h"
#include "platform/testing/call_log.h"

namespace fake {

class SchedulingSupport final : public qon::Object<qon::ISchedulingSupport> {
 public:
  explicit SchedulingSupport(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}

  std::atomic<qon::result_t> startResult{qon::sOk};

  qon::result_t Start() override {
    m_calls->Add("SchedulingSupport Start");
    return startResult;
  }
  qon::result_t Stop() override {
    m_calls->Add("SchedulingSupport Stop");
    return qon::sOk;
  }

 private:
  const std::shared_ptr<CallLog> m_calls;
};

}  // namespace fake
