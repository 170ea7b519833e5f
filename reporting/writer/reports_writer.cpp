#include "reporting/writer/reports_writer.h"

#include <sqlite3.h>

#include "platform/tessel/records/product_settings.h"
#include "platform/windows/clock.h"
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
constexpr std::size_t kMostBatches = 20;
constexpr std::uint32_t kLongestDelay = 1000;  // in milliseconds, as the others
constexpr std::uint32_t kLongestStop = 5000;
constexpr std::uint32_t kFirstLimitsDelay = 5 * 60 * 1000;
constexpr std::uint32_t kLimitsPeriod = 24 * 60 * 60 * 1000;
constexpr std::uint32_t kStatisticsPeriod = 15 * 60 * 1000;

std::u16string RequireVersion(std::u16string version) {
  if (version.empty()) throw qon::CheckFailedException(kSource, 0, u"Empty product version");
  return version;
}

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

const LogicConstructor kConstructor = Constructs<ReportsWriter>(0x3F3D3F61);

ReportsWriter::ReportsWriter(LogicEnvironment& environment)
    : Logic(environment, "ReportsWriter"),
      m_applications(GetServiceLocator(), Tracer()),
      m_model(RequireVersion(GetEnvironmentString(u"ProductVersion")), MakeLookups(m_applications)),
      m_timer(qon::GetInterface<qon::ITimer>(GetServiceLocator())),
      m_database(
          m_model, GetReportsDatabasePath(*environment.GetEnvironment()), Tracer(),
          [this](const std::u16string& path) { ProtectFile(path); }, m_stopEvent),
      m_firstLimits(MakeTask(MakeTrackedHandler(&ReportsWriter::ApplyLimits))),
      m_dailyLimits(MakeTask(MakeTrackedHandler(&ReportsWriter::ApplyLimits))),
      m_regularStatistics(MakeTask(MakeTrackedHandler(&ReportsWriter::WriteStatistics))) {
  const result_t found = GetServiceLocator()->GetService(product::ISelfDefenceControl::iid, 0,
                                                         m_selfDefence.RefVoid());
  if (!qon::QON_SUCCEEDED(found)) {
    QON_TRACE(Tracer(), 300) << "Can't get interface ISelfDefenceControl, err = "
                             << qon::Hex(found);
  }
  qon::CheckResult(m_stopEvent.Create(false), kSource, 0);
  qon::CheckResult(m_queueEvent.Create(true), kSource, 0);
  qon::CheckResult(m_forceEvent.Create(true), kSource, 0);
  Connect(Signals().OnSettingsApplied, &ReportsWriter::OnSettingsApplied);
  Connect(Signals().OnStartup, &ReportsWriter::OnStartup);
  Connect(Signals().OnSettingsChanged, &ReportsWriter::OnSettingsChanged);
  Connect(Signals().OnStop, &ReportsWriter::OnStop);
}

ReportsWriter::~ReportsWriter() { EndWriting(); }

void ReportsWriter::OnStartup(bool) {
  QON_TRACE(Tracer(), 500) << "Starting reports";
  std::scoped_lock lock(m_databaseLock);
  try {
    m_database.Start();
    m_timer->RunPeriodic(m_dailyLimits.Get(), kLimitsPeriod);
    m_timer->RunPeriodic(m_regularStatistics.Get(), kStatisticsPeriod);
    m_thread = std::thread([this] { WriteAsEventsCome(); });
    m_isStarted = true;
    QON_TRACE(Tracer(), 500) << "Reports started";
  } catch (...) {
    qon::ManageException(Tracer(), "Cannot create db for reports, turning off reporting: ");
    m_database.Close();
    m_isOff = true;
    std::scoped_lock queueLock(m_queueLock);
    m_queue.clear();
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
  // The first also ends waiting for a busy file.
  for (qon::Event* event : {&m_stopEvent, &m_queueEvent, &m_forceEvent}) event->Set();
  m_database.InterruptCheck();
  if (m_thread.joinable()) m_thread.join();
  WriteStatistics();
  m_lastTick = 0;
  for (const auto& task : {m_firstLimits, m_dailyLimits, m_regularStatistics}) {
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
  if (jobs > kManyJobs) {
    QON_TRACE(Tracer(), 500) << "Force writing of reports, queue size is " << jobs;
    m_forceEvent.Set();
  }
  return qon::sOk;
}

result_t ReportsWriter::AddToQueue(std::vector<DbOperation> event, std::size_t& jobs) {
  std::unique_lock lock(m_queueLock);
  if (m_isStopped) return qon::eCancelled;
  if (m_queue.empty() || m_queue.back().eventEnds.size() == kLargestBatch) {
    if (m_queue.size() == kMostBatches) {
      const bool isTraced = std::exchange(m_isOverflowTraced, true);
      lock.unlock();
      if (!isTraced) QON_TRACE(Tracer(), 300) << "Too many reports are queued, new ones are lost";
      return qon::eInsufficientResources;
    }
    m_queue.emplace_back();
  }
  Batch& batch = m_queue.back();
  std::move(event.begin(), event.end(), std::back_inserter(batch.jobs));
  batch.eventEnds.push_back(batch.jobs.size());
  jobs = m_queuedJobs += event.size();
  return qon::sOk;
}

void ReportsWriter::WriteAsEventsCome() {
  ReplaceDamagedFile();
  while (qon::WaitForObject(m_queueEvent) == qon::sOk && !m_isStopped) {
    m_forceEvent.Wait(kLongestDelay);
    WriteQueue();
    ReplaceDamagedFile();  // in case that it could not be opened before
  }
  WriteQueue();
}

void ReportsWriter::ReplaceDamagedFile() {
  try {
    {
      std::scoped_lock lock(m_databaseLock);
      if (m_isStopped || !m_database.IsSuspect()) return;
    }
    // The file may be large. Only this thread waits.
    const bool isDamaged = m_database.IsDamaged();
    std::scoped_lock lock(m_databaseLock);
    if (!m_isStopped) m_database.EndSuspicion(isDamaged);
  } catch (...) {
    qon::ManageException(Tracer(), "Cannot replace damaged reports");
  }
}

void ReportsWriter::WriteQueue() {
  std::deque<Batch> batches;
  {
    std::scoped_lock lock(m_queueLock);
    batches.swap(m_queue);
    m_queuedJobs = 0;
    m_isOverflowTraced = false;
  }
  for (; !batches.empty(); batches.pop_front()) WriteAndTell(batches.front());
}

void ReportsWriter::WriteAndTell(const Batch& batch) {
  try {
    if (!WriteOrRepair(batch)) return;
  } catch (...) {
    qon::ManageException(Tracer(), "Cannot write to reports");
    return;
  }
  Tell(&IReportsWriterEventsSink::OnReportsChanged);
  Tell(&IReportsWriterEventsSink::OnStatisticsChanged);
}

bool ReportsWriter::WriteOrRepair(const Batch& batch) {
  try {
    return Write(batch) == qon::sOk;
  } catch (const SqliteError& error) {
    switch (error.PrimaryCode()) {
      case SQLITE_ERROR:
      case SQLITE_CORRUPT:
      case SQLITE_NOTADB: {
        QON_TRACE(Tracer(), 500) << "Trying to repair reports after error: " << error.Code();
        std::scoped_lock lock(m_databaseLock);
        m_database.Replace();
        return false;
      }
      case SQLITE_FULL:
        QON_TRACE(Tracer(), 300) << "Disk or database is full";
        return false;
    }
    TraceIoError(error);
    throw;
  }
}

void ReportsWriter::WriteStatistics() {
  try {
    if (Write({}) != qon::sOk) return;
  } catch (const SqliteError& error) {
    switch (error.PrimaryCode()) {
      case SQLITE_ERROR:
      case SQLITE_CORRUPT:
      case SQLITE_FULL:
      case SQLITE_NOTADB:
        QON_TRACE(Tracer(), 300) << "Cannot write statistics, error: " << error.Code();
        return;
    }
    TraceIoError(error);
    qon::ManageException(Tracer(), "Cannot write stats");
    return;
  } catch (...) {
    qon::ManageException(Tracer(), "Cannot write stats");
    return;
  }
  Tell(&IReportsWriterEventsSink::OnStatisticsChanged);
}

void ReportsWriter::Tell(result_t (IReportsWriterEventsSink::*event)()) {
  NotifySinksAsync([this](auto task) { FireAsync(std::move(task)); }, event);
}

void ReportsWriter::TraceIoError(const SqliteError& error) const {
  if (error.PrimaryCode() != SQLITE_IOERR) return;
  QON_TRACE(Tracer(), 300) << "Sqlite IO Error: " << error.Code();
}

result_t ReportsWriter::MakeReady() {
  if (windows::GetTickCount64() >= m_lastTick) {
    QON_TRACE(Tracer(), 500) << "Logic stopped, transaction lost";
    return qon::eCancelled;
  }
  // What has kept the file from being opened may have passed.
  if (!m_database.Connection() && m_isStarted) m_database.Start();
  if (!m_database.Connection()) {
    QON_TRACE(Tracer(), 500) << "Logic not properly initialized, transaction lost";
    return qon::eNotInitialized;
  }
  return qon::sOk;
}

result_t ReportsWriter::Write(const Batch& batch) {
  std::scoped_lock lock(m_databaseLock);
  if (const result_t notReady = MakeReady()) return notReady;
  try {
    WriteBatch(batch, /*onItsOwn=*/false);
  } catch (const std::exception& error) {
    // This is rare, so only a batch in which it happens pays for keeping its events apart.
    if (!IsRefusal(error)) throw;
    WriteBatch(batch, /*onItsOwn=*/true);
  }
  m_model.ForgetWrittenStatistics();

  constexpr std::uint32_t kJobsBetweenLimits = 256;
  const std::uint32_t before = m_writtenJobs / kJobsBetweenLimits;
  m_writtenJobs += batch.jobs.size();
  if (before < m_writtenJobs / kJobsBetweenLimits) m_database.ApplyLimits(m_limits);
  return qon::sOk;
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
  m_database.KeepAges();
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
  transaction.Release();
}

result_t ReportsWriter::OpenExternalConnection(std::shared_ptr<SqliteDb>& out) {
  QON_TRACE(Tracer(), 700) << "Externally opening database";
  out.reset();
  try {
    std::scoped_lock lock(m_databaseLock);
    // SQLite would create a missing file, which the next start would take for one of an older
    // version.
    if (!m_database.Connection()) {
      if (const result_t notReady = MakeReady()) return notReady;
    }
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
  try {
    std::scoped_lock lock(m_databaseLock);
    const result_t notReady = MakeReady();
    // A file that a full disk keeps from being opened can be cleared all the same.
    if (notReady == qon::eCancelled || !m_isStarted) return notReady;
    m_database.Clear();
  } catch (...) {
    return qon::ManageException(Tracer(), "Cannot clear reports");
  }
  Tell(&IReportsWriterEventsSink::OnReportsChanged);
  return qon::sOk;
}

void ReportsWriter::OnSettingsApplied(qon::RecordRef settings) {
  QON_TRACE(Tracer(), 700) << "OnInitDbLimit";
  if (m_isStopped) {
    QON_TRACE(Tracer(), 500) << "logic stopped, onInitDbLimit done";
    return;
  }
  SetLimits(LimitsOf(settings));
  m_timer->RunOnce(m_firstLimits.Get(), kFirstLimitsDelay);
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
    ApplyLimits();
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
  std::scoped_lock lock(m_databaseLock);
  m_limits = limits;
}

void ReportsWriter::ApplyLimits() {
  std::scoped_lock lock(m_databaseLock);
  if (!m_isStopped) m_database.ApplyLimits(m_limits);
}

void ReportsWriter::ProtectFile(const std::u16string& path) const {
  if (!m_selfDefence) return;
  const bool isOn = ReadProductSetting(Environment().Core(),
                                       &tessel::cProductSettings::EnableSelfProtection) != 0;
  m_selfDefence->SetFileProtection(path, isOn);
}

}  // namespace bl::reporting
