// Stores the reports of all components in the reports database.
//
// Publishers only make the rows of an event and put them into a queue. One thread writes the queue,
// at most a second later, in transactions of limited size: whoever else needs the database waits
// for one of them at most, and no more is lost when the process is killed. Counts of events that
// have no row each are kept in memory and written along with it.
//
// The database is a file that anybody may lock, and that may take minutes to upgrade. Only that
// thread cleans and writes it; others leave it a word, and only who clears the reports waits for
// it. What can't be written now is tried again each second. The stop of the product waits until all
// that was taken is written, but not for long.
#pragma once

#include <atomic>
#include <thread>

#include "platform/product/self_defence.h"
#include "platform/windows/clock.h"
#include "qon/sync.h"
#include "reporting/writer/application_finder.h"
#include "reporting/writer/reports_database.h"
#include "reporting/writer/reports_queue.h"
#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/interfaces/reports_writer.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::reporting {

class ReportsWriter final : public Logic<IReportsWriter, IReportsMaintenance,
                                         EventsSubscriptionImpl<IReportsWriterEvents>> {
 public:
  explicit ReportsWriter(LogicEnvironment& environment,
                         const qon::objptr_t<IPersistentStorage>& storage = nullptr);
  ~ReportsWriter() override;

  Connection ConnectShouldWriteReport(ShouldWriteReport predicate) override;
  result_t Publish(const ReportTaskInfo& task, qon::RecordRef event) override;
  result_t OpenExternalConnection(std::shared_ptr<sqlite_wrappers::SqliteDb>& out) override;

  result_t GetDatabaseSize(std::uint64_t& bytes) override;
  result_t ClearReports() override;

 private:
  using Batch = ReportsQueue::Batch;

  // What becomes of an event.
  enum class State {
    kWaits,    // it is kept for the start
    kWrites,   // it is written
    kStopped,  // it is refused
    kOff,      // it is forgotten, as nobody can write it
  };

  struct Clearing {
    Clearing() { isDone.Create(false); }
    qon::Event isDone;
    result_t result = qon::eCancelled;
  };

  void OnSettingsApplied(qon::RecordRef settings);
  void OnStartup(bool);
  void OnSettingsChanged(qon::RecordRef before, qon::RecordRef after);
  void OnStop();

  void SetLimits(const ReportsLimits& limits);
  void ProtectFile(const std::u16string& path) const;

  result_t Enqueue(std::vector<DbOperation> event);
  void AskForStatistics();
  void AskForLimits();
  void Wake();
  bool IsStopped() const { return m_state == State::kStopped; }

  // The writing thread.
  void WriteAsEventsCome();
  void Work();
  void WriteLast();
  void WriteQueue();
  // False when no batch waits, or it has to be tried again.
  bool WriteFirstBatch();
  void ClearIfAsked();
  void ApplyLimits();
  MayGoOn WriteMeanwhile();

  // False when it has to be tried again.
  bool TryToWrite(const Batch& batch);
  bool WriteOrRepair(const Batch& batch);
  void Write(const Batch& batch);
  // In one transaction, together with the statistics. An event that the database refuses ends it,
  // unless each event is written on its own.
  void WriteBatch(const Batch& batch, bool onItsOwn);
  void TraceFailure(const sqlite_wrappers::SqliteError& error);
  bool IsTimeOver() const { return windows::GetTickCount64() >= m_lastTick; }
  void EndWriting();

  void StartCheck();
  // Looks for damage, on any thread, and again later on as long as nobody can tell.
  void CheckFile();

  ApplicationFinder m_applications;
  const ReportsDbModel m_model;
  qon::objptr_t<product::ISelfDefenceControl> m_selfDefence;  // may be absent
  Signal<bool(const ReportTaskInfo&, qon::RecordRef), AllTrue> m_shouldWriteReport;

  ReportsQueue m_queue;
  qon::Event m_queueEvent;  // there is something to do
  qon::Event m_forceEvent;  // it has to be done now
  std::atomic<State> m_state{State::kWaits};
  std::atomic<std::uint64_t> m_lastTick{~std::uint64_t{0}};  // of the writing, after the stop
  std::atomic<bool> m_areLimitsDue{false};
  std::atomic<bool> m_isHeldUp{false};  // something has to be tried again

  // Guarded by Lock(), as the changes of the state.
  ReportsLimits m_limits;
  std::shared_ptr<Clearing> m_clearing;  // if somebody waits for it
  std::thread m_thread;

  // Used by the writing thread only, but for what the database allows to any.
  ReportsDatabase m_database;
  std::uint32_t m_writtenJobs = 0;
  std::uint64_t m_day;             // of the last writing
  bool m_isFailureTraced = false;  // since something was written

  DelayedCall m_firstLimits;
  DelayedCall m_nextStatistics;
  DelayedCall m_check;
};

}  // namespace bl::reporting
