// The product's drivers. What they are told stands in the log of calls.
#pragma once

#include <atomic>
#include <memory>

#include "platform/product/drivers.h"
#include "platform/product/safe_browsers.h"
#include "platform/testing/call_log.h"

namespace fake {

using qon::result_t;

// A monitor that remembers its state. A test may change `result` while another thread is calling,
// as both are atomic.
class FileMonitor final : public qon::Object<product::IFileMonitor> {
 public:
  explicit FileMonitor(std::shared_ptr<CallLog> calls);
  ~FileMonitor() override;

  // What SetState answers.
  std::atomic<result_t> result{qon::sOk};

  result_t SetState(std::uint32_t state) override;
  result_t GetState(std::uint32_t& state) override;

 private:
  const std::shared_ptr<CallLog> m_calls;
  // Gives GetState an answer before the first SetState.
  std::atomic<std::uint32_t> m_state{product::IFileMonitor::kStopped};
};

// One class has both interfaces, so the settings for the mode and for the browsers are in one
// place.
class Hypervisor final : public qon::Object<product::IHypervisor, product::ISafeBrowsersProvider> {
 public:
  explicit Hypervisor(std::shared_ptr<CallLog> calls);
  ~Hypervisor() override;

  // What SupportState answers, whatever mode was set.
  std::atomic<std::uint32_t> supportState{kSupported};
  // The length of the list from GetSafeBrowsers, which is empty unless a test raises this.
  std::atomic<std::size_t> browsersCount{0};
  // What SetHvmMode answers.
  std::atomic<result_t> result{qon::sOk};

  result_t SetHvmMode(std::uint32_t mode) override;
  result_t SupportState(std::uint32_t& state) override;
  result_t GetSafeBrowsers(std::vector<std::uint32_t>& browsers, std::uint32_t reserved) override;

 private:
  const std::shared_ptr<CallLog> m_calls;
};

// Has nothing to set: Reinstall succeeds each time, and the log alone shows that it was called.
class Certificates final : public qon::Object<product::ICertificatesReinstaller> {
 public:
  explicit Certificates(std::shared_ptr<CallLog> calls);
  ~Certificates() override;

  result_t Reinstall() override;

 private:
  // Shared ownership: the log outlasts this object if the test holds it too.
  const std::shared_ptr<CallLog> m_calls;
};

}  // namespace fake
