// The driver that guards the product. What it is told stands in the log of calls.
#pragma once

#include <atomic>
#include <memory>

#include "platform/product/self_defence.h"
#include "platform/qon/thread_pool.h"
#include "platform/testing/call_log.h"

namespace fake {

using qon::result_t;

class SelfDefence final
    : public qon::Object<product::ISelfDefenceControl, product::IBsodAssert, qon::IStoppable> {
 public:
  explicit SelfDefence(std::shared_ptr<CallLog> calls);
  ~SelfDefence() override;

  // What every operation answers.
  std::atomic<result_t> result{qon::sOk};
  std::atomic<bool> isEnabled{true};

  result_t CheckAvailable() override { return result; }
  result_t IsSelfDefenceEnabled(bool& enabled) override { return enabled = isEnabled, result; }
  result_t SetSelfDefenceEnabled(bool enabled) override {
    isEnabled = enabled;
    return Log("SetSelfDefenceEnabled", enabled);
  }
  result_t SetProcessesProtection(const std::vector<std::uint32_t>& processIds,
                                  bool enabled) override {
    return Log("SetProcessesProtection", processIds, enabled);
  }
  result_t SetFileProtection(const std::u16string& path, bool enabled) override {
    return Log("SetFileProtection", path, enabled);
  }
  result_t RegisterInvisibleProcess(std::uint32_t processId) override {
    return Log("RegisterInvisibleProcess", processId);
  }
  result_t NotifyUiDisconnected(std::uint32_t) override { return Log("NotifyUiDisconnected"); }
  result_t StartEventProcessor() override { return Log("StartEventProcessor"); }
  result_t SetProcessFsSync(std::uint32_t processId, bool enabled) override {
    return Log("SetProcessFsSync", processId, enabled);
  }
  result_t Enable() override { return Log("EnableBsodAssert"); }
  result_t Stop() override { return Log("SelfDefence Stop"); }

 private:
  template <class... Arguments>
  result_t Log(const char* call, const Arguments&... arguments) {
    m_calls->Add(call, arguments...);
    return result;
  }

  const std::shared_ptr<CallLog> m_calls;
};

}  // namespace fake
