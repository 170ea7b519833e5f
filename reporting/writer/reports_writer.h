// Stores the reports of all components in the reports database.
//
// Publishers only make the rows of an event and put them into a queue. One thread writes the queue,
// at most a second later, in transactions of limited size: whoever else needs the database waits
// for one of them at most, and no more is lost when the process is killed. Counts of events that
// have no row each are kept in memory and written along with it. The database is a file that
// anybody may damage, fill up or lock: what cannot be written is lost, and the writer goes on. When
// more comes than it can write, new events are lost until there is room again. The stop of the
// product waits until all that was taken is written, but not for long.
#pragma once

#include <atomic>
#include <deque>
#include <thread>

#include "platform/product/self_defence.h"
#include "reporting/writer/application_finder.h"
#include "reporting/writer/reports_database.h"
#include "wud_platform/bl/interfaces/reports_writer.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::reporting {

class ReportsWriter final : public Logic<IReportsWriter, IReportsMaintenance,
                                         EventsSubscriptionImpl<IReportsWriterEvents>> {
 public:
  explicit ReportsWriter(LogicEnvironment& environment);
  ~ReportsWriter() override;

  Connection ConnectShouldWriteReport(ShouldWriteReport predicate) override;
  result_t Publish(const ReportTaskInfo& task, qon::RecordRef event) override;
  result_t OpenExternalConnection(std::shared_ptr<sqlite_wrappers::SqliteDb>& out) override;

  result_t GetDatabaseSize(std::uint64_t& bytes) override;
  result_t ClearReports() override;

 private:
  // What one transaction writes. A list for each event would take more memory, and more time.
  struct Batch {
    std::deque<DbOperation> jobs;
    std::vector<std::size_t> eventEnds;  // the number of jobs up to the end of each event
  };

  void OnSettingsApplied(qon::RecordRef settings);
  void OnStartup(bool);
  void OnSettingsChanged(qon::RecordRef before, qon::RecordRef after);
  void OnStop();

  void SetLimits(const ReportsLimits& limits);
  void TraceLimits(const ReportsLimits& limits) const;
  void ApplyLimits();
  void ProtectFile(const std::u16string& path) const;

  result_t Enqueue(std::vector<DbOperation> event);
  // `jobs` is how many wait then.
  result_t AddToQueue(std::vector<DbOperation> event, std::size_t& jobs);
  void WriteAsEventsCome();
  void ReplaceDamagedFile();
  void WriteQueue();
  void WriteAndTell(const Batch& batch);
  void WriteStatistics();
  // Whether the batch was written.
  bool WriteOrRepair(const Batch& batch);
  result_t Write(const Batch& batch);
  // In one transaction, together with the statistics. An event that the database refuses ends it,
  // unless each event is written on its own.
  void WriteBatch(const Batch& batch, bool onItsOwn);
  // Opens the file if that has failed before. Why nothing can be written; 0 if it can.
  result_t MakeReady();
  // A user interface that hangs does not hold up the writing.
  void Tell(result_t (IReportsWriterEventsSink::*event)());
  void TraceIoError(const sqlite_wrappers::SqliteError& error) const;
  void EndWriting();

  ApplicationFinder m_applications;
  const ReportsDbModel m_model;
  const qon::objptr_t<qon::ITimer> m_timer;
  qon::objptr_t<product::ISelfDefenceControl> m_selfDefence;  // may be absent
  Signal<bool(const ReportTaskInfo&, qon::RecordRef), AllTrue> m_shouldWriteReport;

  qon::Event m_stopEvent;
  qon::Event m_queueEvent;  // there is something to write
  qon::Event m_forceEvent;  // it has to be written now
  // Events are taken until the stop, and written until this tick.
  std::atomic<bool> m_isStopped{false};
  std::atomic<std::uint64_t> m_lastTick{~std::uint64_t{0}};
  std::atomic<bool> m_isOff{false};  // the start has failed: nobody empties the queue

  std::mutex m_queueLock;
  std::deque<Batch> m_queue;
  std::size_t m_queuedJobs = 0;
  bool m_isOverflowTraced = false;

  // Held while something is written. Publishers never wait for it.
  std::mutex m_databaseLock;
  ReportsDatabase m_database;
  bool m_isStarted = false;
  ReportsLimits m_limits;
  std::uint32_t m_writtenJobs = 0;

  const qon::objptr_t<qon::ITask> m_firstLimits;
  const qon::objptr_t<qon::ITask> m_dailyLimits;
  const qon::objptr_t<qon::ITask> m_regularStatistics;
  std::thread m_thread;
};

}  // namespace bl::reporting
