/*
 * Writes published events to a SQLite database without letting publishers wait for the disk.
 * Publish makes the jobs on the caller's thread and queues them; one thread, started by OnStartup,
 * writes them batch by batch, each in a transaction together with the statistics. Requests to
 * clear or to apply limits are left in a member, and Wake lets that thread see to them between
 * batches. While the database can't be used, m_isHeldUp keeps the batch queued and the thread
 * tries again each second. EndWriting closes the queue, sets a deadline and waits for the thread
 * to write the rest.
 */
#include "reporting/writer/reports_writer.h"

#include <sqlite3.h>

#include "platform/tessel/records/product_settings.h"
#include "qon/datetime.h"
#include "reporting/model/records/antispam.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl::reporting {

using sqlite_wrappers::Savepoint;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;

namespace {

constexpr const char* kSource = "reporting\\reports_writer";
constexpr std::size_t kManyJobs = 1000;
constexpr std::uint32_t kLongestDelay = 1000;  // in milliseconds, as the others
constexpr std::uint32_t kLongestStop = 5000;
constexpr std::uint32_t kLongestClearing = 30'000;
constexpr std::uint32_t kFirstLimitsDelay = 5 * qon::in_milliseconds::kMinute;
constexpr std::uint32_t kCheckDelay = 5 * qon::in_milliseconds::kMinute;
constexpr std::uint32_t kStatisticsPeriod = 15 * qon::in_milliseconds::kMinute;

ApplicationLookups MakeLookups(ApplicationFinder& applications) {
  return {[&applications](std::uint64_t id) { return applications.OfProcess(id); },
          [&applications](std::uint64_t id) { return applications.OfApplication(id); },
          [&applications](const std::u16string& path) { return applications.OfPath(path); }};
}

// What the user has declared to be no spam leaves no report, not even that he has done it.
DbOperation MakeTrainingCleanup(qon::RecordRef event) {
  // Other kinds of events give null here. The empty operation returned for them tests as false,
  // and Publish adds nothing.
  const auto* message = event.As<AntispamMessageProcessedEvent>();
  if (!message || message->messageId.empty()) return {};
  if (message->category != AntispamMessageCategoryEnum::NotSpam) return {};
  switch (message->algorithm) {
    case AntispamAlgorithmEnum::Training:
    case AntispamAlgorithmEnum::HasBeenTrained:
    case AntispamAlgorithmEnum::AddedToWhiteRecipient:
      // Takes a copy of the id, since the job runs later on the writing thread, when the event may
      // be gone.
      return [id = message->messageId](SqliteDb& db) {
        db.Prepare(
              "delete from TaskEvent where id in "
              "(select TaskEvent_id from AntispamMessageProcessedEvent where messageId=?)")
            .Bind(id)
            .StepDone();
      };
    default:
      return {};
  }
}

// Whether the failure is the event's own and says nothing about the database.
bool IsRefusal(const std::exception& error) {
  const auto* sqlite = dynamic_cast<const SqliteError*>(&error);
  // Such an event would fail again at each try, so WriteBatch leaves out just this one. With other
  // codes the whole transaction is given up and TryToWrite decides what becomes of the batch.
  return !sqlite || sqlite->PrimaryCode() == SQLITE_CONSTRAINT ||
         sqlite->PrimaryCode() == SQLITE_TOOBIG;
}

// Counted in UTC, so a new day begins at the same moment whatever the local time zone is.
std::uint64_t Today() { return qon::GetCurrentUtcTime() / qon::in_file_time::kDay; }

// A limit of 0 is none: it would leave no reports.
ReportsLimits LimitsOf(qon::RecordRef settings) {
  ReportsLimits limits;
  if (const auto* product = settings.As<tessel::cBLBaseSettings>()) {
    // Needs both the switch and a number: switched on with 0 megabytes, the limit keeps its
    // default, just as when it is switched off.
    if (product->LimitReportsSize && product->ReportsMegabytes) {
      limits.megabytes = product->ReportsMegabytes;
    }
    if (product->LimitReportsTime && product->ReportsDays) limits.days = product->ReportsDays;
  }
  return limits;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ReportsWriter, IPersistentStorage>(0x3F3D3F61, Inside<IReportsWriter>());

ReportsWriter::ReportsWriter(LogicEnvironment& environment,
                             const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "ReportsWriter"),
      m_applications(GetServiceLocator(), Tracer()),
      m_model(GetEnvironmentString(u"ProductVersion"), MakeLookups(m_applications)),
      m_queue(Tracer()),
      m_database(
          m_model, GetReportsDatabasePath(*environment.GetEnvironment()), Tracer(),
          [this](const std::u16string& path) { ProtectFile(path); },
          [this] { return IsTimeOver(); },
          storage ? std::optional<StoredValue<bool>>({storage, "", "AreReportsOurs"})
                  : std::nullopt),
      m_day(Today()),
      m_firstLimits(GetServiceLocator(), MakeTrackedHandler(&ReportsWriter::AskForLimits)),
      m_nextStatistics(GetServiceLocator(), MakeTrackedHandler(&ReportsWriter::AskForStatistics)),
      m_check(GetServiceLocator(), MakeTrackedHandler(&ReportsWriter::StartCheck)) {
  // Reports are written without this interface too; ProtectFile then does nothing.
  const result_t found = GetServiceLocator()->GetService(product::ISelfDefenceControl::iid, 0,
                                                         m_selfDefence.RefVoid());
  if (!qon::QON_SUCCEEDED(found)) {
    QON_TRACE(Tracer(), 300) << "Can't get interface ISelfDefenceControl, err = "
                             << qon::Hex(found);
  }
  // In this state Publish answers sOk without doing anything, and OnStartup starts no thread.
  if (GetReportsDatabasePath(*environment.GetEnvironment()).empty()) {
    QON_TRACE(Tracer(), 300) << "There is no folder for reports, turning off reporting";
    m_state = State::kOff;
  }
  qon::CheckResult(m_queueEvent.Create(true), kSource, 0);
  qon::CheckResult(m_forceEvent.Create(true), kSource, 0);
  // Connected last, since the handlers use the events created above: OnStop sets both of them.
  Connect(Signals().OnSettingsApplied, &ReportsWriter::OnSettingsApplied);
  Connect(Signals().OnStartup, &ReportsWriter::OnStartup);
  Connect(Signals().OnSettingsChanged, &ReportsWriter::OnSettingsChanged);
  Connect(Signals().OnStop, &ReportsWriter::OnStop);
}

// Does nothing after OnStop. Without a stop it has to join here, as destroying a std::thread that
// is still joinable ends the program.
ReportsWriter::~ReportsWriter() { EndWriting(); }

void ReportsWriter::OnStartup(bool) {
  QON_TRACE(Tracer(), 500) << "Starting reports";
  std::scoped_lock lock(Lock());  // the product may stop at the same time
  if (m_state != State::kWaits) return;
  try {
    m_thread = std::thread([this] { WriteAsEventsCome(); });
    m_state = State::kWrites;
  } catch (...) {
    qon::ManageException(Tracer(), "Cannot create db for reports, turning off reporting: ");
    m_state = State::kOff;
  }
}

void ReportsWriter::OnStop() {
  QON_TRACE(Tracer(), 500) << "Stopping reports";
  EndWriting();
  QON_TRACE(Tracer(), 500) << "Reports stopped";
}

void ReportsWriter::EndWriting() {
  if (IsStopped()) return;
  // The deadline has to be there before the state changes, because the writing thread may act on
  // the stop at once.
  m_lastTick = windows::GetTickCount64() + kLongestStop;
  m_queue.Close();  // from now on nothing is added to what the writing thread finds
  {
    std::scoped_lock lock(Lock());
    m_state = State::kStopped;
  }
  // Without this the join below could wait for ever: the thread sleeps on m_queueEvent without a
  // time limit.
  Wake();
  // The writing thread may itself be in the midst of a check, which would hold up the join.
  m_database.EndChecks();
  if (m_thread.joinable()) m_thread.join();
  // After the join, because the writing thread starts two of these timers itself.
  for (DelayedCall* call : {&m_firstLimits, &m_nextStatistics, &m_check}) call->Stop();
}

Connection ReportsWriter::ConnectShouldWriteReport(ShouldWriteReport predicate) {
  return m_shouldWriteReport.Connect(std::move(predicate));
}

result_t ReportsWriter::Publish(const ReportTaskInfo& task, qon::RecordRef event) {
  const qon::Hex id(event ? event.Type()->serid : 0);
  QON_TRACE(Tracer(), 700) << "Publish event: " << id << " from taskName: " << task.taskName
                           << " taskType: " << task.taskType
                           << " sessionId: " << qon::Hex(task.taskId);
  if (IsStopped()) {
    QON_TRACE(Tracer(), 700) << "Logic stopped";
    return qon::eCancelled;
  }
  if (m_state == State::kOff) return qon::sOk;
  try {
    // Before the predicate is asked, so an event that gets no report still counts in the
    // statistics.
    m_model.AccumulateStatistics(task, event);
    std::vector<DbOperation> operations;
    if (m_shouldWriteReport(task, event)) {
      operations = m_model.MakeOperations(task, event);
    } else {
      QON_TRACE(Tracer(), 700) << "Report with id = " << id << " disabled by shouldWriteReport";
    }
    // Goes last in the event's jobs, so that it also deletes the row which the same event may have
    // added just before.
    if (auto cleanup = MakeTrainingCleanup(event)) operations.push_back(std::move(cleanup));
    return operations.empty() ? qon::sOk : Enqueue(std::move(operations));
  } catch (const std::exception& error) {
    QON_TRACE(Tracer(), 300) << "Publish error: " << error;
    return qon::ManageException(Tracer(), "Cannot write event to reports:");
  }
}

result_t ReportsWriter::Enqueue(std::vector<DbOperation> event) {
  std::size_t jobs = 0;
  if (const result_t refused = m_queue.Add(std::move(event), jobs)) return refused;
  m_queueEvent.Set();
  // The 1001st job in a batch ends the second of waiting early. While writing is held up, this
  // would only make each new event cause another futile try.
  if (jobs > kManyJobs && !m_isHeldUp) {
    QON_TRACE(Tracer(), 500) << "Force writing of reports, queue size is " << jobs;
    m_forceEvent.Set();
  }
  return qon::sOk;
}

// They go along with each batch, even with one of an event without rows.
void ReportsWriter::AskForStatistics() {
  m_nextStatistics.Start(kStatisticsPeriod);
  // Even without jobs it makes the queue's first batch one that GetFirst returns, so the
  // statistics are written when no report waits.
  Enqueue({});
  Wake();
}

void ReportsWriter::AskForLimits() {
  m_areLimitsDue = true;
  Wake();
}

// The writing thread waits for the two events one after the other. With the first alone it would
// still spend up to a second gathering more.
void ReportsWriter::Wake() {
  m_queueEvent.Set();
  m_forceEvent.Set();
}

void ReportsWriter::WriteAsEventsCome() {
  Guard([this] {
    m_nextStatistics.Start(kStatisticsPeriod);
    m_isHeldUp = !m_database.MakeReady();
    if (!m_isHeldUp) QON_TRACE(Tracer(), 500) << "Reports started";
    // After an interruption the file is checked right away on this thread; otherwise that can wait
    // until the start is over.
    if (m_database.WasInterrupted()) {
      CheckFile();
    } else {
      m_check.Start(kCheckDelay);
    }
  });
  while (!IsStopped()) {
    // When held up, it doesn't wait for new events: the next line alone sets the pace, one try a
    // second, even if nobody publishes any more.
    if (!m_isHeldUp) qon::WaitForObject(m_queueEvent);
    // Gathers what comes within a second of the first event into the same transaction, unless
    // somebody forces the writing.
    m_forceEvent.Wait(kLongestDelay);
    if (!IsStopped()) Guard([this] { Work(); });
  }
  Guard([this] { WriteLast(); });
}

void ReportsWriter::Work() {
  // Asked even when no batch waits: CheckFile only marks a damaged file and wakes this thread, and
  // the repair happens here.
  m_isHeldUp = !m_database.MakeReady();
  if (!m_isHeldUp) {
    WriteQueue();
    if (m_areLimitsDue) ApplyLimits();
  }
  // Also when held up, because somebody may be waiting in ClearReports for the answer.
  ClearIfAsked();
}

void ReportsWriter::WriteLast() {
  // Whoever keeps the file locked may let it go before the time is over.
  m_database.WaitForOthers(kLongestStop);
  // Time that is over counts as success only to end the tries. TryToWrite looks at the clock again
  // and then writes nothing.
  TryThreeTimes(
      [this] { return IsTimeOver() || m_database.MakeReady() ? qon::sOk : qon::eNotReady; });
  WriteQueue();
  TryToWrite({});  // the last statistics
  // Clears nothing any more, as the state is kStopped by now, but releases whoever still waits in
  // ClearReports.
  ClearIfAsked();
  m_database.Close();
}

// Only what waits by now: publishers may go on for ever.
void ReportsWriter::WriteQueue() {
  for (std::size_t left = m_queue.CountBatches(); left > 0 && WriteFirstBatch(); --left) {
    if (m_areLimitsDue) ApplyLimits();
  }
}

bool ReportsWriter::WriteFirstBatch() {
  const Batch* batch = m_queue.GetFirst();
  if (!batch) return false;
  m_isHeldUp = !TryToWrite(*batch);
  // Dropped only now, so a batch that was held up stays the first and is written before later
  // ones.
  if (!m_isHeldUp) m_queue.DropFirst();
  return !m_isHeldUp;
}

// True means that the batch is done with, not that it was written. It is false, and the batch
// stays queued, when the time is over, the database isn't ready or the cause lies outside of it.
// After other failures the batch is given up, or it would block those behind it for ever.
bool ReportsWriter::TryToWrite(const Batch& batch) {
  if (IsTimeOver()) {
    QON_TRACE(Tracer(), 500) << "Logic stopped, transaction lost";
    return false;
  }
  try {
    return WriteOrRepair(batch);
  } catch (const SqliteError& error) {
    TraceFailure(error);
    return !ReportsDatabase::IsCauseOutside(error);
  } catch (...) {
    qon::ManageException(Tracer(), "Cannot write to reports");
    return true;
  }
}

// Once, though it is tried again each second.
void ReportsWriter::TraceFailure(const SqliteError& error) {
  // Write resets this after a success, so a later failure is traced again.
  if (std::exchange(m_isFailureTraced, true)) return;
  const int code = error.PrimaryCode();
  if (code == SQLITE_IOERR) QON_TRACE(Tracer(), 300) << "Sqlite IO Error: " << error.Code();
  const char* what =
      code == SQLITE_FULL ? "Disk or database is full: " : "Cannot write to reports: ";
  QON_TRACE(Tracer(), 300) << what << error;
}

bool ReportsWriter::WriteOrRepair(const Batch& batch) {
  if (!m_database.MakeReady()) return false;
  try {
    Write(batch);
  } catch (const SqliteError& error) {
    if (!m_database.IsDamage(error)) throw;
    QON_TRACE(Tracer(), 500) << "Trying to repair reports after error: " << error.Code();
    // Marks the file, so that the next MakeReady repairs it. The batch is then written once more
    // from its start, since nothing of the failed transaction has stayed. If that fails too, the
    // error goes to TryToWrite; there is no second repair.
    m_database.SetDamaged();
    if (!m_database.MakeReady()) return false;
    Write(batch);
  }
  return true;
}

void ReportsWriter::Write(const Batch& batch) {
  try {
    WriteBatch(batch, /*onItsOwn=*/false);
  } catch (const std::exception& error) {
    // This is rare, so only a batch in which it happens pays for keeping its events apart.
    if (!IsRefusal(error)) throw;
    WriteBatch(batch, /*onItsOwn=*/true);
  }
  // Only after the transaction has ended well: when it throws, the statistics are kept for the
  // next batch.
  m_model.ForgetWrittenStatistics();
  m_isFailureTraced = false;
  if (!batch.jobs.empty()) TellAsync(GetListeners(), &IReportsWriterEventsSink::OnReportsChanged);
  TellAsync(GetListeners(), &IReportsWriterEventsSink::OnStatisticsChanged);

  constexpr std::uint32_t kJobsBetweenLimits = 256;
  // Counts how often the total has passed a multiple of 256. From 250 to 260 jobs the quotient
  // goes from 0 to 1 and limits are due; from 260 to 300 it stays 1. A batch that passes several
  // multiples asks only once.
  const std::uint32_t before = m_writtenJobs / kJobsBetweenLimits;
  m_writtenJobs += batch.jobs.size();
  // By the clock: a timer of a day would take months on a laptop that sleeps most of the time.
  const std::uint64_t day = Today();
  if (std::exchange(m_day, day) != day || before < m_writtenJobs / kJobsBetweenLimits) {
    m_areLimitsDue = true;
  }
}

void ReportsWriter::WriteBatch(const Batch& batch, bool onItsOwn) {
  SqliteDb& db = *m_database.Connection();
  // Runs one event's jobs. On its own, each event has an inner savepoint: if the second of its
  // three jobs is refused, the first is undone and the other events stay. Otherwise the exception
  // leaves WriteBatch, and Write starts the batch over.
  const auto write = [&](const auto& work) {
    if (!onItsOwn) return work();
    try {
      Savepoint own(db);
      work();
      own.Release();
    } catch (const std::exception& error) {
      if (!IsRefusal(error)) throw;
      QON_TRACE(Tracer(), 300) << "Cannot write event to reports: " << error;
    }
  };
  // Left by an exception, it is never released, so nothing of the batch stays and it can be
  // written again without doubling rows.
  Savepoint transaction(db);
  std::size_t begin = 0;
  for (const std::size_t end : batch.eventEnds) {
    // With the ends 2 and 5, the first event runs jobs 0 and 1, the second 2 to 4. An event
    // without jobs has the same end as the one before and runs none.
    write([&] {
      for (std::size_t job = begin; job < end; ++job) batch.jobs[job](db);
    });
    begin = end;
  }
  for (const auto& statistics : m_model.StatisticsWriters()) {
    write([&] { statistics->Write(db); });
  }
  m_database.KeepAges();
  transaction.Release();
}

result_t ReportsWriter::OpenExternalConnection(std::shared_ptr<SqliteDb>& out) {
  QON_TRACE(Tracer(), 700) << "Externally opening database";
  // So that the caller is not left with a former connection when this fails.
  out.reset();
  try {
    out = m_database.Connect();
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(Tracer(), "Cannot create database connection:");
  }
}

result_t ReportsWriter::GetDatabaseSize(std::uint64_t& bytes) {
  bytes = m_database.GetSize();
  return qon::sOk;
}

result_t ReportsWriter::ClearReports() {
  std::shared_ptr<Clearing> clearing;
  {
    std::scoped_lock lock(Lock());
    // Asked under the lock that EndWriting takes to change the state. A request made before the
    // stop is therefore still found by WriteLast, and none is made after it.
    if (IsStopped()) return qon::eCancelled;
    if (m_state != State::kWrites) return qon::eNotInitialized;
    // Callers that come before the writing thread takes the request share it and its result; later
    // ones start another. The shared pointer keeps it alive for that thread when a caller has
    // stopped waiting.
    if (!m_clearing) m_clearing = std::make_shared<Clearing>();
    clearing = m_clearing;
  }
  Wake();
  // While a large file is upgraded, that takes too long. It is done afterwards, all the same.
  return clearing->isDone.Wait(kLongestClearing) == windows::WaitResult::kSignalled
             ? clearing->result
             : qon::eTimeout;
}

void ReportsWriter::ClearIfAsked() {
  const auto clearing = qon::TakeUnder(Lock(), m_clearing);
  if (!clearing) return;
  if (!IsStopped()) {
    try {
      m_database.Clear();
      if (m_isHeldUp) m_queue.Clear();  // it would bring back what was to go
      TellAsync(GetListeners(), &IReportsWriterEventsSink::OnReportsChanged);
      clearing->result = qon::sOk;
    } catch (...) {
      clearing->result = qon::ManageException(Tracer(), "Cannot clear reports");
    }
  }
  // Comes last and on every path: whoever waits reads the result right after this, and without it
  // would wait until the time is over.
  clearing->isDone.Set();
}

void ReportsWriter::ApplyLimits() {
  if (IsStopped()) return;
  const std::uint64_t before = m_database.GetUsedSize();
  // Reset before the work, because batches written meanwhile may raise it again, which is looked
  // at in the end.
  m_areLimitsDue = false;
  const ReportsLimits limits = qon::CopyUnder(Lock(), m_limits);
  if (!m_database.ApplyLimits(limits, WriteMeanwhile())) {
    // Counts as held up, so that the thread tries again within a second instead of waiting for the
    // next event.
    m_areLimitsDue = m_isHeldUp = true;
    return;
  }
  // Small rows free less room than was expected, or much was written meanwhile.
  const std::uint64_t size = m_database.GetUsedSize();
  // Whole megabytes: with a limit of 10, a size of 10.5 is shifted down to 10 and is too large,
  // 9.9 becomes 9 and is not. Another round is asked for only if this one made the file's used
  // size smaller, or it would go on for ever without effect.
  const bool isTooLarge = limits.megabytes && size >> 20 >= *limits.megabytes;
  if (m_areLimitsDue || (isTooLarge && size < before)) AskForLimits();
}

// New reports don't wait until all old ones are gone. But of these more have to go than new ones
// come, or a flood of events would let the file grow without limit.
MayGoOn ReportsWriter::WriteMeanwhile() {
  // Called between pieces of the deletion. As nextTick starts at 0, the first call writes a batch
  // at once; later ones do so once a second or when forced.
  return [this, nextTick = std::uint64_t{0}, piecesDue = 0u]() mutable {
    constexpr std::uint32_t kJobsPerPiece = 1000;
    if (piecesDue > 0) {
      --piecesDue;
    } else if (m_forceEvent.Wait(0) == windows::WaitResult::kSignalled ||
               windows::GetTickCount64() >= nextTick) {
      const std::uint32_t before = m_writtenJobs;
      WriteFirstBatch();
      // After a batch of 3500 jobs the next three calls write nothing and only let old reports go.
      // Below 1000 jobs none are owed.
      piecesDue = (m_writtenJobs - before) / kJobsPerPiece;
      ClearIfAsked();
      nextTick = windows::GetTickCount64() + kLongestDelay;
    }
    // Ends the deletion early when the product stops, so that the time left goes to the queue.
    return !IsStopped();
  };
}

// The timer has one thread for everybody.
void ReportsWriter::StartCheck() {
  FireAsync([this] { CheckFile(); });
}

// No answer means that the check has to be tried again later. After a clean result no other is
// started here. Damage is only marked, since the repair belongs to the writing thread.
void ReportsWriter::CheckFile() {
  const std::optional<bool> isDamaged = m_database.IsDamaged();
  if (!isDamaged) {
    m_check.Start(kCheckDelay);
  } else if (*isDamaged) {
    m_database.SetDamaged();
    Wake();
  }
}

void ReportsWriter::OnSettingsApplied(qon::RecordRef settings) {
  QON_TRACE(Tracer(), 700) << "OnInitDbLimit";
  if (IsStopped()) {
    QON_TRACE(Tracer(), 500) << "logic stopped, onInitDbLimit done";
    return;
  }
  SetLimits(LimitsOf(settings));
  // Old reports needn't go while the product is still starting. A change of the settings or many
  // new rows may bring this forward.
  m_firstLimits.Start(kFirstLimitsDelay);
}

void ReportsWriter::OnSettingsChanged(qon::RecordRef before, qon::RecordRef after) {
  QON_TRACE(Tracer(), 700) << "OnChangeDbLimit";
  const ReportsLimits limits = LimitsOf(after);
  if (IsStopped()) {
    QON_TRACE(Tracer(), 500) << "logic stopped or not initialized, OnChangeDbLimit done";
  } else {
    SetLimits(limits);
    if (LimitsOf(before) != limits) {
      AskForLimits();
    } else {
      QON_TRACE(Tracer(), 700) << "Settings not changed";
    }
  }
  const auto* old = before.As<tessel::cBLBaseSettings>();
  const auto* now = after.As<tessel::cBLBaseSettings>();
  // The negations compare only on and off, so two different values that both mean on are no
  // change.
  if (old && now && !old->EnableSelfProtection != !now->EnableSelfProtection) {
    QON_TRACE(Tracer(), 700) << "Self defence status changed: current state is "
                             << (now->EnableSelfProtection ? "on" : "off");
    m_database.Protect();
  }
}

void ReportsWriter::SetLimits(const ReportsLimits& limits) {
  const auto describe = [](const std::optional<std::uint32_t>& limit, const char* unit) {
    return limit ? "limited to " + std::to_string(*limit) + unit : "has no limits";
  };
  QON_TRACE(Tracer(), 700) << "Reports file size " << describe(limits.megabytes, "Mb");
  QON_TRACE(Tracer(), 700) << "Reports age " << describe(limits.days, " days");
  // The writing thread copies the limits under the same lock and so never sees the size of one
  // setting with the age of another.
  std::scoped_lock lock(Lock());
  m_limits = limits;
}

void ReportsWriter::ProtectFile(const std::u16string& path) const {
  if (!m_selfDefence) return;
  // Read anew at each call, so that the database can ask for protection again after a change
  // without passing the new state along.
  const bool isOn = ReadProductSetting(Environment().Core(),
                                       &tessel::cProductSettings::EnableSelfProtection) != 0;
  TryThreeTimes([&] { return m_selfDefence->SetFileProtection(path, isOn); });
}

}  // namespace bl::reporting
