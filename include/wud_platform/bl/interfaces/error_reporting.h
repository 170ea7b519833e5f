// Finds what tells of the product's failures (dumps, traces) and sends it to the maker, if the user
// wants that.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "qon/datetime.h"
#include "wud_platform/bl/events_subscription.h"

namespace bl {

enum class ReportFileKind : std::uint32_t {
  kDump = 0,
  kBlueScreen = 1,
  kTrace = 2,
  kSystemInformation = 3,
  kRepairReport = 4,
  kArchive = 5,
  kClrLibrary = 6,
  kClrInformation = 7,
  kCrashStatistics = 8,
};

struct ReportFileRecord {
  ReportFileKind kind = ReportFileKind::kDump;
  std::u16string path;
  std::uint64_t size = 0;
  std::uint64_t packedSize = 0;
  bool isSelected = true;  // for sending
  qon::FileTime creationTime = ~qon::FileTime{0};
};

struct ReportFolders {
  std::u16string traceFolder;
  std::u16string minidumpFolder;
  std::u16string fullDumpFile;
};

struct IErrorReporting : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5AA2DB32;
  virtual qon::result_t ScheduleNewDumpsCheck() { return qon::eNotImplemented; }
  // "False" when there are none.
  virtual qon::result_t CollectReportFiles(std::uint32_t mode) { return qon::eNotImplemented; }
  // Only begins to send.
  virtual qon::result_t SendReports(std::uint32_t sendType, const std::string& tracesUrl) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t StopSending() { return qon::eNotImplemented; }
  virtual bool IsSendingIdle() { return true; }
  // Those that were collected last.
  virtual qon::result_t GetReportFiles(std::vector<ReportFileRecord>& files) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetSendSystemInfo(bool on) { return qon::eNotImplemented; }
  virtual bool IsSystemInfoOff() { return false; }
  // Kept for the user interface.
  virtual qon::result_t SetSecondFlag(bool on) { return qon::eNotImplemented; }
  virtual bool IsSecondFlagOff() { return false; }
  virtual qon::result_t SetReportFileSkipped(std::uint32_t index, bool skip) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetReportsFileName(const std::u16string& name) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetSrfNumber(const std::u16string& number) { return qon::eNotImplemented; }
  // Files up to now are not reported as new any more.
  virtual qon::result_t MarkReportFilesShown() { return qon::eNotImplemented; }
  // 0 for yes, "false" for no.
  virtual qon::result_t HasReportFiles() { return qon::eNotImplemented; }
  // "False" when some could not be deleted.
  virtual qon::result_t RemoveAllReportFiles() { return qon::eNotImplemented; }
  virtual qon::result_t SetReportFolders(const ReportFolders& folders) {
    return qon::eNotImplemented;
  }
};

struct IErrorReportingEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x65F5C07A;
  // 6 for success, 1 when it was stopped; others say what failed.
  virtual qon::result_t OnSendingFinished(std::uint32_t code) { return qon::eNotImplemented; }
  virtual qon::result_t OnSendingProgress(std::uint32_t percent) { return qon::eNotImplemented; }
  virtual qon::result_t OnSendingStage(std::uint32_t stage) { return qon::eNotImplemented; }
  // The program and its module that failed; empty for a blue screen.
  virtual qon::result_t OnNewReport(const std::u16string& process, const std::u16string& module,
                                    bool isBlueScreen, qon::datetime_t creationTime) {
    return qon::eNotImplemented;
  }
};
struct IErrorReportingEventsSubscription : IEventsSubscription<IErrorReportingEvents> {
  static constexpr qon::InterfaceId iid = 0x34B279F8;
};

struct ISystemInfoSaver : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE776610E;
  // Describes the machine in a new file. That takes minutes, during which the question whether to
  // stop, if there is one, is asked every second.
  virtual qon::result_t SaveSystemInfo(const std::u16string& path, std::uint32_t kind,
                                       const std::function<bool()>& needToStop) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
