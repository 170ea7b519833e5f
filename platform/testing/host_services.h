// Smaller services of the host, with what a test sets and asks. What the module tells them stands
// in the host's call log.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "platform/qon/service_hooks.h"
#include "platform/qon/system_info.h"
#include "platform/qon/thread_pool.h"
#include "platform/testing/call_log.h"

namespace fake {

using qon::result_t;

// The sessions and the processor are those of the machine (platform/testing/machine.h).
class SystemInfo final : public qon::Object<qon::ISystemInfo> {
 public:
  SystemInfo();
  ~SystemInfo() override;

  // These are atomic, so a test may change them while other threads ask for them.
  std::atomic<std::uint32_t> state{1};
  std::atomic<std::uint32_t> osVersionId{19};
  std::atomic<std::uint32_t> edition{0};
  std::atomic<std::uint32_t> extendedEdition{0};
  std::atomic<bool> isOnBattery{false};
  std::atomic<bool> isOsExchanged{false};
  std::atomic<bool> isDeviceGuardOn{false};
  // The id that the hardware has now, and whether the stored one must give way to it.
  void SetMachineId(std::u16string id, bool replacesStored = false);

  // The comma operator stores the value first and then yields sOk as the result; the other inline
  // getters of this class work the same way.
  result_t GetState(std::uint32_t& out) override { return out = state, qon::sOk; }
  result_t Is64BitSystem(std::uint32_t& unused, bool& is64Bit) override;
  result_t GetOsVersion(std::uint32_t& version, bool& is64Bit) override;
  // Reads the two fields one after the other, so a test that changes both should do so before the
  // module asks, or the answer can mix old and new.
  result_t GetEdition(std::uint32_t& out, std::uint32_t& extended) override {
    return out = edition, extended = extendedEdition, qon::sOk;
  }
  result_t IsOnBattery(bool& out) override { return out = isOnBattery, qon::sOk; }
  result_t GetActiveSessions(std::vector<qon::SessionRecord>& sessions) override;
  result_t IsSessionActive(std::uint64_t sessionId, bool& active) override;
  result_t ComputeMachineId(const std::u16string& systemDrive, std::u16string& id,
                            bool& replace) override;
  result_t CheckStoredMachineId(const std::u16string& id, bool& replace) override;
  // Follows isOsExchanged alone; a new osVersionId doesn't change the answer.
  result_t IsOsVerChangedAndAdaptationRequired(bool& out) override {
    return out = isOsExchanged, qon::sOk;
  }
  result_t GetDeviceGuardState(bool& out) override { return out = isDeviceGuardOn, qon::sOk; }

 private:
  // For the id and its flag, which belong together and can't be one atomic, as a std::u16string
  // isn't trivially copyable.
  std::mutex m_lock;
  std::u16string m_machineId = u"{8F6A5F0E-3B1D-4C7E-9A52-6D0B7E41C9F3}";
  bool m_replacesStoredId = false;
};

// Holds its items in memory, by id, so they last no longer than the object. The storage, its
// session and the part that is stopped are one object and share these items.
class SecureStorage final
    : public qon::Object<qon::ISecureStorage, qon::ISecureStorageSession, qon::IStoppable> {
 public:
  // A constructor that takes the log gets the host's own when HostService makes the object.
  explicit SecureStorage(std::shared_ptr<CallLog> calls);
  ~SecureStorage() override;

  // Empty for an item that isn't there.
  std::vector<std::uint8_t> GetItem(std::uint32_t id) const;
  // Writing fails with this, until it is 0.
  std::atomic<result_t> writeResult{qon::sOk};

  // The caller's buffer sets the limit for what can be read, as a span can't grow.
  result_t ReadItem(std::uint32_t id, std::span<std::uint8_t> buffer) override;
  // The span is only a view of the caller's bytes; what stays in m_items is a copy.
  result_t WriteItem(std::uint32_t id, std::span<const std::uint8_t> data) override;
  result_t OnProductStop() override;
  result_t Stop() override;

 private:
  const std::shared_ptr<CallLog> m_calls;
  // Mutable, so that the const GetItem can lock it.
  mutable std::mutex m_lock;
  std::map<std::uint32_t, std::vector<std::uint8_t>> m_items;
};

// Its values belong to the object, so what is reported in one host isn't seen in another.
class DiagnosticsSwitches final : public qon::Object<qon::IDiagnosticsSwitches> {
 public:
  DiagnosticsSwitches();
  ~DiagnosticsSwitches() override;

  result_t Report(std::uint32_t feature, std::uint32_t value) override;
  result_t Withdraw(std::uint32_t feature) override;
  result_t Query(std::uint32_t feature, std::uint32_t& value, bool& enabled) override;

 private:
  std::mutex m_lock;
  std::map<std::uint32_t, std::uint32_t> m_values;
};

// Wants all statistics but those that a test names.
class StatisticsSendPolicy final : public qon::Object<qon::IStatisticsSendPolicy> {
 public:
  StatisticsSendPolicy();
  ~StatisticsSendPolicy() override;

  void Refuse(std::u16string name);
  result_t IsSendNeeded(const std::u16string& name) override;

 private:
  std::mutex m_lock;
  // A set, so refusing a name twice is the same as refusing it once.
  std::set<std::u16string> m_refused;
};

// The services that the module only tells something.
class HostListener final
    : public qon::Object<qon::IServiceControl, qon::IStopObserver, qon::ICatalogRegistrar> {
 public:
  explicit HostListener(std::shared_ptr<CallLog> calls);
  ~HostListener() override;

  result_t SetAutostart(bool on) override { return Log("SetAutostart", on); }
  result_t OnStopBegins() override { return Log("OnStopBegins"); }
  result_t OnComponentsReleased() override { return Log("OnComponentsReleased"); }
  result_t RegisterCatalogs(const std::u16string& location) override {
    return Log("RegisterCatalogs", location);
  }
  result_t UnregisterCatalogs() override { return Log("UnregisterCatalogs"); }

 private:
  // Yields sOk after logging, which lets each method above be a single return, whatever the number
  // and types of its arguments.
  template <class... Arguments>
  result_t Log(const char* call, const Arguments&... arguments) {
    m_calls->Add(call, arguments...);
    return qon::sOk;
  }

  // Shared with whoever reads the log, so the entries can outlive this object.
  const std::shared_ptr<CallLog> m_calls;
};

}  // namespace fake
