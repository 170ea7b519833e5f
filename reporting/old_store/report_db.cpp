/*
 * Opens the older store at the start of the product or on a later demand, and passes calls on to
 * it under the ids of its parts. OpenDatabase makes the store under m_openLock, publishes it in
 * m_database and sets up the standard parts; Open sends the signal after that lock is free. Calls
 * that name a part get its id from GetPartId, which knows the fixed names and those in m_parts.
 * Changed settings move the limits of the open store. Once set, m_database stays until the
 * component goes, and callers work on a copy of the pointer, taken under the component's lock.
 */
#include "reporting/old_store/report_db.h"

#include <algorithm>

#include "platform/tessel/property.h"
#include "platform/windows/process_end.h"
#include "qon/datetime.h"
#include "reporting/old_store/report_db_diagnostics.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

using tessel::IReportDatabase;
using tessel::ReportLimit;

constexpr const char* kGlobalObjects = "GlobalObjects";
constexpr const char* kStatistics = "AppStatistic";
// Of 64 bits, so that a product with a 32-bit count of megabytes doesn't wrap: 4096 of them make
// 4294967296 bytes.
constexpr std::uint64_t kMegabyte = 1 << 20;
using qon::in_seconds::kDay;

constexpr result_t kNotInitialized = qon::eNotReady;

// By their ids, from 1 on.
constexpr std::string_view kPartNames[] = {
    "RTP",
    "Scan",
    "Update",
    "NetworkPackets",
    "Processes",
    "AppStatistic",
    "BLStatistic",
    "UpdStatistic",
    "NetworkPacketRules",
    "Backup",
    "Ohv",
    "NYQ",
    "ImMessages",
    "SocialNetworkMessages",
    "WebControl",
    "MailMessages",
    "ComputerControl",
    "AppControl",
    "PersonalInfoControl",
    "KeywordsControl",
    "ImMessagesStatistics",
    "ImMessagesStatisticsDetail",
    "SNMessagesStatistics",
    "SNMessagesStatisticsDetail",
    "WebSiteStatistics",
    "WebSiteStatisticsDetail",
    "FileDownloadStatistics",
    "FileDownloadStatisticsDetail",
    "AppControlStatistics",
    "AppControlStatisticsDetail",
    "FileDownload",
    "InternetControl",
    "SwObjects",
    "SwContexts",
    "SwEvents",
    "AppStatistic2",
    "NyqCache",
    "PCtrlExCommonStatistics",
    "RollbackActions",
    "WebControlTask",
    "DeviceControlTask",
    "ConnectorBuffer",
    "EntAppControlTask",
    "ObjectCacheDeviceControl",
    "VulnerabilityAssessment",
    "Encryption",
    "FileEncryptionObjects",
};

// 0 for a part without an id of its own.
std::uint32_t FindFixedPart(std::string_view name) {
  // The id is the index plus one: "Processes" stands at index 4 and gets 5. A new name belongs at
  // the end of the table, since one put in between would shift the ids of those after it.
  const auto* const found = std::find(std::begin(kPartNames), std::end(kPartNames), name);
  return found == std::end(kPartNames)
             ? 0
             : static_cast<std::uint32_t>(found - std::begin(kPartNames)) + 1;
}

// How much the store may keep; 0 for no limit.
struct Limits {
  Limits() = default;
  // A limit that is switched off counts as 0, whatever its number says: 30 days with
  // LimitReportsTime at 0 give no limit.
  explicit Limits(const tessel::cBLBaseSettings& settings)
      : days(settings.LimitReportsTime ? settings.ReportsDays : 0),
        megabytes(settings.LimitReportsSize ? settings.ReportsMegabytes : 0) {}
  friend bool operator==(const Limits&, const Limits&) = default;

  std::uint32_t days = 0;
  std::uint32_t megabytes = 0;
};

Limits GetLimits(BlCore* core) {
  ProductSyncDataAccessor data(core, false);
  return Limits(data.GetData().GetStateData().Settings());
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ReportDb, IPersistentStorage>(0x997D7B90, Inside<IReportDb>());

// Nothing is opened here; that waits for OnObjectInitDone or a demand. m_isDamaged is read from
// the persistent storage and so can carry word from the run before.
ReportDb::ReportDb(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "ReportDb"), m_isDamaged(storage, "ReportDb", "IsDataCorrupted") {
  Connect(Signals().OnObjectInitDone, &ReportDb::OnObjectInitDone);
  Connect(Signals().OnNamedObject, &ReportDb::OnNamedObject);
  Connect(Signals().OnSettingsApplied, &ReportDb::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &ReportDb::OnSettingsChanged);
}

// Without its store the product starts all the same, and the next demand tries again.
result_t ReportDb::OnObjectInitDone() {
  Open();
  return qon::sOk;
}

// Other components ask for the store from inside of the event: it comes when the lock is free.
void ReportDb::Open() {
  // Sent only by the call that has opened the store. Calls that find it open, or can't open it,
  // send nothing.
  if (OpenDatabase()) Signals().OnReportDbCreated();
}

bool ReportDb::OpenDatabase() {
  // Recursive, because InitParts comes back here on the same thread through InitDB and Open. Other
  // threads wait until the parts are set up.
  std::scoped_lock lock(m_openLock);
  if (GetDatabase() || m_isGivenUp) return false;
  // Must come before the store is made, so that the new one doesn't start on the damaged files.
  if (m_isDamaged.Get()) DropDamagedFiles();
  Database database = CreateReportDbObject();
  if (!database) return false;
  std::uint8_t isDamaged = 0;
  tessel::GetValue(*database, IReportDatabase::kIsCorrupted, isDamaged);
  if (isDamaged) {
    // Closes the store before the process may end: nobody else has a copy yet, so the deleter runs
    // here.
    database.reset();
    GiveUpDamaged();
    return false;
  }
  {
    std::scoped_lock databaseLock(Lock());
    // Published ahead of InitParts, whose calls of InitDB ask for the store again. If they found
    // none, they would make another one inside of this call.
    m_database = std::move(database);
  }
  QON_TRACE(Tracer(), 600) << "ReportDB created.";
  InitParts();
  return true;
}

// The outcome of the deletion doesn't matter here. If the store is still damaged afterwards,
// m_dataCorrupted makes GiveUpDamaged keep this process up instead of ending it again.
void ReportDb::DropDamagedFiles() {
  DeleteReportDbFiles(GetServiceLocator());
  QON_TRACE(Tracer(), 600) << "ReportDb was corrupted. Should synchronize settings.";
  m_dataCorrupted = true;
  m_isDamaged.Set(false);
}

ReportDb::Database ReportDb::CreateReportDbObject() const {
  tessel::IRoot* const root = g_root;
  std::unique_ptr<tessel::Object> object =
      root ? root->CreateObject(IReportDatabase::kClassId) : nullptr;
  result_t result = object ? qon::sOk : qon::eNotFound;
  if (object) {
    // Set before Init, which is not called if the property is refused. A failure of either leads
    // to the same clean-up below.
    const std::uint8_t checksRecords = IsCrcCheckEnabled();
    result = tessel::SetValue(*object, IReportDatabase::kChecksRecords, checksRecords);
    if (result >= 0) result = object->Init();
  }
  if (result < 0) {
    QON_TRACE(Tracer(), 300) << "Failed to create ReportDB " << qon::Hex(result);
    // The unique_ptr would only delete the object; the deleter that also closes it is attached
    // further down, on success.
    if (object) object->Close();
    return {};
  }
  // Each holder of a copy keeps the store open. The last one to let go closes it and then deletes
  // it, so a call under way can't lose the store.
  return Database(static_cast<IReportDatabase*>(object.release()), [](IReportDatabase* closed) {
    closed->Close();
    delete closed;
  });
}

// The next run can mend the store only if it learns of the damage. A run that has just done so does
// not end again: the product would never stay up.
void ReportDb::GiveUpDamaged() {
  const bool isKept = qon::QON_SUCCEEDED(m_isDamaged.Set(true));
  QON_TRACE(Tracer(), 600) << "ReportDB is corrupted";
  if (isKept && !m_dataCorrupted) {
    windows::TerminateCurrentProcess(1);
  } else {
    QON_TRACE(Tracer(), 300) << "Going on without ReportDB";
    // OpenDatabase still holds m_openLock, which guards this. From now on it returns early, so
    // neither the clean-up nor the creation is repeated in this run, although m_isDamaged is set
    // again by then.
    m_isGivenUp = true;
  }
}

bool ReportDb::IsCrcCheckEnabled() const {
  const bool isEnabled = GetEnvironmentNumber(u"ReportDbCrcChecking", 1) == 1;
  QON_TRACE(Tracer(), 700) << "Report crc check: " << std::uint32_t{isEnabled};
  return isEnabled;
}

void ReportDb::InitParts() {
  // The defaults could cost a user what he wants to keep for longer.
  const Limits limits = m_hasSettings ? GetLimits(Environment().Core().get()) : Limits();
  // Processes are kept for a fixed 365 days; only the statistics follow the settings. Without
  // settings their age limit is 0, for none.
  InitPart("Processes", 100, 365);
  InitPart(kStatistics, 24, limits.days);
  LimitWholeSize(limits.megabytes);
  std::scoped_lock lock(Lock());
  // FindFixedPart uses 0 for "not found", so GetPartId can tell this part only by its entry here.
  // The entry also lets InitDB succeed for the name without a call to the store.
  m_parts[kGlobalObjects] = 0;
}

// Needs an open store, as GetDatabase is not checked: InitParts runs after it is published, and
// OnSettingsApplied looks first.
void ReportDb::LimitWholeSize(std::uint32_t megabytes) {
  if (megabytes == 0) return;
  const result_t result = GetDatabase()->SetTableLimit(
      IReportDatabase::kAllParts, ReportLimit::kWholeSize, megabytes * kMegabyte);
  if (result < 0) QON_TRACE(Tracer(), 300) << "Failed to set max size " << qon::Hex(result);
}

// The store is opened before the product has its settings.
void ReportDb::OnSettingsApplied(qon::RecordRef settings) {
  // Set before the store is looked for. If there is none yet, the one that opens later finds the
  // flag in InitParts and takes the limits from the core, so they aren't missed.
  m_hasSettings = true;
  const auto* product = settings.As<tessel::cBLBaseSettings>();
  if (!product || !GetDatabase()) return;
  const Limits limits(*product);
  SetAgeLimit(kStatistics, limits.days);
  LimitWholeSize(limits.megabytes);
}

// Compares just the limits, in their effective form: a changed number of days behind a
// switched-off limit makes no difference, and the store is not called.
void ReportDb::OnSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  const auto* before = old.As<tessel::cBLBaseSettings>();
  const auto* after = now.As<tessel::cBLBaseSettings>();
  if (before && after && Limits(*before) != Limits(*after)) OnSettingsApplied(now);
}

// The first failure skips the steps that remain and is only traced, so the store stays open with
// the parts that did work. The second pair of limits is the same for each part: 1 megabyte and 30
// days.
void ReportDb::InitPart(const char* name, std::uint32_t parameter, std::uint32_t days) {
  result_t result = InitDB(name, parameter);
  if (result >= 0) result = SetAgeLimit(name, days);
  if (result >= 0) result = SetSizeLimit2(name, 1);
  if (result >= 0) result = SetAgeLimit2(name, 30);
  if (result < 0) {
    QON_TRACE(Tracer(), 300) << "Failed to init DB " << name << ", " << qon::Hex(result);
  }
}

// The receiver gets a plain pointer to tessel::Object and no share in the store. It holds as long
// as this component, which keeps its own copy. Asking opens the store if need be.
result_t ReportDb::OnNamedObject(const std::string& name, void** out) {
  if (name != "ReportDB") return eNotHandled;
  if (!out) return qon::eInvalidArgument;
  const Database database = OpenedDatabase();
  if (!database) return qon::eInvalidState;
  *out = static_cast<tessel::Object*>(database.get());
  return qon::sOk;
}

// Tries to open the store first, which is how a later demand makes up for a failed start.
// GetDatabase only looks.
ReportDb::Database ReportDb::OpenedDatabase() {
  Open();
  return GetDatabase();
}
ReportDb::Database ReportDb::GetDatabase() {
  std::scoped_lock lock(Lock());
  return m_database;
}

// Makes a part known and can be repeated: for a name already in m_parts the first parameter
// stands, and the new one is ignored.
result_t ReportDb::InitDB(const char* part, std::uint32_t parameter) {
  if (!part) return qon::eInvalidArgument;
  return Guard([&]() -> result_t {
    const Database database = OpenedDatabase();
    if (!database) return kNotInitialized;
    {
      std::scoped_lock lock(Lock());
      if (m_parts.contains(part)) return qon::sOk;
    }
    std::uint32_t id = FindFixedPart(part);
    // Names of the table are opened by their id; for others the store picks one and CreatePart
    // writes it to id. The component's lock is not held during the call.
    const result_t result =
        id != 0 ? database->OpenPart(id, parameter) : database->CreatePart(part, parameter, id);
    if (result < 0) return result;
    std::scoped_lock lock(Lock());
    // Noted only after success, so a part that failed is tried again by the next InitDB.
    m_parts[part] = id;
    return result;
  });
}

// A fixed name gets its id even without a store or an earlier InitDB; other names have to be in
// m_parts. For an unknown name id becomes 0xFFFFFFFF, since 0 is a real part.
result_t ReportDb::GetPartId(const std::string& name, std::uint32_t& id) {
  return Guard([&]() -> result_t {
    // Opening comes first because InitParts adds to m_parts; "GlobalObjects" would not be found
    // before.
    Open();
    id = FindFixedPart(name);
    if (id != 0) return qon::sOk;
    std::scoped_lock lock(Lock());
    const auto found = m_parts.find(name);
    id = found == m_parts.end() ? ~std::uint32_t{0} : found->second;
    return found == m_parts.end() ? qon::eNotFound : qon::sOk;
  });
}

// A missing name, an unknown part and a missing store all give the same code. GetPartId has tried
// to open the store, so a look with GetDatabase is enough after it.
template <class Call>
result_t ReportDb::CallWithPart(const char* part, const Call& call) {
  std::uint32_t id = 0;
  if (!part || GetPartId(part, id) < 0) return kNotInitialized;
  const Database database = GetDatabase();
  return database ? call(*database, id) : kNotInitialized;
}

// Goes by the id of an object and needs no part. Unlike the calls by part, it doesn't open the
// store.
result_t ReportDb::PutObjectData(std::uint64_t objectId, Bytes data, DataKind kind) {
  const Database database = GetDatabase();
  return database ? database->SetObjectData(objectId, data, kind) : kNotInitialized;
}
result_t ReportDb::GetObjectData(std::uint64_t objectId, std::span<std::uint8_t> buffer,
                                 std::uint32_t& size, DataKind kind) {
  const Database database = GetDatabase();
  return database ? database->GetObjectData(objectId, buffer, size, kind) : kNotInitialized;
}

std::uint32_t ReportDb::GetProductLimit() { return GetAppStatisticDays(); }
// Read from the core at each call, so it works without a store. 0 stands for no limit.
std::uint32_t ReportDb::GetAppStatisticDays() { return GetLimits(Environment().Core().get()).days; }

result_t ReportDb::FindObject(const char* part, Bytes key, bool create, std::uint64_t& objectId) {
  return CallWithPart(part, [&](IReportDatabase& database, std::uint32_t id) {
    return database.FindObject(id, key, create, objectId);
  });
}
result_t ReportDb::GetObjectCount(const char* part, std::uint32_t& count) {
  return CallWithPart(part, [&](IReportDatabase& database, std::uint32_t id) {
    return database.GetObjectCount(id, count);
  });
}

// Takes bytes, seconds or a plain count, according to the kind of limit; the setters below convert
// to these.
result_t ReportDb::SetLimit(const char* part, ReportLimit limit, std::uint64_t value) {
  return CallWithPart(part, [&](IReportDatabase& database, std::uint32_t id) {
    return database.SetTableLimit(id, limit, value);
  });
}
result_t ReportDb::SetSizeLimit(const char* part, std::uint32_t megabytes) {
  return SetLimit(part, ReportLimit::kSize, megabytes * kMegabyte);
}
result_t ReportDb::SetAgeLimit(const char* part, std::uint32_t days) {
  // Widened before the multiplication: from 49711 days on, the seconds no longer fit in 32 bits.
  return SetLimit(part, ReportLimit::kAge, std::uint64_t{days} * kDay);
}
result_t ReportDb::SetSizeLimit2(const char* part, std::uint32_t megabytes) {
  return SetLimit(part, ReportLimit::kSize2, megabytes * kMegabyte);
}
result_t ReportDb::SetAgeLimit2(const char* part, std::uint32_t days) {
  return SetLimit(part, ReportLimit::kAge2, std::uint64_t{days} * kDay);
}
result_t ReportDb::SetRecordsLimit(const char* part, std::uint64_t count) {
  return SetLimit(part, ReportLimit::kRecords, count);
}

}  // namespace bl
