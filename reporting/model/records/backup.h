// Backups and restores.
#pragma once

#include <optional>
#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"
#include "reporting/model/records/tasks.h"

namespace bl::reporting {

// In MireBackupTaskResultEnum, LocalFileWriteError, 22, stands before LocalFileReadError, 21.
// EnumModel::Values keeps the order of the text, and that order belongs to the format, so the two
// must not be sorted.
REPORT_ENUM(MireBackupObjectTypeEnum, File = 1, Folder = 2)
REPORT_ENUM(MireBackupActionEnum, BackupDone = 0, AbortNotEnoughSpace = 1, SkipUnchangedFile = 2,
            SkipStorageFolder = 3, SkipBadFileType = 4, SkipLargeFile = 5)
REPORT_ENUM(MireBackupRestoreActionEnum, RestoreDone = 0, CreateFolder = 1)
REPORT_ENUM(MireBackupErrorReasonEnum, Error = 0, NotFound = 1, NoRights = 2, Locked = 3,
            WriteError = 4, NoSpace = 5, ReadError = 6, NoInternet = 7, ServiceProviderError = 8,
            FileExists = 9)
REPORT_ENUM(MireBackupTaskResultEnum, Ok = 0, StorageDbReadError = 1, StoragePathInvalid = 2,
            StorageCanNotOpen = 3, NeworkNotAvailable = 4, WrongLogin = 5, WrongPassword = 6,
            WrongRestorePath = 7, StoragePasswordError = 8, NotValidBackupSource = 9,
            FunctionalityNotAvailable = 10, StorageBusy = 11, OnlineBackupProviderNotAvailable = 12,
            OnlineBackupNotEnoughSpace = 13, NotEnoughDiskSpace = 14, StorageNotFound = 15,
            AccessDenied = 16, InvalidStorageVersion = 17, OperationCanceled = 18,
            StorageWriteError = 19, StorageReadError = 20, LocalFileWriteError = 22,
            LocalFileReadError = 21, UndefinedError = 23)
REPORT_ENUM(MireBackupTaskTypeEnum, Backup = 0, Restore = 1)

struct MireBackupBackupObject {
  // The base of three records has no serid, and each of them repeats these fields in its own list
  // before adding what is particular to it. An unset objectType is 0, which isn't declared: File
  // is 1.
  MireBackupObjectTypeEnum objectType{};
  std::u16string path;
  std::uint64_t size = 0;
};

struct MireBackupTaskEvent : MireBackupBackupObject {
  static constexpr qon::SerialId serid = 0xD3CF88F6;
  // Unset, this reads BackupDone, so a forgotten value looks like a success.
  MireBackupActionEnum action{};
  QON_FIELDS(MireBackupTaskEvent, objectType, path, size, action)
};

struct MireBackupRestoreTaskEvent : MireBackupBackupObject {
  static constexpr qon::SerialId serid = 0x5A71A914;
  // Not the enumeration of MireBackupTaskEvent: 1 is CreateFolder here and AbortNotEnoughSpace
  // there.
  MireBackupRestoreActionEnum action{};
  QON_FIELDS(MireBackupRestoreTaskEvent, objectType, path, size, action)
};

struct MireBackupErrorEvent : MireBackupBackupObject {
  static constexpr qon::SerialId serid = 0xB5896AEE;
  // Unset, this reads Error, a declared value; errorCode is a plain number that no enumeration
  // limits.
  MireBackupErrorReasonEnum errorReason{};
  std::uint32_t errorCode = 0;
  QON_FIELDS(MireBackupErrorEvent, objectType, path, size, errorReason, errorCode)
};

struct BackupStartedEvent {
  static constexpr qon::SerialId serid = 0xFDFA5CB0;
  OnDemandTaskStateEnum taskState{};
  QON_FIELDS(BackupStartedEvent, taskState)
};

struct BackupFinishedEvent {
  static constexpr qon::SerialId serid = 0xDA4667D0;
  OnDemandTaskStateEnum taskState{};
  // An empty result is different from Ok, which is 0; a plain enumeration field would read Ok when
  // unset.
  std::optional<MireBackupTaskResultEnum> result;
  QON_FIELDS(BackupFinishedEvent, taskState, result)
};

// Has the same single field as BackupStartedEvent; the type and its serid tell the two apart.
struct BackupStateChangedEvent {
  static constexpr qon::SerialId serid = 0x4E86AB94;
  OnDemandTaskStateEnum taskState{};
  QON_FIELDS(BackupStateChangedEvent, taskState)
};

// The row of a backup or a restore.
struct MireBackupTaskStatisticsEvent {
  static constexpr qon::SerialId serid = 0x7F42CB1A;
  // Unset, this reads Backup, so a restore has to set it.
  MireBackupTaskTypeEnum taskType{};
  OnDemandTaskStateEnum taskState{};
  std::optional<MireBackupTaskResultEnum> result;
  QON_FIELDS(MireBackupTaskStatisticsEvent, taskType, taskState, result)
};

}  // namespace bl::reporting
