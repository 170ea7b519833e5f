// What the updater is told before each run. Numbers in comments are the fields' places in the
// 32-bit layout.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace tessel {

struct cUpdaterSettings {
  static constexpr qon::SerialId serid = 0x156D7F46;
  static constexpr std::uint32_t declaredSize = 116;
  std::u16string filters;                           // 48; which client asks, and for what
  std::uint32_t useLowIoMode = 0;                   // 80
  std::uint32_t useLiteConsistencyCheck = 0;        // 84
  std::uint32_t updateBases = 1;                    // 88
  std::uint32_t updatePatches = 1;                  // 92
  std::uint32_t verifyLocalFiles = 0;               // 96
  std::vector<std::u16string> mandatoryCategories;  // 100
  std::uint32_t useHardLinks = 0;                   // 112
  QON_FIELDS(cUpdaterSettings, filters, useLowIoMode, useLiteConsistencyCheck, updateBases,
             updatePatches, verifyLocalFiles, mandatoryCategories, useHardLinks)
};

// Where databases come from: the maker's servers, another address on the web, or a folder.
struct cUpdateSource {
  static constexpr qon::SerialId serid = 0x156D7F47;
  static constexpr std::uint32_t declaredSize = 76;
  static constexpr std::uint32_t kServers = 2, kWebAddress = 3;
  std::uint32_t kind = kServers;
  std::u16string address;
  std::uint8_t enabled = 1;  // 72
  QON_FIELDS(cUpdateSource, kind, address, enabled)
};

// "Updater" and "RollbackUpdate"
struct cUpdaterTaskSettings : cTaskSettings {
  using Base = cTaskSettings;
  static constexpr qon::SerialId serid = 0x2F6AAC48;
  cUpdaterSettings updater;  // 60
  std::vector<cUpdateSource> sources{cUpdateSource()};
  // The account that reaches the network, if it is not the service's own. Its password is
  // encrypted.
  std::uint32_t useAccount = 0;
  std::u16string accountName;
  std::u16string accountPassword;
  QON_FIELDS(cUpdaterTaskSettings, updater, sources, useAccount, accountName, accountPassword)
};

}  // namespace tessel
