// Questions of tasks to the user ("alerts"). The answer comes back in the question. Numbers in
// comments are the fields' places in the 32-bit layout.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/detections.h"
#include "qon/record.h"

namespace tessel {

// What the user may choose: one bit each, combined into masks.
namespace ask_action {
enum : std::uint32_t {
  kCure = 0x1,
  kQuarantine = 0x2,
  kDelete = 0x4,
  kTerminate = 0x8,
  kAllow = 0x10,
  kBlock = 0x20,
  kRollback = 0x40,
  kAdvancedDisinfection = 0x100,
  kReportOnly = 0x200,
  kSkip = 0x200,
  kCancel = 0x400,
  kDeleteArchive = 0x800,
  kBackup = 0x2000,
  kAddToExclusions = 0x20000,
};
}  // namespace ask_action

// A question about a detected object.
struct cAskObjectAction : cInfectedObjectInfo {
  using Base = cInfectedObjectInfo;
  using Extended = cAskObjectAction;
  static constexpr qon::SerialId serid = 0x000F0800;
  std::uint32_t m_nDefaultAction = 0;     // 748
  std::uint32_t m_nAllActions = 0;        // 756
  std::uint32_t m_nAvailableActions = 0;  // 760
  std::uint32_t m_nResultAction = 0;      // 764; the answer
  std::uint32_t m_bApplyToAll = 0;        // 768
  std::uint32_t m_nTimeout = 0;           // 772
  std::uint32_t m_bPlaySound = 0;         // 776
  QON_FIELDS(cAskObjectAction, m_nDefaultAction, m_nAllActions, m_nAvailableActions,
             m_nResultAction, m_bApplyToAll, m_nTimeout, m_bPlaySound)
};

// Of the host intrusion prevention or the firewall. As a message it tells what they did.
struct cTaskObjectAskAction : cAskObjectAction {
  using Base = cAskObjectAction;
  static constexpr qon::SerialId serid = 0xBF8D0900;
  std::uint32_t m_nAlertType = 0;  // 788
  std::uint32_t changeReason = 0;
  std::vector<std::u16string> groups;  // trust groups of the program
  std::uint64_t uniqueProcessId = 0;   // the id that no other process gets again
  std::uint32_t flags = 0;
  QON_FIELDS(cTaskObjectAskAction, m_nAlertType, changeReason, groups, uniqueProcessId, flags)
};

struct cPasswordAskAction : cAskObjectAction {
  using Base = cAskObjectAction;
  static constexpr qon::SerialId serid = 0x000F0900;
  QON_FIELDS(cPasswordAskAction)
};

// An address that turned out to be phishing after the user had been there.
struct cAntiPhishingLateAskAction : cAskObjectAction {
  using Base = cAskObjectAction;
  static constexpr qon::SerialId serid = 0x0FB80200;
  std::u16string m_sUrl;  // 784
  std::uint32_t value796 = 0;
  QON_FIELDS(cAntiPhishingLateAskAction, m_sUrl, value796)
};

// Of the web guard. As a message it tells what was detected.
struct cWebObjectAskAction : cAskObjectAction {
  using Base = cAskObjectAction;
  static constexpr qon::SerialId serid = 0x55F00500;
  std::uint32_t webAction = 0;
  std::uint32_t webVerdict = 0;
  std::u16string referer;
  QON_FIELDS(cWebObjectAskAction, webAction, webVerdict, referer)
};

struct cThreatDisinfectionAskAction : cAskObjectAction {
  using Base = cAskObjectAction;
  static constexpr qon::SerialId serid = 0x009A1B00;
  std::uint32_t m_nThreatOrigin = 0;              // 784
  std::uint32_t m_bAssociatedKind3 = 0;           // 788
  std::int64_t m_nSourceValue = 0;                // 792
  std::uint32_t m_nProcessingMode = 0;            // 800; 1 for silent
  std::uint32_t m_bCancelActiveDisinfection = 0;  // 804
  std::uint32_t m_bSourceFlag2 = 0;               // 808
  QON_FIELDS(cThreatDisinfectionAskAction, m_nThreatOrigin, m_bAssociatedKind3, m_nSourceValue,
             m_nProcessingMode, m_bCancelActiveDisinfection, m_bSourceFlag2)
};

// Potentially unwanted software has changed settings: may they stay, or are they rolled back? The
// question about a rollback is no kind of the one about the change, though it says the same.
struct cPupwareAskAction : cAskObjectAction {
  using Base = cAskObjectAction;
  using Extended = cPupwareAskAction;
  static constexpr qon::SerialId serid = 0x009A2400;
  std::u16string m_sApplicationPath;  // 784
  std::u16string m_sApplicationName;  // 796
  QON_FIELDS(cPupwareAskAction, m_sApplicationPath, m_sApplicationName)
};

struct cPupwareBrowserSettingChange {
  static constexpr qon::SerialId serid = 0x009A2500;
  std::uint32_t kind = 0;
  std::u16string setting;
  std::u16string value;
  QON_FIELDS(cPupwareBrowserSettingChange, kind, setting, value)
};
struct PupwareBrowserChange {
  std::uint32_t m_nBrowser = 0;                                 // 808
  std::vector<cPupwareBrowserSettingChange> m_aSettingChanges;  // 812
};
struct cPupwareBrowserSettingsChangeAskAction : cPupwareAskAction, PupwareBrowserChange {
  using Base = cPupwareAskAction;
  static constexpr qon::SerialId serid = 0x009A2600;
  QON_FIELDS(cPupwareBrowserSettingsChangeAskAction, m_nBrowser, m_aSettingChanges)
};
struct cPupwareBrowserSettingsChangeRollbackAskAction : cPupwareAskAction, PupwareBrowserChange {
  using Base = cPupwareAskAction;
  static constexpr qon::SerialId serid = 0x009A2700;
  QON_FIELDS(cPupwareBrowserSettingsChangeRollbackAskAction, m_nBrowser, m_aSettingChanges)
};

struct PupwareSystemChange {
  std::uint32_t m_nChangeType = 0;  // 808
  std::u16string m_sSettingName;    // 812
  std::u16string m_sOldValue;       // 824
  std::u16string m_sNewValue;       // 836
};
struct cPupwareSystemSettingsChangeAskAction : cPupwareAskAction, PupwareSystemChange {
  using Base = cPupwareAskAction;
  static constexpr qon::SerialId serid = 0x009A2800;
  QON_FIELDS(cPupwareSystemSettingsChangeAskAction, m_nChangeType, m_sSettingName, m_sOldValue,
             m_sNewValue)
};
struct cPupwareSystemSettingsChangeRollbackAskAction : cPupwareAskAction, PupwareSystemChange {
  using Base = cPupwareAskAction;
  static constexpr qon::SerialId serid = 0x009A2900;
  QON_FIELDS(cPupwareSystemSettingsChangeRollbackAskAction, m_nChangeType, m_sSettingName,
             m_sOldValue, m_sNewValue)
};

// Questions without a detected object.

struct cTaskAskAction : TesselStruct161600 {
  using Base = TesselStruct161600;
  using Extended = cTaskAskAction;
  static constexpr qon::SerialId serid = 0x00161B00;
  std::uint32_t m_nDefaultAction = 0;  // 68
  std::uint32_t m_nResultAction = 0;   // 72; the answer
  std::uint32_t m_bAlwaysAsk = 0;      // 96
  QON_FIELDS(cTaskAskAction, m_nDefaultAction, m_nResultAction, m_bAlwaysAsk)
};
// The machine has joined a network.
struct cFirewallNotifyAskAction : cTaskAskAction {
  using Base = cTaskAskAction;
  static constexpr qon::SerialId serid = 0x05D10800;
  std::uint32_t m_nFlags = 0;  // 744
  QON_FIELDS(cFirewallNotifyAskAction, m_nFlags)
};

// An encrypted connection that the product could not check. As a message it tells what was done.
struct cTrafficSelfAskAction : TesselStruct161600 {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x9C4C0400;
  std::uint32_t m_nResult = 0;    // 132; the answer: whether the connection is allowed
  std::int32_t m_nSslResult = 0;  // 136
  std::u16string domainName;
  QON_FIELDS(cTrafficSelfAskAction, m_nResult, m_nSslResult, domainName)
};

// Questions that the module answers by itself.

struct cUserAccountLookupRequest {
  static constexpr qon::SerialId serid = 0x009A1000;
  std::u16string account;  // 8
  std::u16string text;     // 20; the answer
  QON_FIELDS(cUserAccountLookupRequest, account, text)
};
struct cUserAccountListRequest {
  static constexpr qon::SerialId serid = 0x009A1100;
  std::vector<std::u16string> accounts;  // 8; the answer
  QON_FIELDS(cUserAccountListRequest, accounts)
};
struct cRegistryValueRequest {
  static constexpr qon::SerialId serid = 0x009A1200;
  std::u16string key;        // 8
  std::u16string valueName;  // 20
  std::u16string value;      // 32; the answer, unless it is to be written
  std::uint32_t write = 0;   // 44
  QON_FIELDS(cRegistryValueRequest, key, valueName, value, write)
};

}  // namespace tessel
