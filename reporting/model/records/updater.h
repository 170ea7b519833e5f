// Updates of the databases, and their rollback.
#pragma once

#include <optional>
#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"
#include "reporting/model/records/tasks.h"

namespace bl::reporting {

REPORT_ENUM(UpdaterErrorCodeEnum, ServerAuthFailure = 40, ProxyAuthFailure = 32,
            NotEnoughPermissions = 2, FailedToCreateFolder = 1, NoSuchFileOrDirectory = 3,
            NotEnoughSpaceLeft = 4, NoOperationRequested = 36, NoFileOnSource = 6,
            NoSourcesFound = 9, BlstCheckFailed = 14, InvalidSignature = 17,
            GenericFileOperationFailure = 18, Canceled = 19, RollbackNotFound = 21,
            UpdateDescriptionDamaged = 22, InternalError = 27, DownloadError = 28,
            RemoteHostClosedConnection = 29, DownloadTimeout = 30, CantResolveName = 33,
            CantResolveProxy = 42, CantConnectProxy = 41, CantConnectInetServer = 38,
            BaseCheckFailed = 39, BasesNotConsistent = 53)
REPORT_ENUM(UpdaterComponentNotUpdatedEnum, RuntimeError = 0, RejectedByProduct = 1)
REPORT_ENUM(UpdaterResultCodeEnum, Succeeded = 0, Stopped = 19, NotAllComponentsAreUpdated = 11,
            NothingToUpdate = 10, Failed = -1)
REPORT_ENUM(RollbackResultCodeEnum, Succeeded = 0, Failed = -1)
REPORT_ENUM(UpdaterSourceTypeEnum, MorvathLab = 2, URL = 3, Local = 4)
REPORT_ENUM(StageTypeEnum, UpdatingFiles = 112, RollingBackFiles = 114,
            GeneratingFileListToDownload = 118)
REPORT_ENUM(UpdaterFileActionEnum, Update = 0, Add = 1, Rollback = 2)

struct UpdaterSourceSelectedEvent {
  static constexpr qon::SerialId serid = 0xF0BB00D9;
  UpdaterSourceTypeEnum sourceType{};
  std::u16string url;
  QON_FIELDS(UpdaterSourceSelectedEvent, sourceType, url)
};

struct UpdaterProxySelectedEvent {
  static constexpr qon::SerialId serid = 0x5F06C8C1;
  std::u16string proxy;
  QON_FIELDS(UpdaterProxySelectedEvent, proxy)
};

struct UpdaterDNSResolvedEvent {
  static constexpr qon::SerialId serid = 0xC12751B4;
  std::u16string url;
  std::u16string ip;
  QON_FIELDS(UpdaterDNSResolvedEvent, url, ip)
};

struct UpdaterFileDownloadedEvent {
  static constexpr qon::SerialId serid = 0x38FF36B1;
  std::u16string url;
  std::uint32_t size = 0;
  QON_FIELDS(UpdaterFileDownloadedEvent, url, size)
};

struct UpdaterFileUpdatedEvent {
  static constexpr qon::SerialId serid = 0x144A15BE;
  UpdaterFileActionEnum action{};
  std::u16string file;
  QON_FIELDS(UpdaterFileUpdatedEvent, action, file)
};

struct UpdaterComponentNotUpdatedEvent {
  static constexpr qon::SerialId serid = 0xA3FC39E5;
  UpdaterComponentNotUpdatedEnum reason{};
  std::u16string component;
  QON_FIELDS(UpdaterComponentNotUpdatedEvent, reason, component)
};

struct UpdaterRuntimeErrorEvent {
  static constexpr qon::SerialId serid = 0x51C578BF;
  std::u16string resource;
  UpdaterErrorCodeEnum error{};
  QON_FIELDS(UpdaterRuntimeErrorEvent, resource, error)
};

// Of an update or a rollback, by the task's type.
struct TaskFinishedEvent {
  static constexpr qon::SerialId serid = 0x261A9EBA;
  UpdaterResultCodeEnum result{};
  std::uint32_t downloadedSizeTotal = 0;
  std::uint32_t downloadSpeed = 0;
  std::uint64_t duration = 0;
  std::optional<UpdaterErrorCodeEnum> error;
  QON_FIELDS(TaskFinishedEvent, result, downloadedSizeTotal, downloadSpeed, duration, error)
};

struct UpdaterConnectingHostEvent {
  static constexpr qon::SerialId serid = 0x6B2C371A;
  std::u16string hostIP;
  QON_FIELDS(UpdaterConnectingHostEvent, hostIP)
};

struct UpdaterStageChangedEvent {
  static constexpr qon::SerialId serid = 0xDF989715;
  StageTypeEnum stage{};
  QON_FIELDS(UpdaterStageChangedEvent, stage)
};

struct UpdaterProgressEvent {
  static constexpr qon::SerialId serid = 0xF1B9CAD9;
  std::uint32_t downloadedSizeTotal = 0;
  std::uint32_t downloadSpeed = 0;
  std::uint32_t progress = 0;
  QON_FIELDS(UpdaterProgressEvent, downloadedSizeTotal, downloadSpeed, progress)
};

// The row of a running update, made from its states and its progress.
struct UpdaterTaskStatisticsEvent {
  static constexpr qon::SerialId serid = 0xA2E39583;
  OnDemandTaskStateEnum taskState{};
  std::uint32_t downloadedSizeTotal = 0;
  std::uint32_t downloadSpeed = 0;
  std::uint32_t progress = 0;
  QON_FIELDS(UpdaterTaskStatisticsEvent, taskState, downloadedSizeTotal, downloadSpeed, progress)
};

}  // namespace bl::reporting
