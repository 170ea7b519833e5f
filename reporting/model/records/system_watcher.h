// What the system watcher found in the behaviour of programs, and what it rolled back.
#pragma once

#include <optional>
#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"
#include "reporting/model/records/antimalware.h"

namespace bl::reporting {

REPORT_ENUM(SystemWatcherActionEnum, MalwareDetected = 0, MalwareTerminated = 1, MalwareDeleted = 2,
            MalwareIgnored = 3, MalwareActionsRolledBack = 4, MalwareBlocked = 5, MalwareCured = 6,
            MalwareAllowed = 7)
REPORT_ENUM(SystemWatcherRollbackResultEnum, RollbackFileDeleted = 0, RollbackFileRestored = 1,
            RollbackFileRenamed = 2, RollbackRegistryObjectDeleted = 3,
            RollbackRegistryObjectRestored = 4, RollbackProcessTerminated = 5)

struct SystemWatcherRollbackProcessedEvent {
  static constexpr qon::SerialId serid = 0x21416164;
  SystemWatcherRollbackResultEnum result{};
  std::u16string infectedObjectName;
  std::u16string detectName;
  std::u16string rolledBackObjectName;
  MalwareTypeEnum malwareType{};
  std::optional<std::uint64_t> processId;
  std::u16string imagePath;  // of the program, when its process is unknown
  QON_FIELDS(SystemWatcherRollbackProcessedEvent, result, infectedObjectName, detectName,
             rolledBackObjectName, malwareType, processId, imagePath)
};

struct SystemWatcherMalware {
  SystemWatcherActionEnum result{};
  std::u16string infectedObjectName;
  MalwareTypeEnum malwareType{};
  std::u16string detectName;
  std::optional<std::uint64_t> processId;
  std::u16string imagePath;
};

struct SystemWatcherMalwareProcessedEvent : SystemWatcherMalware {
  static constexpr qon::SerialId serid = 0x2533FF13;
  QON_FIELDS(SystemWatcherMalwareProcessedEvent, result, infectedObjectName, malwareType,
             detectName, processId, imagePath)
};

// These two are for the subscribers of reports; no table holds them.
struct SystemWatcherMalwareNotProcessedEvent : SystemWatcherMalware {
  static constexpr qon::SerialId serid = 0x60085710;
  QON_FIELDS(SystemWatcherMalwareNotProcessedEvent, result, infectedObjectName, malwareType,
             detectName, processId, imagePath)
};

struct SystemWatcherSignalEvent {
  static constexpr qon::SerialId serid = 0x54D0F349;
  QON_FIELDS(SystemWatcherSignalEvent)
};

}  // namespace bl::reporting
