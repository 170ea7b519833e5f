// Stores the reports of all components in the reports database.
//
// Publishers only make the rows of an event and put them into a queue. One thread writes the queue,
// at most a second later, in transactions of limited size: whoever else needs the database waits
// for one of them at most, and no more is lost when the process is killed. Counts of events that
// have no row each are kept in memory and written along with it.
//
// The database is a file that anybody may damage, fill up or lock, and that may take minutes to
// upgrade. Only that thread opens, checks, cleans and writes it; others leave it a word and never
// wait for the file. What can't be written now is tried again each second. When more comes than the
// queue holds, new events are lost until there is room again. The stop of the product waits until
// all that was taken is written, but not for long.
#pragma once

#include <atomic>
#include <deque>
#include <thread>

#include "platform/product/self_defence.h"
#include "qon/sync.h"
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
    std::size_t size = 0;                // of the rows, in bytes
  };

  struct Clearing {
    qon::Event isDone;
    result_t result = qon::eCancelled;
  };

  void OnSettingsApplied(qon::RecordRef settings);
  void OnStartup(bool);
  void OnSettingsChanged(qon::RecordRef before, qon::RecordRef after);
  void OnStop();

  void SetLimits(const ReportsLimits& limits);
  void TraceLimits(const ReportsLimits& limits) const;
  void ProtectFile(const std::u16string& path) const;

  result_t Enqueue(std::vector<DbOperation> event);
  // `jobs` is how many wait then.
  result_t AddToQueue(std::vector<DbOperation> event, std::size_t& jobs);
  bool TakeBatch(Batch& batch);
  void EndBatch(Batch batch, bool isDone);
  void DropQueue();

  // What other threads ask of the writing one.
  void AskForLimits() { Ask(m_areLimitsDue); }
  void AskForStatistics() { Ask(m_areStatisticsDue); }
  void Ask(std::atomic<bool>& work);
  void Wake();

  // The writing thread.
  void WriteAsEventsCome();
  void Work();
  void WriteLast();
  void WriteQueue(std::size_t mostBatches);
  void WriteStatistics();
  void ClearIfAsked();
  void ApplyLimits();
  bool MayGoOnCleaning();

  enum class Outcome { kWritten, kLater, kLost };
  Outcome TryToWrite(const Batch& batch);
  Outcome WriteOrRepair(const Batch& batch);
  void Write(const Batch& batch);
  // In one transaction, together with the statistics. An event that the database refuses ends it,
  // unless each event is written on its own.
  void WriteBatch(const Batch& batch, bool onItsOwn);
  void TraceFailure(const sqlite_wrappers::SqliteError& error);
  bool IsTimeOver() const;
  // A user interface that hangs does not hold up the writing.
  void Tell(result_t (IReportsWriterEventsSink::*event)());
  void EndWriting();

  void StartCheck();
  using TimerFunction = qon::result_t (qon::ITimer::*)(qon::ITask*, std::uint32_t);
  void SetTimer(TimerFunction set, const qon::objptr_t<qon::ITask>& task, std::uint32_t time);
  // Looks for damage, on any thread, and again later on as long as nobody can tell.
  void CheckFile();

  ApplicationFinder m_applications;
  const ReportsDbModel m_model;
  const qon::objptr_t<qon::ITimer> m_timer;
  qon::objptr_t<product::ISelfDefenceControl> m_selfDefence;  // may be absent
  Signal<bool(const ReportTaskInfo&, qon::RecordRef), AllTrue> m_shouldWriteReport;

  qon::Event m_queueEvent;  // there is something to do
  qon::Event m_forceEvent;  // it has to be done now
  // Events are taken until the stop, and written until this tick.
  std::atomic<bool> m_isStopped{false};
  std::atomic<std::uint64_t> m_lastTick{~std::uint64_t{0}};
  std::atomic<bool> m_isOff{false};  // the start has failed: nobody empties the queue
  std::atomic<bool> m_areLimitsDue{false};
  std::atomic<bool> m_areStatisticsDue{false};
  std::atomic<bool> m_isHeldUp{false};  // something has to be tried again

  std::mutex m_queueLock;  // guards the members below
  std::deque<Batch> m_queue;
  std::size_t m_queuedJobs = 0;
  std::size_t m_batchesInHand = 0;
  bool m_isOverflowTraced = false;
  bool m_isStarted = false;
  ReportsLimits m_limits;
  std::shared_ptr<Clearing> m_clearing;  // if somebody waits for it
  std::thread m_thread;

  // Used by the writing thread only, except where any may.
  ReportsDatabase m_database;
  std::uint32_t m_writtenJobs = 0;
  std::uint64_t m_day;  // of the last writing
  // While old reports are removed: the tick of the next writing, and the pieces to be removed
  // before.
  std::uint64_t m_nextWriting = 0;
  std::uint32_t m_piecesDue = 0;
  bool m_isCleaning = false;
  bool m_isFailureTraced = false;  // since something was written

  const qon::objptr_t<qon::ITask> m_firstLimits;
  const qon::objptr_t<qon::ITask> m_regularStatistics;
  const qon::objptr_t<qon::ITask> m_check;
};

}  // namespace bl::reporting
