// Every report goes through the reports writer: it stores what the components publish in the
// reports database, which the user interface reads.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "qon/record.h"
#include "wud_platform/bl/events_subscription.h"
#include "wud_platform/bl/signal.h"

namespace bl {

namespace sqlite_wrappers {
class SqliteDb;
}

namespace reporting {

// The task that a report comes from.
struct ReportTaskInfo {
  std::u16string taskName;
  std::u16string taskType;
  std::uint32_t taskId = 0;
};

struct IReportsWriter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xC68E42BA;

  // A report is written only if every connected predicate agrees.
  using ShouldWriteReport = std::function<bool(const ReportTaskInfo&, qon::RecordRef event)>;
  virtual Connection ConnectShouldWriteReport(ShouldWriteReport predicate) { return {}; }
  // Copies what it needs of the event (reporting/model/records) and never waits for the disk.
  virtual qon::result_t Publish(const ReportTaskInfo& task, qon::RecordRef event) {
    return qon::eNotImplemented;
  }
  // A further connection, for components that read reports.
  virtual qon::result_t OpenExternalConnection(std::shared_ptr<sqlite_wrappers::SqliteDb>& out) {
    return qon::eNotImplemented;
  }
};

struct IReportsMaintenance : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xB545A7EE;
  virtual qon::result_t GetDatabaseSize(std::uint64_t& bytes) { return qon::eNotImplemented; }
  virtual qon::result_t ClearReports() { return qon::eNotImplemented; }
};

// The interface has no id of its own: sinks only ever reach the writer through the subscription.
struct IReportsWriterEventsSink : qon::IEvents {
  virtual qon::result_t OnReportsChanged() { return qon::eNotImplemented; }
  virtual qon::result_t OnStatisticsChanged() { return qon::eNotImplemented; }
};

struct IReportsWriterEvents : IEventsSubscription<IReportsWriterEventsSink> {
  static constexpr qon::InterfaceId iid = 0xBEEE8998;
};

}  // namespace reporting
}  // namespace bl
