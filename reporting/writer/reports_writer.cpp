#include "reporting/writer/reports_writer.h"

#include <sqlite3.h>

#include "platform/tessel/records/product_settings.h"
#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "qon/sync.h"
#include "reporting/model/records/antispam.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl::reporting {

using sqlite_wrappers::Savepoint;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;

namespace {

constexpr const char* kSource = "reporting\\reports_writer";
constexpr std::size_t kManyJobs = 1000;
constexpr std::size_t kLargestBatch = 10'000;  // events, which take some 50 ms
constexpr std::size_t kLargestSize = 8 << 20;  // of their texts, which anybody may make long
constexpr std::size_t kMostBatches = 20;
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
  const auto* message = event.As<AntispamMessageProcessedEvent>();
  if (!message || message->messageId.empty()) return {};
  if (message->category != AntispamMessageCategoryEnum::NotSpam) return {};
  switch (message->algorithm) {
    case AntispamAlgorithmEnum::Training:
    case AntispamAlgorithmEnum::HasBeenTrained:
    case AntispamAlgorithmEnum::AddedToWhiteRecipient:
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
  return !sqlite || sqlite->PrimaryCode() == SQLITE_CONSTRAINT ||
         sqlite->PrimaryCode() == SQLITE_TOOBIG;
}

std::uint64_t Today() { return qon::GetCurrentUtcTime() / qon::in_file_time::kDay; }

// A limit of 0 is none: it would leave no reports.
ReportsLimits LimitsOf(qon::RecordRef settings) {
  ReportsLimits limits;
  if (const auto* product = settings.As<tessel::cBLBaseSettings>()) {
    if (product->LimitReportsSize && product->ReportsMegabytes) {
      limits.megabytes = product->ReportsMegabytes;
    }
    if (product->LimitReportsTime && product->ReportsDays) limits.days = product->ReportsDays;
  }
  return limits;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ReportsWriter>(0x3F3D3F61, Inside<IReportsWriter>());

ReportsWriter::ReportsWriter(LogicEnvironment& environment)
    : Logic(environment, "ReportsWriter"),
      m_applications(GetServiceLocator(), Tracer()),
      m_model(GetEnvironmentString(u"ProductVersion"), MakeLookups(m_applications)),
      m_timer(qon::GetInterface<qon::ITimer>(GetServiceLocator())),
      m_database(
          m_model, GetReportsDatabasePath(*environment.GetEnvironment()), Tracer(),
          [this](const std::u16string& path) { ProtectFile(path); },
          [this] { return IsTimeOver(); }),
      m_day(Today()),
      m_firstLimits(MakeTask(MakeTrackedHandler(&ReportsWriter::AskForLimits))),
      m_regularStatistics(MakeTask(MakeTrackedHandler(&ReportsWriter::AskForStatistics))),
      m_check(MakeTask(MakeTrackedHandler(&ReportsWriter::StartCheck))) {
  const result_t found = GetServiceLocator()->GetService(product::ISelfDefenceControl::iid, 0,
                                                         m_selfDefence.RefVoid());
  if (!qon::QON_SUCCEEDED(found)) {
    QON_TRACE(Tracer(), 300) << "Can't get interface ISelfDefenceControl, err = "
                             << qon::Hex(found);
  }
  m_isOff = GetReportsDatabasePath(*environment.GetEnvironment()).empty();
  if (m_isOff) QON_TRACE(Tracer(), 300) << "There is no folder for reports, turning off reporting";
  qon::CheckResult(m_queueEvent.Create(true), kSource, 0);
  qon::CheckResult(m_forceEvent.Create(true), kSource, 0);
  Connect(Signals().OnSettingsApplied, &ReportsWriter::OnSettingsApplied);
  Connect(Signals().OnStartup, &ReportsWriter::OnStartup);
  Connect(Signals().OnSettingsChanged, &ReportsWriter::OnSettingsChanged);
  Connect(Signals().OnStop, &ReportsWriter::OnStop);
}

ReportsWriter::~ReportsWriter() { EndWriting(); }

void ReportsWriter::OnStartup(bool) {
  if (m_isOff) return;
  QON_TRACE(Tracer(), 500) << "Starting reports";
  SetTimer(&qon::ITimer::RunPeriodic, m_regularStatistics, kStatisticsPeriod);
  SetTimer(&qon::ITimer::RunOnce, m_check, kCheckDelay);
  try {
    // The product may stop at the same time.
    std::scoped_lock lock(m_queueLock);
    if (m_isStopped) return;
    m_thread = std::thread([this] { WriteAsEventsCome(); });
    m_isStarted = true;
  } catch (...) {
    qon::ManageException(Tracer(), "Cannot create db for reports, turning off reporting: ");
    m_isOff = true;
    DropQueue();
  }
}

void ReportsWriter::OnStop() {
  QON_TRACE(Tracer(), 500) << "Stopping reports";
  EndWriting();
  QON_TRACE(Tracer(), 500) << "Reports stopped";
}

void ReportsWriter::EndWriting() {
  if (m_isStopped) return;
  m_lastTick = windows::GetTickCount64() + kLongestStop;
  {
    // Whatever is in the queue now is all that will ever be.
    std::scoped_lock lock(m_queueLock);
    m_isStopped = true;
  }
  Wake();
  m_database.EndChecks();
  if (m_thread.joinable()) m_thread.join();
  for (const auto& task : {m_firstLimits, m_regularStatistics, m_check}) {
    m_timer->Stop(task.Get());
  }
}

Connection ReportsWriter::ConnectShouldWriteReport(ShouldWriteReport predicate) {
  return m_shouldWriteReport.Connect(std::move(predicate));
}

result_t ReportsWriter::Publish(const ReportTaskInfo& task, qon::RecordRef event) {
  const qon::Hex id(event ? event.Type()->serid : 0);
  QON_TRACE(Tracer(), 700) << "Publish event: " << id << " from taskName: " << task.taskName
                           << " taskType: " << task.taskType
                           << " sessionId: " << qon::Hex(task.taskId);
  if (m_isStopped) {
    QON_TRACE(Tracer(), 700) << "Logic stopped";
    return qon::eCancelled;
  }
  if (m_isOff) return qon::sOk;
  try {
    m_model.AccumulateStatistics(task, event);
    std::vector<DbOperation> operations;
    if (m_shouldWriteReport(task, event)) {
      operations = m_model.MakeOperations(task, event);
    } else {
      QON_TRACE(Tracer(), 700) << "Report with id = " << id << " disabled by shouldWriteReport";
    }
    if (auto cleanup = MakeTrainingCleanup(event)) operations.push_back(std::move(cleanup));
    return Enqueue(std::move(operations));
  } catch (const std::exception& error) {
    QON_TRACE(Tracer(), 300) << "Publish error: " << error;
    return qon::ManageException(Tracer(), "Cannot write event to reports:");
  }
}

result_t ReportsWriter::Enqueue(std::vector<DbOperation> event) {
  if (event.empty()) return qon::sOk;
  std::size_t jobs = 0;
  if (const result_t refused = AddToQueue(std::move(event), jobs)) return refused;
  m_queueEvent.Set();
  if (jobs > kManyJobs && !m_isHeldUp) {
    QON_TRACE(Tracer(), 500) << "Force writing of reports, queue size is " << jobs;
    m_forceEvent.Set();
  }
  return qon::sOk;
}

result_t ReportsWriter::AddToQueue(std::vector<DbOperation> event, std::size_t& jobs) {
  std::unique_lock lock(m_queueLock);
  if (m_isStopped) return qon::eCancelled;
  if (m_queue.empty() || m_queue.back().eventEnds.size() >= kLargestBatch ||
      m_queue.back().size >= kLargestSize) {
    if (m_queue.size() + m_batchesInHand >= kMostBatches) {
      const bool isTraced = std::exchange(m_isOverflowTraced, true);
      lock.unlock();
      if (!isTraced) QON_TRACE(Tracer(), 300) << "Too many reports are queued, new ones are lost";
      return qon::eInsufficientResources;
    }
    m_queue.emplace_back();
  }
  Batch& batch = m_queue.back();
  for (const DbOperation& job : event) batch.size += job.Size();
  std::move(event.begin(), event.end(), std::back_inserter(batch.jobs));
  batch.eventEnds.push_back(batch.jobs.size());
  jobs = m_queuedJobs += event.size();
  return qon::sOk;
}

bool ReportsWriter::TakeBatch(Batch& batch) {
  std::scoped_lock lock(m_queueLock);
  if (m_queue.empty()) return false;
  batch = std::move(m_queue.front());
  m_queue.pop_front();
  m_queuedJobs -= batch.jobs.size();
  ++m_batchesInHand;
  m_isOverflowTraced = false;
  return true;
}

void ReportsWriter::EndBatch(Batch batch, bool isDone) {
  std::scoped_lock lock(m_queueLock);
  --m_batchesInHand;
  if (isDone) return;
  m_queuedJobs += batch.jobs.size();
  m_queue.push_front(std::move(batch));
}

void ReportsWriter::DropQueue() {
  std::scoped_lock lock(m_queueLock);
  m_queue.clear();
  m_queuedJobs = 0;
}

void ReportsWriter::Ask(std::atomic<bool>& work) {
  work = true;
  Wake();
}

void ReportsWriter::Wake() {
  m_queueEvent.Set();
  m_forceEvent.Set();
}

void ReportsWriter::WriteAsEventsCome() {
  Guard([this] {
    m_isHeldUp = !m_database.MakeReady();
    if (!m_isHeldUp) QON_TRACE(Tracer(), 500) << "Reports started";
    if (m_database.WasInterrupted()) CheckFile();
  });
  while (!m_isStopped) {
    if (!m_isHeldUp) qon::WaitForObject(m_queueEvent);
    m_forceEvent.Wait(kLongestDelay);
    if (!m_isStopped) Guard([this] { Work(); });
  }
  Guard([this] { WriteLast(); });
}

void ReportsWriter::Work() {
  m_isHeldUp = !m_database.MakeReady();
  if (!m_isHeldUp) {
    WriteQueue(kMostBatches);
    if (m_areStatisticsDue.exchange(false)) WriteStatistics();
    if (m_areLimitsDue) ApplyLimits();
  }
  ClearIfAsked();
}

void ReportsWriter::WriteLast() {
  // Whoever keeps the file locked may let it go before the time is over.
  m_database.WaitForOthers(kLongestStop);
  TryThreeTimes(
      [this] { return IsTimeOver() || m_database.MakeReady() ? qon::sOk : qon::eNotReady; });
  m_isHeldUp = false;
  WriteQueue(kMostBatches);
  if (!m_isHeldUp) WriteStatistics();
  ClearIfAsked();
  m_database.Close();
}

// Only what waits by now: publishers may go on for ever.
void ReportsWriter::WriteQueue(std::size_t mostBatches) {
  std::size_t left = [&] {
    std::scoped_lock lock(m_queueLock);
    return std::min(m_queue.size(), mostBatches);
  }();
  for (Batch batch; left > 0 && TakeBatch(batch); --left) {
    const Outcome outcome = TryToWrite(batch);
    EndBatch(std::move(batch), outcome != Outcome::kLater);
    if (outcome == Outcome::kWritten) {
      Tell(&IReportsWriterEventsSink::OnReportsChanged);
      Tell(&IReportsWriterEventsSink::OnStatisticsChanged);
    } else if (outcome == Outcome::kLater) {
      m_isHeldUp = true;
      return;
    }
    if (m_areLimitsDue) ApplyLimits();
  }
}

void ReportsWriter::WriteStatistics() {
  const Outcome outcome = TryToWrite({});
  if (outcome == Outcome::kWritten) Tell(&IReportsWriterEventsSink::OnStatisticsChanged);
  if (outcome == Outcome::kLater) m_areStatisticsDue = m_isHeldUp = true;
}

ReportsWriter::Outcome ReportsWriter::TryToWrite(const Batch& batch) {
  if (IsTimeOver()) {
    QON_TRACE(Tracer(), 500) << "Logic stopped, transaction lost";
    return Outcome::kLater;
  }
  try {
    return WriteOrRepair(batch);
  } catch (const SqliteError& error) {
    TraceFailure(error);
    return ReportsDatabase::IsCauseOutside(error) ? Outcome::kLater : Outcome::kLost;
  } catch (...) {
    qon::ManageException(Tracer(), "Cannot write to reports");
    return Outcome::kLost;
  }
}

// Once, though it is tried again each second.
void ReportsWriter::TraceFailure(const SqliteError& error) {
  if (std::exchange(m_isFailureTraced, true)) return;
  switch (error.PrimaryCode()) {
    case SQLITE_FULL:
      QON_TRACE(Tracer(), 300) << "Disk or database is full";
      return;
    case SQLITE_IOERR:
      QON_TRACE(Tracer(), 300) << "Sqlite IO Error: " << error.Code();
  }
  QON_TRACE(Tracer(), 300) << "Cannot write to reports: " << error;
}

ReportsWriter::Outcome ReportsWriter::WriteOrRepair(const Batch& batch) {
  if (!m_database.MakeReady()) return Outcome::kLater;
  try {
    Write(batch);
    return Outcome::kWritten;
  } catch (const SqliteError& error) {
    if (!m_database.IsDamage(error)) throw;
    QON_TRACE(Tracer(), 500) << "Trying to repair reports after error: " << error.Code();
    m_database.SetDamaged();
  }
  if (!m_database.MakeReady()) return Outcome::kLater;
  Write(batch);
  return Outcome::kWritten;
}

void ReportsWriter::Write(const Batch& batch) {
  try {
    WriteBatch(batch, /*onItsOwn=*/false);
  } catch (const std::exception& error) {
    // This is rare, so only a batch in which it happens pays for keeping its events apart.
    if (!IsRefusal(error)) throw;
    WriteBatch(batch, /*onItsOwn=*/true);
  }
  m_model.ForgetWrittenStatistics();
  m_isFailureTraced = false;

  constexpr std::uint32_t kJobsBetweenLimits = 256;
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
  Savepoint transaction(db);
  db.Exec("delete from Version where 0;");  // locks the file, and so its schema
  db.RefuseComputedValues();
  std::size_t begin = 0;
  for (const std::size_t end : batch.eventEnds) {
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

bool ReportsWriter::IsTimeOver() const { return windows::GetTickCount64() >= m_lastTick; }

void ReportsWriter::Tell(result_t (IReportsWriterEventsSink::*event)()) {
  TellAsync(GetListeners(), event);
}

result_t ReportsWriter::OpenExternalConnection(std::shared_ptr<SqliteDb>& out) {
  QON_TRACE(Tracer(), 700) << "Externally opening database";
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
    std::scoped_lock lock(m_queueLock);
    if (m_isStopped) return qon::eCancelled;
    if (!m_isStarted) return qon::eNotInitialized;
    if (!m_clearing) {
      clearing = std::make_shared<Clearing>();
      if (const result_t failed = clearing->isDone.Create(false)) return failed;
      m_clearing = clearing;
    }
    clearing = m_clearing;
  }
  Wake();
  // While a large file is upgraded, that takes too long. It is done afterwards, all the same.
  return clearing->isDone.Wait(kLongestClearing) == windows::WaitResult::kSignalled
             ? clearing->result
             : qon::eTimeout;
}

void ReportsWriter::ClearIfAsked() {
  auto clearing = qon::TakeUnder(m_queueLock, m_clearing);
  if (!clearing) return;
  if (!m_isStopped) {
    try {
      m_database.Clear();
      if (m_isHeldUp) DropQueue();  // it would bring back what was to go
      clearing->result = qon::sOk;
    } catch (...) {
      clearing->result = qon::ManageException(Tracer(), "Cannot clear reports");
    }
  }
  if (clearing->result == qon::sOk) Tell(&IReportsWriterEventsSink::OnReportsChanged);
  clearing->isDone.Set();
}

void ReportsWriter::ApplyLimits() {
  if (m_isCleaning || m_isStopped) return;
  m_isCleaning = true;
  m_areLimitsDue = false;
  m_nextWriting = windows::GetTickCount64() + kLongestDelay;
  const ReportsLimits limits = [this] {
    std::scoped_lock lock(m_queueLock);
    return m_limits;
  }();
  const std::uint64_t before = m_database.GetSize();
  if (!m_database.ApplyLimits(limits, [this] { return MayGoOnCleaning(); })) {
    m_areLimitsDue = m_isHeldUp = true;
  } else {
    // Small rows free less room than was expected.
    const std::uint64_t size = m_database.GetSize();
    const bool isTooLarge = limits.megabytes && size >> 20 >= *limits.megabytes;
    if (isTooLarge && size < before) m_areLimitsDue = true;
    if (m_areLimitsDue) Wake();  // or much was written meanwhile
  }
  m_isCleaning = false;
}

// New reports don't wait until all old ones are gone. But of these more have to go than new ones
// come, or a flood of events would let the file grow without limit.
bool ReportsWriter::MayGoOnCleaning() {
  constexpr std::uint32_t kJobsPerPiece = 1000;
  if (m_piecesDue > 0) {
    --m_piecesDue;
    return !m_isStopped;
  }
  const bool isForced = m_forceEvent.Wait(0) == windows::WaitResult::kSignalled;
  if (!m_isStopped && (isForced || windows::GetTickCount64() >= m_nextWriting)) {
    const std::uint32_t before = m_writtenJobs;
    WriteQueue(1);
    m_piecesDue = (m_writtenJobs - before) / kJobsPerPiece;
    ClearIfAsked();
    m_nextWriting = windows::GetTickCount64() + kLongestDelay;
  }
  return !m_isStopped;
}

// The timer has one thread for everybody.
void ReportsWriter::StartCheck() {
  FireAsync([this] { CheckFile(); });
}

void ReportsWriter::SetTimer(TimerFunction set, const qon::objptr_t<qon::ITask>& task,
                             std::uint32_t time) {
  RetryUntilDone(reinterpret_cast<std::uintptr_t>(task.Get()),
                 [this, set, task, time] { return (m_timer.Get()->*set)(task.Get(), time); });
}

void ReportsWriter::CheckFile() {
  const std::optional<bool> isDamaged = m_database.IsDamaged();
  if (!isDamaged) {
    if (!m_isStopped) SetTimer(&qon::ITimer::RunOnce, m_check, kCheckDelay);
    return;
  }
  m_timer->Cancel(m_check.Get());
  if (!*isDamaged) return;
  m_database.SetDamaged();
  Wake();
}

void ReportsWriter::OnSettingsApplied(qon::RecordRef settings) {
  QON_TRACE(Tracer(), 700) << "OnInitDbLimit";
  if (m_isStopped) {
    QON_TRACE(Tracer(), 500) << "logic stopped, onInitDbLimit done";
    return;
  }
  SetLimits(LimitsOf(settings));
  SetTimer(&qon::ITimer::RunOnce, m_firstLimits, kFirstLimitsDelay);
}

void ReportsWriter::OnSettingsChanged(qon::RecordRef before, qon::RecordRef after) {
  QON_TRACE(Tracer(), 700) << "OnChangeDbLimit";
  const ReportsLimits limits = LimitsOf(after);
  if (m_isStopped) {
    QON_TRACE(Tracer(), 500) << "logic stopped or not initialized, OnChangeDbLimit done";
  } else if (LimitsOf(before) == limits) {
    QON_TRACE(Tracer(), 700) << "Settings not changed";
    TraceLimits(limits);
  } else {
    SetLimits(limits);
    AskForLimits();
  }
  const auto* old = before.As<tessel::cBLBaseSettings>();
  const auto* now = after.As<tessel::cBLBaseSettings>();
  if (old && now && !old->EnableSelfProtection != !now->EnableSelfProtection) {
    QON_TRACE(Tracer(), 700) << "Self defence status changed: current state is "
                             << (now->EnableSelfProtection ? "on" : "off");
    m_database.Protect();
  }
}

void ReportsWriter::TraceLimits(const ReportsLimits& limits) const {
  if (limits.megabytes) {
    QON_TRACE(Tracer(), 700) << "Reports file size limited to " << *limits.megabytes << "Mb";
  } else {
    QON_TRACE(Tracer(), 700) << "Reports file size has no limits";
  }
  if (limits.days) {
    QON_TRACE(Tracer(), 700) << "Reports age limited to " << *limits.days << " days";
  } else {
    QON_TRACE(Tracer(), 700) << "Reports age has no limits";
  }
}

void ReportsWriter::SetLimits(const ReportsLimits& limits) {
  TraceLimits(limits);
  std::scoped_lock lock(m_queueLock);
  m_limits = limits;
}

void ReportsWriter::ProtectFile(const std::u16string& path) const {
  if (!m_selfDefence) return;
  const bool isOn = ReadProductSetting(Environment().Core(),
                                       &tessel::cProductSettings::EnableSelfProtection) != 0;
  TryThreeTimes([&] { return m_selfDefence->SetFileProtection(path, isOn); });
}

}  // namespace bl::reporting
