// Objects in mail traffic.
#pragma once

#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

// Every list here declares 0, so an unset field passes EnumModel::Check and reads as a real
// answer: Backup, ReportOnly, Corrupted, ReadError or MailMessage. Names shared by two lists have
// different numbers: Cancelled is 3 as a scan failure and 8 as a reason for not processing, Other
// is 5 and 9.
REPORT_ENUM(MailAVActionEnum, Backup = 0, Delete = 1, Cure = 2, Skip = 3, Block = 4)
REPORT_ENUM(MailAVSkipReasonEnum, ReportOnly = 0, AlreadyScanned = 1, SkipedByUser = 2,
            Unchanged = 3, ExcludedBySignature = 4, ExcludedBySize = 5, ExcludedByType = 6,
            ExcludedByMask = 7)
REPORT_ENUM(MailAVScanFailureReasonEnum, Corrupted = 0, PasswordProtected = 1, NoMemory = 2,
            Cancelled = 3, TimedOut = 4, Other = 5)
REPORT_ENUM(MailAVNotProcessedReasonEnum, ReadError = 0, WriteError = 1, WriteProtected = 2,
            AccessDenied = 3, ReadOnly = 4, NotFound = 5, NotCurable = 6, Postponed = 7,
            Cancelled = 8, Other = 9)
REPORT_ENUM(MailAVObjectTypeEnum, MailMessage = 0, MailAttach = 1)

struct MailObject {
  // The common part of the nine records below has no serid of its own. Each record writes both
  // fields at the start of its list, so a third would have to go into nine lists.
  MailAVObjectTypeEnum objectType{};
  std::u16string objectBody;
};

// Adds no fields, yet still needs its own list, since the base has none.
struct MailAVCleanObjectFoundEvent : MailObject {
  static constexpr qon::SerialId serid = 0x016C9305;
  QON_FIELDS(MailAVCleanObjectFoundEvent, objectType, objectBody)
};

struct MailAVArchiveObjectFoundEvent : MailObject {
  static constexpr qon::SerialId serid = 0x601288D0;
  std::u16string archiverName;
  QON_FIELDS(MailAVArchiveObjectFoundEvent, objectType, objectBody, archiverName)
};

struct MailAVPackedObjectFoundEvent : MailObject {
  static constexpr qon::SerialId serid = 0xA63E7BA7;
  std::u16string packerName;
  QON_FIELDS(MailAVPackedObjectFoundEvent, objectType, objectBody, packerName)
};

struct MailAVObjectSkippedEvent : MailObject {
  static constexpr qon::SerialId serid = 0x74CDB71D;
  MailAVSkipReasonEnum skipReason{};
  QON_FIELDS(MailAVObjectSkippedEvent, objectType, objectBody, skipReason)
};

struct MailAVObjectScanFailedEvent : MailObject {
  static constexpr qon::SerialId serid = 0x94A75A2E;
  MailAVScanFailureReasonEnum failureReason{};
  QON_FIELDS(MailAVObjectScanFailedEvent, objectType, objectBody, failureReason)
};

struct MailAVInfectedObjectFoundEvent : MailObject {
  static constexpr qon::SerialId serid = 0xA4AA2262;
  std::u16string detectName;
  QON_FIELDS(MailAVInfectedObjectFoundEvent, objectType, objectBody, detectName)
};

// Has the same fields as MailAVInfectedObjectFoundEvent; the type and its serid alone carry the
// difference between infected and suspicious.
struct MailAVSuspiciousObjectFoundEvent : MailObject {
  static constexpr qon::SerialId serid = 0x2690589C;
  std::u16string detectName;
  QON_FIELDS(MailAVSuspiciousObjectFoundEvent, objectType, objectBody, detectName)
};

struct MailAVInfectedObjectProcessedEvent : MailObject {
  static constexpr qon::SerialId serid = 0x259CD3B9;
  std::u16string detectName;
  // 0 is Backup, so a forgotten action reads as a backup.
  MailAVActionEnum action{};
  QON_FIELDS(MailAVInfectedObjectProcessedEvent, objectType, objectBody, detectName, action)
};

struct MailAVInfectedObjectNotProcessedEvent : MailObject {
  static constexpr qon::SerialId serid = 0x14B0D830;
  std::u16string detectName;
  // Named like the field of MailAVObjectScanFailedEvent but of another enumeration: 1 is
  // WriteError here and PasswordProtected there.
  MailAVNotProcessedReasonEnum failureReason{};
  MailAVActionEnum action{};
  QON_FIELDS(MailAVInfectedObjectNotProcessedEvent, objectType, objectBody, detectName,
             failureReason, action)
};

}  // namespace bl::reporting
