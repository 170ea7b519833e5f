// What tasks say of the objects that they have looked at: TesselObjectInfo::m_nObjectType and
// m_nObjectStatus.
#pragma once

#include <cstdint>

namespace tessel {

namespace object_kind {
enum : std::uint32_t {
  kFile = 0,
  kBootSector = 0x2001,
  kOtherBootSector = 0x2002,
  kMemory = 0x3001,
  kOtherMemory1 = 0x3002,
  kOtherMemory2 = 0x3003,
  kProcess = 0x5001,
  kModule = 0x5002,
  kScript = 0x5004,
  kMailMessage = 0x6000,
  kOtherMailMessage1 = 0x6001,
  kOtherMailMessage2 = 0x6002,
  kMailAttachment = 0x6003,
  kUnreadable1 = 0x10000,
  kStartupObject = 0x10001,
  kFolder = 0x10002,
  kUnreadable2 = 0x10003,
  kUrl = 0x10006,
  kRegistryKey = 0x1000A,
};
}  // namespace object_kind

namespace object_status {
enum : std::uint32_t {
  kNone = 0,
  kClean = 1,
  kInfected = 2,
  kSuspicious = 4,
  kArchive = 5,
  kPacked = 6,
  kNotScanned = 7,
  kCorrupted = 8,
  kNotCured = 10,
  kDeleted = 11,
  kNotDeleted = 12,
  kBackedUp = 13,
  kNotBackedUp = 14,
  kQuarantined = 15,
  kNotQuarantined = 16,
  kNotProcessed = 17,
  kFailed = 18,
  kPasswordProtected = 19,
  kCancelled = 20,
  kNoMemory = 21,
  kWillBeDeletedOnReboot = 23,
  kNotDeletedOnReboot = 24,
  kWillBeCuredOnReboot = 25,
  kNotCuredOnReboot = 26,
  kCured = 28,
  kExcluded = 30,
  kWillBeTreatedOnReboot = 31,
  kBlocked = 33,
  kAllowed = 34,
  kTerminated = 38,
  kNotTerminated = 39,
  kRollbackFinished = 42,
};
}  // namespace object_status

}  // namespace tessel
