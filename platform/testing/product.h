// The product's other components, with what a test sets and asks. What the module tells them stands
// in the host's call log.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>

#include "platform/product/application_info.h"
#include "platform/product/scan_engine.h"
#include "platform/product/self_defence.h"
#include "platform/product/threats.h"
#include "platform/product/updater_events.h"
#include "platform/qon/thread_pool.h"
#include "platform/testing/call_log.h"
#include "platform/testing/event_source.h"

namespace fake {

using qon::result_t;

// Stands in for three interfaces with one object. Operations that change something go through Log,
// which records the call and answers with the result a test has set; the two queries answer
// without leaving an entry.
class SelfDefence final
    : public qon::Object<product::ISelfDefenceControl, product::IBsodAssert, qon::IStoppable> {
 public:
  // The log is shared with its other writers, so calls to several components stand in one
  // sequence.
  explicit SelfDefence(std::shared_ptr<CallLog> calls);
  ~SelfDefence() override;

  // What every operation answers.
  std::atomic<result_t> result{qon::sOk};
  // Starts as true and then follows SetSelfDefenceEnabled; a test can also set it directly,
  // without an entry in the log.
  std::atomic<bool> isEnabled{true};

  result_t CheckAvailable() override { return result; }
  // The comma sets the output first and then returns the result, so the flag is filled in even
  // when the answer is an error.
  result_t IsSelfDefenceEnabled(bool& enabled) override { return enabled = isEnabled, result; }
  result_t SetSelfDefenceEnabled(bool enabled) override {
    // Changes even when the result is an error, so a test of refusal shouldn't read the flag as
    // proof of success.
    isEnabled = enabled;
    return Log("SetSelfDefenceEnabled", enabled);
  }
  result_t SetProcessesProtection(const std::vector<std::uint32_t>& processIds,
                                  bool enabled) override {
    // Processes 4 and 88 with true are logged as "SetProcessesProtection 4,88 1".
    return Log("SetProcessesProtection", processIds, enabled);
  }
  result_t SetFileProtection(const std::u16string& path, bool enabled) override {
    return Log("SetFileProtection", path, enabled);
  }
  result_t RegisterInvisibleProcess(std::uint32_t processId) override {
    return Log("RegisterInvisibleProcess", processId);
  }
  // The argument is left out of the entry, so a test can tell that the call came but not with
  // which value.
  result_t NotifyUiDisconnected(std::uint32_t) override { return Log("NotifyUiDisconnected"); }
  result_t StartEventProcessor() override { return Log("StartEventProcessor"); }
  result_t SetProcessFsSync(std::uint32_t processId, bool enabled) override {
    return Log("SetProcessFsSync", processId, enabled);
  }
  // Logged under a longer name, because a plain "Enable" wouldn't tell which interface was called.
  result_t Enable() override { return Log("EnableBsodAssert"); }
  result_t Stop() override { return Log("SelfDefence Stop"); }

 private:
  template <class... Arguments>
  result_t Log(const char* call, const Arguments&... arguments) {
    // Recorded before the answer is given, so refused calls are in the log as well.
    m_calls->Add(call, arguments...);
    return result;
  }

  const std::shared_ptr<CallLog> m_calls;
};

// Knows the system and the programs that a test adds.
class Applications final
    : public qon::Object<product::IApplicationInfoProvider, product::IApplicationId> {
 public:
  Applications();
  ~Applications() override;

  void Add(product::ApplicationRecord application);
  // Atomic, so a test can change it while the module's threads ask for it.
  std::atomic<std::uint32_t> productId{1101};

  result_t GetInfo(std::uint64_t id, product::ApplicationRecord& record) override;
  // Finds the path whatever its case: a test adds C:\Program.exe and asks for c:\program.EXE. An
  // unknown path gives eUnknown.
  result_t GetIdByPath(const std::u16string& path, std::uint64_t& id) override;
  result_t GetApplicationId(std::uint32_t& id) override { return id = productId, qon::sOk; }

 private:
  std::mutex m_lock;
  std::map<std::uint64_t, product::ApplicationRecord> m_applications;
};

// Its threats are those that a test reports:
//
//   host.threats->SetStatistics({.untreated = 1, .untreatedMalware = 1});
//   host.threatsEvents->Fire(&product::IThreatsEvents::OnThreatsChanged, changes);
class Threats final : public qon::Object<product::IThreatStatistics, product::IThreatsOperations> {
 public:
  Threats();
  ~Threats() override;

  void SetStatistics(const product::ThreatStatistics& statistics);
  result_t GetInfo(std::uint32_t reserved, product::ThreatStatistics& statistics) override;

 private:
  std::mutex m_lock;
  product::ThreatStatistics m_statistics;
};

class ScanEngine final : public qon::Object<product::IScanLevelControl> {
 public:
  explicit ScanEngine(std::shared_ptr<CallLog> calls);
  ~ScanEngine() override;

  // The operation may be null, as a test passes it; the log entry then reads "SetScanLevel 2" for
  // level 2.
  result_t SetScanLevel(std::uint32_t level, product::IScanLevelOperation** operation) override;

 private:
  const std::shared_ptr<CallLog> m_calls;
};

using ThreatsEvents = EventSource<product::IThreatsEventsSource, product::IThreatsEvents>;
using UpdateEvents =
    EventSource<product::IUpdateProcessEventsSource, product::IUpdateProcessEvents>;
using ScanLevelEvents = EventSource<product::IScanLevelEventsSource, product::IScanLevelEvents>;

}  // namespace fake
