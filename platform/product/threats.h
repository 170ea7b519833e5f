// What the anti-malware component says of the threats that it has found.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace bl {
struct IPropertyBag;
}

namespace product {

using qon::result_t;

// Numbers of threats. What has no name here belongs to the component.
struct ThreatStatistics {
  std::uint32_t value1 = 0;
  std::uint32_t value2 = 0;
  std::uint32_t untreated = 0;  // of any kind
  std::uint32_t value4 = 0;
  std::uint32_t value5 = 0;
  std::uint32_t untreatedMalware = 0;
  std::uint32_t untreatedRiskware = 0;
  std::uint32_t untreatedSuspicious = 0;
  std::uint32_t value9 = 0;
  std::uint32_t value10 = 0;
  std::uint32_t value11 = 0;
  std::uint32_t value12 = 0;
  std::uint32_t value13 = 0;
  friend bool operator==(const ThreatStatistics&, const ThreatStatistics&) = default;
};

struct IThreatStatistics : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x88867602;
  virtual result_t GetInfo(std::uint32_t reserved, ThreatStatistics& statistics) {
    return qon::eNotImplemented;
  }
};

struct ThreatChange {
  std::uint64_t threatId = 0;
  std::uint32_t oldStatus = 0;
  std::uint32_t status = 0;  // 0 while the threat is untreated
  bool wasProcessed = false;
  bool isProcessed = false;
};

struct IThreatsEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x0428BEA6;
  virtual result_t OnThreatsChanged(const std::vector<ThreatChange>& changes) {
    return qon::eNotImplemented;
  }
};
struct IThreatsEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x20A7E97E;
  virtual result_t Subscribe(IThreatsEvents* sink) { return qon::eNotImplemented; }
  virtual result_t Unsubscribe(IThreatsEvents* sink) { return qon::eNotImplemented; }
};

enum class ThreatFilter : std::uint32_t { kUntreated = 1 };

struct ThreatInfo {
  std::uint64_t id = 0;
  std::uint32_t category = 0;
  std::uint32_t kind = 0;
  std::u16string detectName;
  std::u16string objectPath;
  bool isProcessing = false;
  std::u16string hash;
};

struct IThreatsInfoProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x1BF6B6C6;
  using TaskStatistics = std::array<std::uint32_t, 12>;
  virtual result_t GetThreatsByFilter(ThreatFilter filter, std::vector<std::uint64_t>& ids) {
    return qon::eNotImplemented;
  }
  // Leaves out those that are gone.
  virtual result_t GetThreatsByIDs(const std::vector<std::uint64_t>& ids,
                                   std::vector<ThreatInfo>& threats) {
    return qon::eNotImplemented;
  }
  // By the task manager's id of a running task.
  virtual result_t GetTaskThreatStatistics(std::uint32_t taskId, std::uint32_t reserved,
                                           TaskStatistics& statistics) {
    return qon::eNotImplemented;
  }
};

// How the scanner was set when it found a threat, by places in the 32-bit layout.
struct ThreatScanOptions {
  bool flag0 = false;
  bool flag1 = false;
  std::uint32_t value4 = 10;
  std::uint32_t value8 = 0;
  std::uint32_t value12 = 10;
  bool flag16 = false;
  std::uint32_t value20 = 255;
  bool flag24 = false;
  std::uint32_t value28 = 0;
  std::uint32_t value32 = 255;
  std::uint32_t value36 = 15;
  std::uint32_t value40 = 65535;
  std::uint32_t value44 = 11;
  bool flag48 = true;
  std::uint32_t value52 = 0;
  std::uint32_t value56 = 0;
  std::uint32_t value60 = 0;
  bool flag64 = false;
  std::uint8_t value68 = 0;
  bool flag72 = false;
  bool flag76 = false;
};

// All that is known of a threat. Times are file times; numbers in comments are the fields' places
// in the 32-bit layout.
struct ThreatDescription {
  std::uint32_t kind = 0;    // 0
  std::uint32_t taskId = 0;  // 8
  std::uint64_t value16 = 0;
  std::uint64_t value24 = 0;
  std::uint64_t threatId = 0;        // 32
  std::uint32_t dangerLevel = 0;     // 44
  std::uint32_t detectStatus = 0;    // 48
  std::uint32_t detectType = 0;      // 52; MalwareTypeEnum of the reports
  std::uint32_t verdictCode1 = 0;    // 56
  std::string detectName;            // 60; UTF-8
  std::uint32_t notCuredReason = 0;  // 92
  std::uint32_t objectType = 0;      // 96
  std::vector<std::uint8_t> data;    // 100
  std::uint64_t objectSize = 0;      // 120
  std::u16string text128;
  std::u16string objectName;  // 160
  std::u16string text192;
  std::uint64_t time224 = 0;
  std::uint64_t detectTime = 0;   // 232
  std::int32_t processId = -1;    // 248
  ThreatScanOptions scanOptions;  // 256
};

struct IThreatsManager : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF1BFAFEE;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  virtual result_t Reserved5() { return qon::eNotImplemented; }
  virtual result_t GetThreatDescription(std::uint64_t id, ThreatDescription& description) {
    return qon::eNotImplemented;
  }
};

// What is not to be reported as a threat any more. An empty mask matches everything.
struct ExclusionRule {
  std::u16string objectMask;
  bool hasObjectMask = false;
  bool isObjectMaskLiteral = false;  // "*" and "?" in it stand for themselves
  std::u16string threatMask;
  std::u16string furtherMask;
  std::vector<std::u16string> tasks;  // their types; none for all
};

struct IThreatsOperations : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5756D124;
  virtual result_t CleanUpQuarantine() { return qon::eNotImplemented; }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  virtual result_t DiscardThreats(const std::vector<std::uint64_t>& ids) {
    return qon::eNotImplemented;
  }
  virtual result_t Reserved6() { return qon::eNotImplemented; }
  virtual result_t Reserved7() { return qon::eNotImplemented; }
  virtual result_t Reserved8() { return qon::eNotImplemented; }
  virtual result_t Reserved9() { return qon::eNotImplemented; }
  virtual result_t Reserved10() { return qon::eNotImplemented; }
  virtual result_t ExcludeThreat(std::uint64_t id) { return qon::eNotImplemented; }
  virtual result_t AddExclusionRule(const ExclusionRule& rule) { return qon::eNotImplemented; }
  // With what lies in quarantine and backup.
  virtual result_t SynchronizeThreatsWithQB() { return qon::eNotImplemented; }
  virtual result_t Reserved14() { return qon::eNotImplemented; }
  // The context holds a bl::ThreatProcessingContext.
  virtual result_t ProcessThreatsWithContextAsync(const std::vector<std::uint64_t>& ids,
                                                  bl::IPropertyBag* context) {
    return qon::eNotImplemented;
  }
};

// How long quarantine and backup keep what they hold, in days; 0 for ever.
struct ThreatStorageSettings {
  std::uint32_t quarantinePeriod = 0;
  std::uint32_t value2 = 0;
  std::uint32_t backupPeriod = 0;
  bool flag = false;
  std::uint32_t limit = 1000;
};
// The object of IThreatsOperations answers it.
struct IThreatsManagementSettings : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xEE026433;
  virtual result_t SetSettings(const ThreatStorageSettings& settings) {
    return qon::eNotImplemented;
  }
  virtual result_t GetSettings(ThreatStorageSettings& settings) { return qon::eNotImplemented; }
};

}  // namespace product
